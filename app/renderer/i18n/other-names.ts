import { i18n } from './i18n.ts'

/**
 * What people also call an action, a page of the settings or a setting, for searches. English names work in every
 * language.
 */
export function otherNames(kind: 'actions' | 'pages' | 'settings', name: string): string[] {
  return [i18n.language, 'en'].flatMap((language) => {
    const names: unknown = i18n.getResource(language, 'otherNames', `${kind}.${name}`)
    return typeof names === 'string' ? names.split(/[,、] ?/) : []
  })
}
