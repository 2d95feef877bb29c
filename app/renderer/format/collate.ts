import { uiLocale } from '../i18n/i18n.ts'

let collator: { locale: string; compare: Intl.Collator['compare'] } | undefined

/** Compares names in the interface's locale, "web 9" before "web 10". Much faster than `localeCompare`. */
export function compareNames(a: string, b: string): number {
  const locale = uiLocale()
  if (collator?.locale !== locale) collator = { locale, compare: new Intl.Collator(locale, { numeric: true }).compare }
  return collator.compare(a, b)
}

export const byName = (a: { name: string }, b: { name: string }): number => compareNames(a.name, b.name)
export const byLabel = (a: { label: string }, b: { label: string }): number => compareNames(a.label, b.label)
