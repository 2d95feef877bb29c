import { setImmediate as nextTurn } from 'node:timers/promises'
import { promisify } from 'node:util'
import { constants, deflateRaw } from 'node:zlib'
import type { Session } from './devtools.ts'
import { ignoreGone } from './gone.ts'
import { takeLong } from './long-answer.ts'
import { messageCodec } from './page/message.ts'

const { pack, unpack } = messageCodec()
const deflate = promisify(deflateRaw)
const QUICKLY = { level: constants.Z_BEST_SPEED }

/** The browser handles messages above 64 KB more slowly. */
const MAX_MESSAGE_BYTES = 62 * 1024
/**
 * The script engine hashes long scripts by their length alone, and compares those of equal length character by
 * character. With repetitive output of equal length that gets very slow, so lengths vary.
 */
const LENGTH_VARIANTS = 1024
/**
 * Bytes travel as they are, two to a UTF-16 unit, in a comment of a function: nothing is faster for the engine to
 * parse. The worker reads them from the function's source text.
 */
const OPENING = Buffer.from('desktopPiece(()=>{/*', 'utf16le')
const CLOSING = Buffer.from('*/});', 'utf16le')
const COMMENT_END = Buffer.from('*/', 'utf16le')
/** The longest byte arrays that may go directly to the page: the echo of a key, with the prompt that a shell redraws. */
const ECHO_BYTES = 1024
/** Enough to keep the browser busy during a round trip, few enough that a request does not queue behind output. */
const MAX_IN_FLIGHT = 8

/**
 * Each script is garbage once it has run, in a worker whose heap holds nothing else: the engine would let it grow by
 * gigabytes. Collecting this much takes 15 ms, and none of the page's own time. What comes next has to wait, so the echo
 * of a key would notice a larger amount.
 */
const GARBAGE_BYTES = 8 * 2 ** 20

export interface PageCalls {
  received(channel: string, args: unknown[]): void
  asked(channel: string, args: unknown[]): unknown
}

/**
 * Messages from and to one document. Short ones are evaluated in the page. Long ones and most with byte arrays go
 * through a worker beside it, which decodes them and passes them on; numbers keep the order across both.
 */
export class PageLink {
  readonly #page = new ScriptQueue()
  readonly #receiver = new ScriptQueue()
  readonly #checks = new Map<number, () => void>()
  readonly #calls: PageCalls
  #number = 0

  constructor(page: Session, contextId: number, calls: PageCalls) {
    this.#calls = calls
    this.#page.open((expression) => page.send('Runtime.evaluate', { expression, contextId, silent: true }))
  }

  openReceiver(worker: Session): void {
    let garbage = 0
    this.#receiver.open((expression) => {
      garbage += expression.byteLength
      if (garbage > GARBAGE_BYTES) {
        garbage = 0
        worker.send('HeapProfiler.collectGarbage').catch(ignoreGone)
      }
      return worker.send('Runtime.evaluate', { expression, silent: true })
    })
  }

  send(channel: string, args: unknown[]): void {
    this.#post('send', channel, ...args)
  }

  receive(call: string): void {
    const [kind, ...message] = readCall(call)
    if (kind === 'checked') this.#checked(Number(message[0]))
    else if (kind === 'send') this.#calls.received(String(message[0]), message.slice(1))
    else if (kind === 'invoke') void this.#answer(message[0], String(message[1]), message.slice(2))
  }

  async #answer(id: unknown, channel: string, args: unknown[]): Promise<void> {
    try {
      const answer = await this.#calls.asked(channel, args)
      const long = takeLong(answer)
      if (!long) return this.#post('answer', id, answer)
      for (const piece of long.pieces) await this.#postDeflated('piece', id, piece)
      this.#post('answer', id, long.rest, long.place)
    } catch (error) {
      this.#post('failure', id, error instanceof Error ? error.message : String(error))
    }
  }

  /** The browser's pipe would take most of the time of a long answer, and compressed ones pass it five times as fast. */
  async #postDeflated(...message: unknown[]): Promise<void> {
    // In one go, the listing of a large library would hold up every terminal.
    await nextTurn()
    const { text, bytes } = pack(message)
    if (bytes.length > 0) return this.#post(...message)
    const deflated = await deflate(text, QUICKLY)
    const padding = Buffer.alloc(deflated.length % 2)
    this.#receiver.push(Buffer.concat([deflated, padding]), `desktopTake(${this.#number++},[${deflated.length}],true)`)
  }

  #post(...message: unknown[]): void {
    const { text, bytes } = pack(message)
    const number = this.#number++
    const isShort = 2 * text.length < MAX_MESSAGE_BYTES
    if (isShort && bytes.length === 0) return this.#page.push(`desktopTake(${number},${JSON.stringify(text)})`)
    // A key's echo arrives a third sooner without the worker. A stream of short pieces would keep the page from drawing.
    if (isShort && bytes.length === 1 && bytes[0]!.length <= ECHO_BYTES && this.#page.isIdle()) {
      const echo = `Uint8Array.fromBase64("${bytes[0]!.toBase64()}")`
      return this.#page.push(`desktopTake(${number},${JSON.stringify(text)},[${echo}])`)
    }
    const sizes = [Buffer.byteLength(text), ...bytes.map((part) => part.length)]
    const length = sizes.reduce((sum, size) => sum + size)
    // Copied here, and only once: the caller may wipe its bytes after sending, and a listing may be megabytes long.
    const whole = Buffer.allocUnsafe(length + (length % 2)).fill(0, length)
    let at = whole.write(text)
    for (const part of bytes) {
      whole.set(part, at)
      at += part.length
    }
    this.#receiver.push(whole, `desktopTake(${number},[${sizes.join()}])`)
  }

  /** Settles when the page has taken everything sent so far, or is gone. */
  taken(): Promise<void> {
    const number = this.#number
    return new Promise((resolve) => {
      this.#checks.set(number, resolve)
      this.#post('check', number)
    })
  }

  #checked(number: number): void {
    this.#checks.get(number)?.()
    this.#checks.delete(number)
  }

  close(): void {
    this.#page.close()
    this.#receiver.close()
    for (const resolve of this.#checks.values()) resolve()
  }
}

