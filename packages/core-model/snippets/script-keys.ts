import { withoutUnsafeChars } from '../text/unsafe-text.ts'

/**
 * Converts text that somebody else may have written to keys that only insert it. With bracketed paste, line breaks and
 * tabs are kept. Without it a tab would trigger completion, so it becomes a space, and `lineBreak` joins the lines.
 */
export function keysOf(text: string, takesPaste: boolean, lineBreak: '\r' | ' '): string {
  const lines = text.split(/\r\n?|\n/).map((line) => line.split('\t').map(withoutUnsafeChars).join('\t'))
  while (lines.at(-1) === '') lines.pop()
  const pasted = lines.join('\r')
  if (takesPaste && /[\r\t]/.test(pasted)) return `\x1b[200~${pasted}\x1b[201~`
  return lines.join(lineBreak).replaceAll('\t', ' ')
}
