import { i18n } from '../i18n/i18n.ts'

/** The separator between a label and its value. */
export const colon = (): string => (i18n.language === 'fr' ? '\u00a0: ' : ': ')

export const labelled = (label: string, value: string): string => `${label}${colon()}${value}`
