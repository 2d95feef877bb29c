/** Lines from this length on are neither completed nor stored. */
export const MAX_LINE_CHARS = 4096

/** The line at the prompt, derived from the keys that were sent. The shell's own line editor cannot be read. */
export class TypedLine {
  text = ''
  /** False after a key whose effect only the shell knows, until the next line. */
  isKnown = true

  feed(input: string): void {
    for (const character of input) {
      // A cursor key, for example: the rest of the input is part of its sequence.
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

/** The keys that turn one line into the other: erases the part that differs at the end, and types the new one. */
export function replaceKeys(typed: string, next: string, erase = '\x7f'): string {
  const [before, after] = [Array.from(typed), Array.from(next)]
  let common = 0
  while (common < before.length && before[common] === after[common]) common++
  return erase.repeat(before.length - common) + after.slice(common).join('')
}