/** The first line is JSON; its byte arrays are in the lines that follow. */
function readCall(call: string): unknown[] {
  const [text = '', ...bytes] = call.split('\n')
  try {
    return [...unpack({ text, bytes: bytes.map((part) => Buffer.from(part, 'base64')) })]
  } catch {
    // A page with changed built-ins could send anything. That must not end the main process.
    return []
  }
}

/** Evaluates statements and transfers bytes in order, in batches of a size that the browser handles quickly. */
class ScriptQueue {
  #waiting: (string | Buffer)[] = []
  #evaluate: ((expression: Uint16Array) => Promise<unknown>) | null = null
  #inFlight = 0
  #runs = 0

  open(evaluate: (expression: Uint16Array) => Promise<unknown>): void {
    this.#evaluate = evaluate
    this.#flush()
  }

  push(...items: (string | Buffer)[]): void {
    this.#waiting.push(...items)
    this.#flush()
  }

  isIdle(): boolean {
    return this.#inFlight === 0 && this.#waiting.length === 0
  }

  close(): void {
    this.#evaluate = null
    this.#waiting = []
  }

  #flush(): void {
    const answered = () => {
      this.#inFlight--
      this.#flush()
    }
    while (this.#evaluate && this.#isDue()) {
      this.#inFlight++
      // In a closed page every statement fails; the window learns of that elsewhere.
      this.#evaluate(this.#nextExpression()).then(answered, answered)
    }
  }

  /**
   * A short expression costs the browser nearly as much as a full one, so while another is under way it waits to be
   * filled.
   */
  #isDue(): boolean {
    if (this.#inFlight === 0) return this.#waiting.length > 0
    let size = 0
    return this.#inFlight < MAX_IN_FLIGHT && this.#waiting.some((item) => (size += sizeOf(item)) >= MAX_MESSAGE_BYTES)
  }

  #nextExpression(): Uint16Array {
    const parts: Buffer[] = []
    let room = MAX_MESSAGE_BYTES - 2 * (this.#runs++ % LENGTH_VARIANTS)
    for (let item = this.#waiting[0]; item !== undefined && room > 0; item = this.#waiting[0]) {
      if (typeof item === 'string') {
        parts.push(Buffer.from(`${item};`, 'utf16le'))
        room -= sizeOf(item)
        this.#waiting.shift()
      } else {
        const piece = firstPiece(item, room)
        parts.push(OPENING, piece, CLOSING)
        room -= piece.length
        if (piece.length < item.length) this.#waiting[0] = item.subarray(piece.length)
        else this.#waiting.shift()
      }
    }
    const { buffer, byteOffset, length } = Buffer.concat(parts)
    return new Uint16Array(buffer, byteOffset, length / 2)
  }
}

const sizeOf = (item: string | Buffer): number => (typeof item === 'string' ? 2 * item.length : item.length)

/** As many of the first bytes as there is room for, without the end of a comment in them. */
function firstPiece(bytes: Buffer, room: number): Buffer {
  const piece = bytes.subarray(0, room)
  let end = piece.indexOf(COMMENT_END)
  while (end % 2 === 1) end = piece.indexOf(COMMENT_END, end + 1)
  return end < 0 ? piece : piece.subarray(0, end + 2)
}
