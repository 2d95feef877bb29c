import { shownText } from '../text/shown-name.ts'
import { LANGUAGES, type Language, type LanguageChoice } from './languages.ts'

/** The name of each language in that language. */
export const LANGUAGE_NAMES: Readonly<Record<Language, string>> = {
  en: 'English',
  es: 'Español',
  de: 'Deutsch',
  fr: 'Français',
  'pt-BR': 'Português (Brasil)',
  ja: '日本語',
}

type PluralForm = 'one' | 'many' | 'other'

interface PluralRule {
  /** The plural forms that the language's texts have. */
  forms: readonly PluralForm[]
  select: (count: number) => PluralForm
}

const isMillions = (count: number): boolean => Number.isInteger(count) && count !== 0 && count % 1_000_000 === 0

const germanic: PluralRule = {
  forms: ['one', 'other'],
  select: (count) => (Math.abs(count) === 1 ? 'one' : 'other'),
}
const romance = (isOne: (count: number) => boolean): PluralRule => ({
  forms: ['one', 'many', 'other'],
  select: (count) => (isOne(count) ? 'one' : isMillions(count) ? 'many' : 'other'),
})
const isBelowTwo = (count: number): boolean => Math.abs(count) < 2

export const PLURAL: Readonly<Record<Language, PluralRule>> = {
  en: germanic,
  de: germanic,
  es: romance((count) => count === 1),
  fr: romance(isBelowTwo),
  'pt-BR': romance(isBelowTwo),
  ja: { forms: ['other'], select: () => 'other' },
}

/** Texts by dotted key. At every level a key may be flat, including its dots, or nested. */
export interface Catalogue {
  readonly [name: string]: string | Catalogue
}

export type Variables = Readonly<Record<string, string | number | boolean>>

export type Translator = (key: string, vars?: Variables) => string

/** The interface language for a language tag of the operating system. */
export function matchLanguage(tag: string): Language | null {
  const base = tag.trim().replaceAll('_', '-').toLowerCase().split('-')[0]
  return base === 'pt' ? 'pt-BR' : (LANGUAGES.find((language) => language === base) ?? null)
}

export function resolveLanguage(choice: LanguageChoice | null | undefined, system: readonly string[]): Language {
  if (choice && choice !== 'system') return choice
  return system.map(matchLanguage).find((language) => language !== null) ?? 'en'
}

export function lookup(bundle: Catalogue | null | undefined, key: string): string | null {
  return bundle ? find(bundle, key.split('.')) : null
}

function find(node: Catalogue, parts: readonly string[]): string | null {
  const member = (count: number): string | Catalogue | undefined => {
    const name = parts.slice(0, count).join('.')
    return Object.hasOwn(node, name) ? node[name] : undefined
  }
  const text = member(parts.length)
  if (typeof text === 'string') return text
  for (let count = 1; count < parts.length; count++) {
    const child = member(count)
    const found = typeof child === 'object' ? find(child, parts.slice(count)) : null
    if (found !== null) return found
  }
  return null
}

/** Replaces the placeholders in a single pass, so that placeholders in values are not replaced. */
export function interpolate(text: string, vars: Variables = {}): string {
  return text.replace(/\{\{\s*([\w.]+)\s*\}\}/g, (placeholder, name: string) =>
    Object.hasOwn(vars, name) ? shownText(String(vars[name])) : placeholder,
  )
}

export function bundleTranslator(
  language: Language,
  bundle: Catalogue | null | undefined,
  english: Catalogue,
): Translator {
  return (key, vars) => {
    const text = pick(bundle, language, key, vars?.['count']) ?? pick(english, 'en', key, vars?.['count']) ?? key
    return interpolate(text, vars)
  }
}

/** The locale for numbers and dates: the system's regional variant of the interface language, if it has one. */
export function formatLocale(language: Language, system: readonly string[]): string {
  const tag = system.find((candidate) => matchLanguage(candidate) === language)
  try {
    return Intl.getCanonicalLocales(tag?.replaceAll('_', '-'))[0] ?? language
  } catch {
    return language
  }
}

/** By locale and digits. Creating one takes a hundred times as long as using it, and lists have a size in every row. */
const decimalFormats = new Map<string, Intl.NumberFormat>()

export function formatDecimal(value: number, digits: number, locale: string): string {
  const key = `${locale} ${digits}`
  let format = decimalFormats.get(key)
  try {
    format ??= new Intl.NumberFormat(locale, { minimumFractionDigits: digits, maximumFractionDigits: digits })
  } catch {
    return value.toFixed(digits)
  }
  decimalFormats.set(key, format)
  return format.format(value)
}

const FRENCH_BYTE_UNITS: ReadonlyMap<string, string> = new Map(
  Object.entries({
    B: 'o',
    KB: 'ko',
    MB: 'Mo',
    GB: 'Go',
    TB: 'To',
    PB: 'Po',
    KiB: 'Kio',
    MiB: 'Mio',
    GiB: 'Gio',
  }),
)

export function byteUnit(unit: string, locale: string): string {
  return (matchLanguage(locale) === 'fr' && FRENCH_BYTE_UNITS.get(unit)) || unit
}

function pick(bundle: Catalogue | null | undefined, language: Language, key: string, count: unknown): string | null {
  if (typeof count !== 'number') return lookup(bundle, key)
  const zero = count === 0 ? lookup(bundle, `${key}_zero`) : null
  return zero ?? lookup(bundle, `${key}_${PLURAL[language].select(count)}`) ?? lookup(bundle, key)
}
