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
