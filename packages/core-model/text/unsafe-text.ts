/**
 * Control characters and the marks that turn the reading direction round: text that holds one can act on a
 * terminal or look like another text.
 */
export const UNSAFE_CHARS = /[\u0000-\u001f\u007f-\u009f\u202a-\u202e\u2066-\u2069]/

export function hasUnsafeChars(value: string): boolean {
  return UNSAFE_CHARS.test(value)
}

export function withoutUnsafeChars(value: string): string {
  return value.split(UNSAFE_CHARS).join('')
}

/** Also what cannot be seen: zero-width characters, direction marks, and the separators of lines and paragraphs. */
const HIDDEN_CHARS = /[\0-\x08\x0b-\x1f\x7f-\x9f\u061c\u200b\u200e\u200f\u2028-\u202e\u2066-\u2069\ufeff]/g

/** Foreign text made fit to be typed into a shell. A tab, which would complete a word there, becomes a blank. */
export function stripControlChars(text: string, { keepTabs = false, keepNewlines = false } = {}): string {
  return text
    .replace(/\x1b\[20[01]~/g, '')
    .replace(/\t/g, keepTabs ? '\t' : ' ')
    .replace(/\n/g, keepNewlines ? '\n' : '')
    .replace(HIDDEN_CHARS, '')
}
