import { createInstance } from 'i18next'
import { initReactI18next } from 'react-i18next'
import { LANGUAGES, LANGUAGE_CHOICES, type Language, type LanguageChoice } from '#core-model/i18n/languages'
import { formatLocale, resolveLanguage } from '#core-model/i18n/messages'
import type { TextTree } from '#core-model/i18n/text-tree'
import { readStored, writeStored } from '../state/storage.ts'

const CHOICE_KEY = 'velmarch.ui.language'

/** Ready at once with the frame's own texts; catalogues.ts adds all others before any feature loads. */
export const i18n = createInstance()

export const systemLanguages = (): readonly string[] => navigator.languages
export const savedChoice = (): LanguageChoice => readStored(CHOICE_KEY, LANGUAGE_CHOICES) ?? 'system'

/** The locale that numbers and dates are written in: "de-CH" for German on a Swiss system. */
export const uiLocale = (): string => locale

export function applyLanguageChoice(choice: LanguageChoice = 'system'): Language {
  const language = resolveLanguage(choice, systemLanguages())
  writeStored(CHOICE_KEY, choice)
  locale = formatLocale(language, systemLanguages())
  applyDocumentLanguage(language)
  if (i18n.language !== language) void i18n.changeLanguage(language)
  return language
}

export function applyDocumentLanguage(language: Language): void {
  document.documentElement.lang = language
}

/** Takes catalogues by their paths, which end in the language and the namespace. */
export function addCatalogues(catalogues: Record<string, TextTree>): void {
  for (const [path, texts] of Object.entries(catalogues)) {
    const [, language, namespace] = /([^/]+)\/([^/]+)\.json$/.exec(path)!
    i18n.addResourceBundle(language!, namespace!, texts, false, false, { skipCopy: true })
  }
}

const initialLanguage = resolveLanguage(savedChoice(), systemLanguages())
let locale = formatLocale(initialLanguage, systemLanguages())

void i18n.use(initReactI18next).init({
  lng: initialLanguage,
  fallbackLng: 'en',
  supportedLngs: LANGUAGES,
  resources: {},
  ns: 'common',
  defaultNS: 'common',
  // Texts are drawn as text, never as markup.
  interpolation: { escapeValue: false },
  returnEmptyString: false,
  initAsync: false,
})
addCatalogues(import.meta.glob('./*/common.json', { eager: true, import: 'default' }))
applyDocumentLanguage(initialLanguage)
