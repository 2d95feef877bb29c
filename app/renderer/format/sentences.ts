import { i18n } from '../i18n/i18n.ts'

/** Joins sentences and skips falsy ones. Japanese has no spaces between them. */
export const joinSentences = (...sentences: readonly (string | false | 0 | undefined)[]): string =>
  sentences.filter(Boolean).join(i18n.language === 'ja' ? '' : ' ')
