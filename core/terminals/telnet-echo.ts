import { isSecretPromptLine, lastLine, OUTPUT_TAIL, outputTail } from '#core-model/terminal/last-line'

const ENTER = '\r'
const ERASE = ['\x7f', '\b']

/** Shows what is typed for a server that has not offered to, as RFC 857 asks. */
export class LocalEcho {
  #tail = ''
  /** The line that is being typed, as far as the server has not sent it back. */
  #line = ''
  /** The server returns what is typed, though it has not said so. */
  #isRemote = false

  /** Returns what to show for typed text: never that of a password. */
  typed(bytes: Buffer): Buffer {
    if (this.#isRemote) return Buffer.alloc(0)
    const isSecret = isSecretPromptLine(lastLine(this.#tail))
    let shown = ''
    for (const key of bytes.toString('latin1')) {
      if (key === ENTER) {
        this.#line = ''
        shown += '\r\n'
      } else if (!isSecret && ERASE.includes(key)) {
        if (this.#line !== '') shown += '\b \b'
        this.#line = this.#line.slice(0, -1)
      } else if (!isSecret && key >= ' ') {
        this.#line += key
        shown += key
      }
    }
    return Buffer.from(shown, 'latin1')
  }

  /** Returns the output without what is shown already. */
  output(bytes: Buffer): Buffer {
    this.#tail = outputTail(this.#tail, bytes.toString('latin1', Math.max(bytes.length - OUTPUT_TAIL, 0)))
    // Who waits for a whole line says nothing before its end.
    const echoed = this.#line.slice(0, bytes.length)
    if (echoed === '' || bytes.toString('latin1', 0, echoed.length) !== echoed) return bytes
    this.#isRemote = true
    this.#line = this.#line.slice(echoed.length)
    return bytes.subarray(echoed.length)
  }
}
