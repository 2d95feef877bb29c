/** No line of this length is completed, and none is kept. */
export const MAX_LINE_CHARS = 4096

/** What stands at the prompt, by the keys that were sent there. The shell's own line editor cannot be seen. */
export class TypedLine {
  text = ''
  /** Not after a key whose effect only the shell knows, up to the next line. */
  isKnown = true

  feed(input: string): void {
    for (const character of input) {
      // A cursor key, say: the rest of the input belongs to it.
      if (character === '\x1b') {
        this.isKnown = false
        return
      }
      if (/[\r\n\x03\x15]/.test(character)) this.reset()
      else if (character === '\x7f' || character === '\b') this.text = this.text.replace(/.$/su, '')
      else if (character < ' ' || this.text.length >= MAX_LINE_CHARS) this.isKnown = false
      else this.text += character
    }
  }

  reset(): void {
    this.text = ''
    this.isKnown = true
  }
}

/** The keys that make one line of the other: what differs at the end is erased and typed anew. */
export function replaceKeys(typed: string, next: string, erase = '\x7f'): string {
  const [before, after] = [Array.from(typed), Array.from(next)]
  let common = 0
  while (common < before.length && before[common] === after[common]) common++
  return erase.repeat(before.length - common) + after.slice(common).join('')
}
