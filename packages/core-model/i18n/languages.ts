/** The interface languages, in the order in which they are listed to the user. */
export const LANGUAGES = ['en', 'es', 'de', 'fr', 'pt-BR', 'ja'] as const
export type Language = (typeof LANGUAGES)[number]

/** "system" follows the languages of the operating system. */
export const LANGUAGE_CHOICES = ['system', ...LANGUAGES] as const
export type LanguageChoice = (typeof LANGUAGE_CHOICES)[number]
