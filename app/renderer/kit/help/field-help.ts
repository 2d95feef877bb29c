import { useTranslation } from 'react-i18next'

export interface FieldHelp {
  label: string
  summary: string
  /** The default and the example, as far as the entry has them. */
  facts: [term: string, text: string][]
  caution?: string
}

/** The texts under a help id such as "host.port"; none for an id that the catalogue lacks. */
export function useFieldHelp(id: string): FieldHelp | undefined {
  const { t } = useTranslation()
  const { t: helpText, i18n } = useTranslation('fieldHelp')
  // English decides which parts there are: a translation may lag behind it.
  function part(name: string): string | undefined {
    const key: string = `${id}.${name}`
    return i18n.getResource('en', 'fieldHelp', key) ? helpText(key) : undefined
  }

  const [label, summary] = [part('label'), part('summary')]
  if (!label || !summary) return undefined
  const facts = (['default', 'example'] as const).flatMap((name): FieldHelp['facts'] => {
    const text = part(name)
    return text ? [[t(`help.${name}`), text]] : []
  })
  return { label, summary, facts, caution: part('caution') }
}
