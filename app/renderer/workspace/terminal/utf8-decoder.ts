import type { Terminal } from '@xterm/xterm'
import { innerParts } from './inner.ts'

const REPLACEMENT = 0xfffd
const BYTE_ORDER_MARK = 0xfeff

/** Bytes that are not UTF-8 show as "�". The widget drops them, so that "Müller" in another charset reads "Mller". */
export function showInvalidBytes(terminal: Terminal): void {
  innerParts(terminal).inputHandler._utf8Decoder = new Utf8Decoder()
}

/**
 * Decodes a stream as the browser's `TextDecoder` does, but straight to code points, which is all that the widget needs
 * and takes a third of the time.
 */
export class Utf8Decoder {
  #missing = 0
  #code = 0
  /** Which bytes may follow. After some first bytes these are fewer, or a character could be written in two ways. */
  #least = 0x80
  #most = 0xbf

  /** Returns how many code points it has written: up to one more than there are bytes. */
  decode(bytes: Uint8Array, codes: Uint32Array): number {
    const { length } = bytes
    let size = 0
    let at = 0
    while (at < length) {
      if (this.#missing === 0) {
        // Most output is ASCII, and with one counter this loop is twice as fast.
        const ahead = at - size
        for (let byte; at < length && (byte = bytes[at]!) < 0x80; at++) codes[at - ahead] = byte
        size = at - ahead
        if (at < length && !this.#begin(bytes[at++]!)) codes[size++] = REPLACEMENT
      } else if (bytes[at]! < this.#least || bytes[at]! > this.#most) {
        // This byte may begin the next character.
        this.#missing = 0
        codes[size++] = REPLACEMENT
      } else {
        this.#code = (this.#code << 6) | (bytes[at++]! & 0x3f)
        this.#least = 0x80
        this.#most = 0xbf
        if (--this.#missing === 0 && this.#code !== BYTE_ORDER_MARK) codes[size++] = this.#code
      }
    }
    return size
  }

  #begin(byte: number): boolean {
    if (byte < 0xc2 || byte > 0xf4) return false
    this.#missing = byte < 0xe0 ? 1 : byte < 0xf0 ? 2 : 3
    this.#code = byte & (0x3f >> this.#missing)
    this.#least = byte === 0xe0 ? 0xa0 : byte === 0xf0 ? 0x90 : 0x80
    this.#most = byte === 0xed ? 0x9f : byte === 0xf4 ? 0x8f : 0xbf
    return true
  }
}
