import type { Language, LanguageChoice } from '#core-model/i18n/languages'
import { type Catalogue, type Translator, bundleTranslator, resolveLanguage } from '#core-model/i18n/messages'
import { NOTIFY_TEXT } from '#core-model/notifications/notify-text'
import { MENU_TEXT } from './texts.ts'

type Catalogues = Partial<Record<Language, { menu?: Catalogue; notify?: Catalogue }>>

/** The language of what the main process shows itself. A text that a catalogue lacks is shown in English. */
export class MainLanguage {
  readonly #system: () => string[]
  readonly #catalogues: Catalogues
  readonly #listeners = new Set<(language: Language) => void>()
  #current: Language | undefined

  /** `system`: the languages that the system prefers, the best first. */
  constructor(system: () => string[], catalogues: Catalogues = {}) {
    this.#system = system
    this.#catalogues = catalogues
  }

  get language(): Language {
    return (this.#current ??= resolveLanguage('system', this.#preferred()))
  }

  choose(choice: LanguageChoice = 'system'): void {
    const language = resolveLanguage(choice, this.#preferred())
    if (language === this.language) return
    this.#current = language
    for (const listener of this.#listeners) listener(language)
  }

  onChange(listener: (language: Language) => void): () => void {
    this.#listeners.add(listener)
    return () => this.#listeners.delete(listener)
  }

  menu(): Translator {
    return bundleTranslator(this.language, this.#catalogues[this.language]?.menu, MENU_TEXT)
  }

  notify(): Translator {
    return bundleTranslator(this.language, this.#catalogues[this.language]?.notify, NOTIFY_TEXT)
  }

  #preferred(): string[] {
    try {
      return this.#system()
    } catch {
      // A system that cannot tell prefers none.
      return []
    }
  }
}
