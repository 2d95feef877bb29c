import type { Session } from './devtools.ts'
import { messageCodec } from './page/message.ts'

const { pack, unpack } = messageCodec()
/** Above 64 KB the browser takes a slower way for a message; this many bytes stay below it as base64. */
const PIECE_BYTES = 47 * 1024
const LONGEST_EXPRESSION = 64_500
/** Enough to keep the browser busy while answers come back, few enough that a request does not queue behind output. */
const MOST_UNDER_WAY = 16

export interface PageCalls {
  received(channel: string, args: unknown[]): void
  asked(channel: string, args: unknown[]): unknown
}

/**
 * Messages from and to one document. Plain ones are evaluated in the page. Those with byte arrays go through a worker
 * beside it, which decodes them and passes the buffers on; numbers keep the order across both.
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

  /** A call of the page: JSON in the first line, its byte arrays in those that follow. */
  receive(call: string): void {
    const [text = '', ...bytes] = call.split('\n')
    const [kind, ...message] = unpack({ text, bytes: bytes.map((part) => Buffer.from(part, 'base64')) })
    if (kind === 'checked') this.#checked(Number(message[0]))
    else if (kind === 'send') this.#calls.received(String(message[0]), message.slice(1))
    else void this.#answer(message[0], String(message[1]), message.slice(2))
  }

  async #answer(id: unknown, channel: string, args: unknown[]): Promise<void> {
    try {
      this.#post('answer', id, await this.#calls.asked(channel, args))
    } catch (error) {
      this.#post('failure', id, error instanceof Error ? error.message : String(error))
    }
  }

  #post(...message: unknown[]): void {
    const { text, bytes } = pack(message)
    const number = this.#number++
    if (bytes.length === 0) return this.#page.push(`desktopTake(${number},${JSON.stringify(text)})`)
    for (const part of bytes)
      for (let at = 0; at < part.length; at += PIECE_BYTES)
        this.#receiver.push(`desktopPiece('${base64(part.subarray(at, at + PIECE_BYTES))}')`)
    const sizes = bytes.map((part) => part.length)
    this.#receiver.push(`desktopTake(${number},${JSON.stringify(text)},[${sizes.join()}])`)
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

/** Runs statements in order, as many in one go as the browser takes quickly. */
class ScriptQueue {
  #statements: string[] = []
  #evaluate: ((expression: string) => Promise<unknown>) | null = null
  #underWay = 0

  open(evaluate: (expression: string) => Promise<unknown>): void {
    this.#evaluate = evaluate
    this.#flush()
  }

  push(statement: string): void {
    this.#statements.push(statement)
    this.#flush()
  }

  close(): void {
    this.#evaluate = null
    this.#statements = []
  }

  #flush(): void {
    while (this.#evaluate && this.#underWay < MOST_UNDER_WAY && this.#statements.length > 0) {
      let length = 0
      let count = 0
      for (const statement of this.#statements) {
        length += statement.length + 1
        if (count > 0 && length > LONGEST_EXPRESSION) break
        count++
      }
      this.#underWay++
      const answered = () => {
        this.#underWay--
        this.#flush()
      }
      // A page that has gone fails every statement; its window hears of that by other ways.
      this.#evaluate(this.#statements.splice(0, count).join(';')).then(answered, answered)
    }
  }
}

const base64 = ({ buffer, byteOffset, byteLength }: Uint8Array): string =>
  Buffer.from(buffer, byteOffset, byteLength).toString('base64')
