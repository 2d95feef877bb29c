import { createInstance } from 'i18next'
import { initReactI18next } from 'react-i18next'
import { LANGUAGES, LANGUAGE_CHOICES, type Language, type LanguageChoice } from '#core-model/i18n/languages'
import { formatLocale, resolveLanguage } from '#core-model/i18n/messages'
import type { TextTree } from '#core-model/i18n/text-tree'
import { createLogger } from '#core-model/logger'
import { readStored, writeStored } from '../state/storage.ts'

type Catalogues = Record<string, TextTree>
type LoadCatalogues = () => Promise<Catalogues>

const CHOICE_KEY = 'velmarch.ui.language'
const CATALOGUE_PATH = /([^/]+)\/([^/]+)\.json$/

const FRAME_TEXTS = import.meta.glob<TextTree>(['./*/{common,forms,hosts}.json', '!./en/*'], { import: 'default' })

const logger = createLogger('i18n')
const translations = new Map<string, LoadCatalogues>()
let locale = formatLocale('en', navigator.languages)
let latestChoice = 0

/** Starts with the English texts of the first frame; catalogues.ts adds all others before any other feature loads. */
export const i18n = createInstance()

export const savedChoice = (): LanguageChoice => readStored(CHOICE_KEY, LANGUAGE_CHOICES) ?? 'system'

/**
 * For a text whose singular names the single thing. Japanese has no singular, but finds this form through the context.
 */
export const counted = (count: number) => (count === 1 ? { count, context: 'one' } : { count })

/** The locale for numbers and dates: "de-CH" for German on a Swiss system. */
export const uiLocale = (): string => locale

/** Loads the chosen language and then switches to it, unless a later choice was made meanwhile. */
export async function applyLanguageChoice(choice: LanguageChoice = 'system'): Promise<void> {
  writeStored(CHOICE_KEY, choice)
  await switchTo(choice, [loadFrameTexts, loadLanguage])
}

/** For the first frame, which does not wait for the texts of the features. `applyLanguageChoice` loads those. */
export const applyFrameLanguage = (): Promise<void> => switchTo(savedChoice(), [loadFrameTexts])

async function switchTo(choice: LanguageChoice, loads: readonly ((language: Language) => Promise<void>)[]) {
  const thisChoice = ++latestChoice
  const language = resolveLanguage(choice, navigator.languages)
  await Promise.all(loads.map((load) => load(language)))
  if (thisChoice !== latestChoice) return
  locale = formatLocale(language, navigator.languages)
  document.documentElement.lang = language
  // Called again for the same language if more of its texts have been loaded.
  if (i18n.language !== language || language !== 'en') await i18n.changeLanguage(language)
}

/** Adds catalogues by their paths, which end with the language and the namespace. */
export function addCatalogues(catalogues: Catalogues): void {
  for (const [path, texts] of Object.entries(catalogues)) {
    const [, language, namespace] = CATALOGUE_PATH.exec(path)!
    i18n.addResourceBundle(language!, namespace!, texts, false, false, { skipCopy: true })
  }
}

/** Like `addCatalogues`, for languages that are loaded only when chosen. */
export function addTranslations(loaders: Partial<Record<Language, LoadCatalogues>>): void {
  for (const [language, load] of Object.entries(loaders)) translations.set(language, load)
}

const loadFrameTexts = (language: Language) =>
  take(language, async () => {
    const files = Object.entries(FRAME_TEXTS).filter(([path]) => path.startsWith(`./${language}/`))
    return Object.fromEntries(await Promise.all(files.map(async ([path, load]) => [path, await load()])))
  })

const loadLanguage = (language: Language) => take(language, translations.get(language))

/** Never fails: if a catalogue cannot be loaded, the window shows English texts. */
async function take(language: Language, load: LoadCatalogues | undefined): Promise<void> {
  try {
    addCatalogues((await load?.()) ?? {})
  } catch (error) {
    logger.warn('a language did not load', { language, error })
  }
}

void i18n.use(initReactI18next).init({
  lng: 'en',
  fallbackLng: 'en',
  supportedLngs: LANGUAGES,
  resources: {},
  ns: 'common',
  defaultNS: 'common',
  // React escapes texts itself.
  interpolation: { escapeValue: false },
  returnEmptyString: false,
  initAsync: false,
  // What is already shown when more texts arrive may lack one of them. Until then, its place is empty.
  react: { bindI18nStore: 'added' },
  parseMissingKeyHandler: (_, text = '') => text,
})
addCatalogues(import.meta.glob('./en/{common,forms,hosts}.json', { eager: true, import: 'default' }))
addTranslations({
  de: async () => (await import('./languages/de.ts')).default,
  es: async () => (await import('./languages/es.ts')).default,
  fr: async () => (await import('./languages/fr.ts')).default,
  ja: async () => (await import('./languages/ja.ts')).default,
  'pt-BR': async () => (await import('./languages/pt-BR.ts')).default,
})
