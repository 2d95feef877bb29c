import type { Session } from './devtools.ts'
import { packInRuns } from './long-answer.ts'
import { messageCodec } from './page/message.ts'

const { pack, unpack } = messageCodec()

/** Above 64 KB the browser takes a slower way for a message. */
const ROOM = 62 * 1024
/**
 * The script engine keeps scripts in a table by their length alone, and compares those of one length letter by letter.
 * Output that repeats itself would crawl if all were equally long.
 */
const LENGTHS = 1024
/**
 * Bytes travel as they are, two in a letter, inside a comment: the quickest thing for the engine to read. The worker asks
 * the function for its own text.
 */
const OPENING = Buffer.from('desktopPiece(()=>{/*', 'utf16le')
const CLOSING = Buffer.from('*/});', 'utf16le')
const COMMENT_END = Buffer.from('*/', 'utf16le')
/** Enough to keep the browser busy while answers come back, few enough that a request does not queue behind output. */
const MOST_UNDER_WAY = 8

export interface PageCalls {
  received(channel: string, args: unknown[]): void
  asked(channel: string, args: unknown[]): unknown
}

/**
 * Messages from and to one document. Short ones are evaluated in the page. Long ones and those with byte arrays
 * go through a worker beside it, which decodes them and passes them on; numbers keep the order across both.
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
    this.#receiver.open((expression) => worker.send('Runtime.evaluate', { expression, silent: true }))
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
      const runs = await packInRuns(id, answer)
      if (!runs) return this.#post('answer', id, answer)
      const length = runs.reduce((sum, run) => sum + run.length, 0)
      this.#receiver.push(...runs, `desktopTake(${this.#number++},[${length}])`)
    } catch (error) {
      this.#post('failure', id, error instanceof Error ? error.message : String(error))
    }
  }

  #post(...message: unknown[]): void {
    const { text, bytes } = pack(message)
    const number = this.#number++
    if (bytes.length === 0 && 2 * text.length < ROOM)
      return this.#page.push(`desktopTake(${number},${JSON.stringify(text)})`)
    const sizes = [Buffer.byteLength(text), ...bytes.map((part) => part.length)]
    const length = sizes.reduce((sum, size) => sum + size)
    // Copied here, and only once: a caller may wipe its bytes when they are sent, and a listing may be megabytes long.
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

/** JSON in the first line, its byte arrays in those that follow. */
function readCall(call: string): unknown[] {
  const [text = '', ...bytes] = call.split('\n')
  try {
    return [...unpack({ text, bytes: bytes.map((part) => Buffer.from(part, 'base64')) })]
  } catch {
    // A page that has tampered with its own built-ins can say anything, and must not end the main process by it.
    return []
  }
}

/** Runs statements and hands over bytes in order, as much in one go as the browser takes quickly. */
class ScriptQueue {
  #waiting: (string | Buffer)[] = []
  #evaluate: ((expression: Uint16Array) => Promise<unknown>) | null = null
  #underWay = 0
  #runs = 0

  open(evaluate: (expression: Uint16Array) => Promise<unknown>): void {
    this.#evaluate = evaluate
    this.#flush()
  }

  push(...items: (string | Buffer)[]): void {
    this.#waiting.push(...items)
    this.#flush()
  }

  close(): void {
    this.#evaluate = null
    this.#waiting = []
  }

  #flush(): void {
    const answered = () => {
      this.#underWay--
      this.#flush()
    }
    while (this.#evaluate && this.#isDue()) {
      this.#underWay++
      // A page that has gone fails every statement; its window hears of that by other ways.
      this.#evaluate(this.#nextExpression()).then(answered, answered)
    }
  }

  /** A short expression costs the browser nearly as much as a full one: behind another, it waits to be filled. */
  #isDue(): boolean {
    if (this.#underWay === 0) return this.#waiting.length > 0
    let size = 0
    return this.#underWay < MOST_UNDER_WAY && this.#waiting.some((item) => (size += sizeOf(item)) >= ROOM)
  }

  #nextExpression(): Uint16Array {
    const parts: Buffer[] = []
    let room = ROOM - 2 * (this.#runs++ % LENGTHS)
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

/** The first bytes, as many as there is room for, with no end of a comment in them. */
function firstPiece(bytes: Buffer, room: number): Buffer {
  const piece = bytes.subarray(0, room)
  let end = piece.indexOf(COMMENT_END)
  while (end % 2 === 1) end = piece.indexOf(COMMENT_END, end + 1)
  return end < 0 ? piece : piece.subarray(0, end + 2)
}
