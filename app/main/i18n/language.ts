import { CONNECT_TEXT } from '#core-model/connect/connect-text'
import { type AnyError, ERROR_TEXT, errorText } from '#core-model/error-text'
import type { Language, LanguageChoice } from '#core-model/i18n/languages'
import { type Catalogue, type Translator, bundleTranslator, resolveLanguage } from '#core-model/i18n/messages'
import { createLogger } from '#core-model/logger'
import { NOTIFY_TEXT } from '#core-model/notifications/notify-text'
import { MENU_TEXT } from './texts.ts'

interface Translations {
  menu?: Catalogue
  notify?: Catalogue
  errors?: Catalogue
  connect?: Catalogue
}

const logger = createLogger('i18n')

/** The language of texts that the main process shows itself. Missing translations are shown in English. */
export class MainLanguage {
  readonly #system: () => string[]
  readonly #load: (language: Language) => Promise<Translations>
  readonly #listeners = new Set<(language: Language) => void>()
  #chosen: { language: Language; shown: Promise<void> } | undefined
  #current: Language = 'en'
  #translations: Translations = {}

  /** `system` returns the system's preferred languages, best first. */
  constructor(system: () => string[], load = loadTranslations) {
    this.#system = system
    this.#load = load
  }

  /** Settles when the texts are loaded. The latest choice wins. */
  choose(choice: LanguageChoice = 'system'): Promise<void> {
    const language = resolveLanguage(choice, this.#preferred())
    if (this.#chosen?.language !== language) this.#chosen = { language, shown: this.#show(language) }
    return this.#chosen.shown
  }

  /** Until a profile has set a language, the system's is used. */
  settled(): Promise<void> {
    return this.#chosen?.shown ?? this.choose()
  }

  onChange(listener: (language: Language) => void): () => void {
    this.#listeners.add(listener)
    return () => this.#listeners.delete(listener)
  }

  menu(): Translator {
    return bundleTranslator(this.#current, this.#translations.menu, MENU_TEXT)
  }

  notify(): Translator {
    return bundleTranslator(this.#current, this.#translations.notify, NOTIFY_TEXT)
  }

  /** Tells any error in words, like the windows do. */
  errorText(error: AnyError): string {
    return errorText(error, {
      error: bundleTranslator(this.#current, this.#translations.errors, ERROR_TEXT),
      connect: bundleTranslator(this.#current, this.#translations.connect, CONNECT_TEXT),
    })
  }

  async #show(language: Language): Promise<void> {
    const translations = await this.#load(language).catch((error: unknown) => {
      logger.warn('a language did not load', { language, error })
      return {}
    })
    if (language !== this.#chosen?.language || language === this.#current) return
    this.#current = language
    this.#translations = translations
    for (const listener of this.#listeners) listener(language)
  }

  #preferred(): string[] {
    try {
      return this.#system()
    } catch {
      // The system could not tell its languages.
      return []
    }
  }
}

async function loadTranslations(language: Language): Promise<Translations> {
  if (language === 'en') return {}
  const json = { with: { type: 'json' } } as const
  // The packager finds these files by the literal beginnings of their paths.
  const files = await Promise.all([
    import(`../../renderer/i18n/${language}/menu.json`, json),
    import(`../../../packages/core-model/i18n/${language}/notify.json`, json),
    import(`../../../packages/core-model/i18n/${language}/errors.json`, json),
    import(`../../../packages/core-model/i18n/${language}/connect.json`, json),
  ])
  const [menu, notify, errors, connect] = files.map((file): Catalogue => file.default)
  return { menu, notify, errors, connect }
}
