/**
 * Control characters, and characters that change the reading direction. Text that contains them can control a terminal,
 * or look like different text.
 */
export const UNSAFE_CHARS = /[\u0000-\u001f\u007f-\u009f\u202a-\u202e\u2066-\u2069]/

export function hasUnsafeChars(value: string): boolean {
  return UNSAFE_CHARS.test(value)
}

export function withoutUnsafeChars(value: string): string {
  return value.split(UNSAFE_CHARS).join('')
}

/** Also includes invisible characters: zero-width ones, direction marks, and line and paragraph separators. */
const HIDDEN_CHARS = /[\0-\x08\x0b-\x1f\x7f-\x9f\u061c\u200b\u200e\u200f\u2028-\u202e\u2066-\u2069\ufeff]/g

/** Makes untrusted text safe to be typed into a shell. Tabs, which would trigger completion, become spaces. */
export function stripControlChars(text: string, { keepTabs = false, keepNewlines = false } = {}): string {
  return text
    .replace(/\x1b\[20[01]~/g, '')
    .replace(/\t/g, keepTabs ? '\t' : ' ')
    .replace(/\n/g, keepNewlines ? '\n' : '')
    .replace(HIDDEN_CHARS, '')
}
