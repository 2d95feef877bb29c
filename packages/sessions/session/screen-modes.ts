const MODE = '\x1b[?'
const MODE_CHANGE = /\x1b(?:\[\?([\d;]+)([hl])|c)/g
const FULL_SCREEN = ['47', '1047', '1049']
const BRACKETED_PASTE = '2004'
/** A longer sequence changes no mode that matters here. */
const MAX_SEQUENCE = 32

/** Follows the modes that a terminal's programs have turned on, however long ago. */
export class ScreenModes {
  isFullScreen = false
  takesPaste = false
  /** The end of the last chunk, if a sequence may continue in the next one. */
  #carry = ''

  output(bytes: Uint8Array): void {
    const chunk = Buffer.from(bytes.buffer, bytes.byteOffset, bytes.byteLength)
    // Most output changes no mode, and only its end is decoded.
    const start = this.#carry === '' && !chunk.includes(MODE) ? Math.max(chunk.length - MAX_SEQUENCE, 0) : 0
    const text = this.#carry + chunk.toString('latin1', start)
    let end = 0
    for (const { 0: sequence, 1: modes, 2: final, index } of text.matchAll(MODE_CHANGE)) {
      end = index + sequence.length
      this.#set(modes?.split(';') ?? [...FULL_SCREEN, BRACKETED_PASTE], final === 'h')
    }
    const open = text.lastIndexOf('\x1b')
    this.#carry = open >= end && text.length - open < MAX_SEQUENCE && isOpen(text.slice(open)) ? text.slice(open) : ''
  }

  #set(modes: string[], isOn: boolean): void {
    if (modes.includes(BRACKETED_PASTE)) this.takesPaste = isOn
    if (FULL_SCREEN.some((mode) => modes.includes(mode))) this.isFullScreen = isOn
  }
}

const isOpen = (sequence: string): boolean => /^\x1b(?:\[(?:\?[\d;]*)?)?$/.test(sequence)
