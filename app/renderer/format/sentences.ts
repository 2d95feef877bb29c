import { i18n } from '../i18n/i18n.ts'

/** One after the other, leaving out those that do not apply. Japanese sets no blank between them. */
export const joinSentences = (...sentences: readonly (string | false | 0 | undefined)[]): string =>
  sentences.filter(Boolean).join(i18n.language === 'ja' ? '' : ' ')
