import { type Resource, createInstance } from 'i18next'
import { initReactI18next } from 'react-i18next'
import { connectTextBundle } from '#core-model/connect-text'
import { LANGUAGES, LANGUAGE_CHOICES, type Language, type LanguageChoice } from '#core-model/languages'
import { macroTextBundle } from '#core-model/macro-text'
import { formatLocale, resolveLanguage } from '#core-model/messages'
import { notifyTextBundle } from '#core-model/notify-text'
import type { TextTree } from '#core-model/text-tree'
import { readStored, writeStored } from '../state/storage.ts'

const CHOICE_KEY = 'velmarch.ui.language'

/** The main process reads menu.json; no window does. */
const CATALOGUES = import.meta.glob<TextTree>(['./*/*.json', '!./*/menu.json'], { eager: true, import: 'default' })

/** Ready as soon as this module has loaded. Components reach it through `useTranslation`. */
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

function gatherResources(): Resource {
  const resources: Resource = {
    en: { connect: connectTextBundle(), notify: notifyTextBundle(), macro: macroTextBundle(), fieldHelp: {} },
  }
  for (const [path, texts] of Object.entries(CATALOGUES)) {
    const [, language, namespace] = /([^/]+)\/([^/]+)\.json$/.exec(path)!
    ;(resources[language!] ??= {})[namespace!] = texts
  }
  return resources
}

const initialLanguage = resolveLanguage(savedChoice(), systemLanguages())
let locale = formatLocale(initialLanguage, systemLanguages())
const resources = gatherResources()

void i18n.use(initReactI18next).init({
  lng: initialLanguage,
  fallbackLng: 'en',
  supportedLngs: LANGUAGES,
  resources,
  ns: Object.keys(resources['en']!),
  defaultNS: 'common',
  // Texts are drawn as text, never as markup.
  interpolation: { escapeValue: false },
  returnEmptyString: false,
  initAsync: false,
})
applyDocumentLanguage(initialLanguage)
