/** The interface languages, in the order of the list that the user chooses from. */
export const LANGUAGES = ['en', 'es', 'de', 'fr', 'pt-BR', 'ja'] as const
export type Language = (typeof LANGUAGES)[number]

/** "system" uses the language of the operating system. */
export const LANGUAGE_CHOICES = ['system', ...LANGUAGES] as const
export type LanguageChoice = (typeof LANGUAGE_CHOICES)[number]
