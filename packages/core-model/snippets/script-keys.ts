import { withoutUnsafeChars } from '../text/unsafe-text.ts'

/**
 * A text that someone else may have written, as keys that do nothing but put it in. Its lines and tabs survive in a
 * bracketed paste. Where that is not understood a tab would complete, so it is a blank, and `lineBreak` joins the lines.
 */
export function keysOf(text: string, takesPaste: boolean, lineBreak: '\r' | ' '): string {
  const lines = text.split(/\r\n?|\n/).map((line) => line.split('\t').map(withoutUnsafeChars).join('\t'))
  while (lines.at(-1) === '') lines.pop()
  const pasted = lines.join('\r')
  if (takesPaste && /[\r\t]/.test(pasted)) return `\x1b[200~${pasted}\x1b[201~`
  return lines.join(lineBreak).replaceAll('\t', ' ')
}
