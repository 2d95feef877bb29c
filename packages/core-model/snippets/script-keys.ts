import { withoutUnsafeChars } from '../text/unsafe-text.ts'

/**
 * Converts text that somebody else may have written to keys that only insert it. With bracketed paste, line breaks and
 * tabs are kept. Without it a tab would trigger completion and a line break run the line, so both become spaces.
 */
export function keysOf(text: string, takesPaste: boolean): string {
  const lines = scriptLines(text)
  if (!takesPaste) return lines.join(' ').replaceAll('\t', ' ')
  const pasted = lines.join('\r')
  return /[\r\t]/.test(pasted) ? `\x1b[200~${pasted}\x1b[201~` : pasted
}

/** The lines of a script for a shell without bracketed paste, which gets them one by one. */
export function scriptLines(text: string): string[] {
  const lines = text.split(/\r\n?|\n/).map((line) => line.split('\t').map(withoutUnsafeChars).join('\t'))
  while (lines.at(-1) === '') lines.pop()
  return lines
}
