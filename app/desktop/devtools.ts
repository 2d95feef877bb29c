/*
 * Sends commands to a browser over one pipe and reads answers and events from the other. A call
 * through a session takes the next id, waits in one map that the sessions share, and is settled by
 * the answer with that id; an event goes to the listeners of its session and method. The first
 * call has to get its answer before others are sent, because that answer decides whether messages
 * travel as CBOR or as JSON. When the reading pipe closes, the calls still waiting are rejected.
 */
import type { Readable, Writable } from 'node:stream'
import type { Protocol } from 'devtools-protocol'
import { cborLength, decodeCbor, encodeCbor } from './cbor.ts'

/** The published types of the protocol lack byte arrays and UTF-16. */
interface Commands extends Omit<Protocol.CommandParameters, 'Fetch.fulfillRequest' | 'Runtime.evaluate'> {
  'Fetch.fulfillRequest': Omit<Protocol.Fetch.fulfillRequestParameters, 'body'> & { body?: Uint8Array }
  'Runtime.evaluate': Omit<Protocol.Runtime.evaluateParameters, 'expression'> & { expression: string | Uint16Array }
}
type Answers = Protocol.CommandReturnValues

/**
 * An answer has `id` with `result` or `error`, an event has `method` and `params`. The payloads
 * are `never` so that they fit each listener and resolver without a cast.
 */
interface Message {
  id?: number
  method?: string
  sessionId?: string
  params?: never
  result?: never
  error?: { message: string }
}

export class BrowserEnded extends Error {
  constructor(message = 'The browser has ended') {
    super(message)
  }
}

/** One end of the control protocol: the browser itself, or a page or worker in it. */
export interface Session {
  send<M extends keyof Commands>(method: M, params?: Commands[M]): Promise<Answers[M]>
  /** Returns the unsubscribe function. */
  on<E extends keyof Protocol.Events>(event: E, listener: (params: Protocol.Events[E]) => void): () => void
}

/** The browser's control protocol over two pipes, in its binary form or, when the browser does not know that, as JSON. */
export class DevTools {
  readonly root: Session
  readonly closed: Promise<void>
  readonly #writer: Writable
  readonly #listeners = new Map<string, Map<string, Set<(params: never) => void>>>()
  readonly #waiting = new Map<number, { resolve: (result: never) => void; reject: (error: Error) => void }>()
  #lastId = 0
  #chunks: Buffer[] = []
  /**
   * Bytes still to come until the first message in `#chunks` is whole; 0 while its length is
   * unknown, so that the next chunk is examined at once.
   */
  #missing = 0
  #speaksJson = false

  constructor(reader: Readable, writer: Writable) {
    this.#writer = writer
    this.root = this.session('')
    this.closed = new Promise((resolve) => {
      reader.on('close', () => {
        writer.destroy()
        for (const { reject } of this.#waiting.values()) reject(new BrowserEnded())
        this.#waiting.clear()
        resolve()
      })
    })
    reader.on('data', (data: Buffer) => this.#receive(data))
    // Both then emit 'close', which rejects all pending calls.
    reader.on('error', () => reader.destroy())
    writer.on('error', () => reader.destroy())
  }

  /** The first call: its answer shows which form the browser speaks. */
  version(): Promise<Answers['Browser.getVersion']> {
    return this.root.send('Browser.getVersion')
  }

  session(sessionId: string): Session {
    const listeners = new Map<string, Set<(params: never) => void>>()
    this.#listeners.set(sessionId, listeners)
    return {
      send: (method, params) => this.#send(method, params, sessionId),
      on: (event, listener) => {
        const ofEvent = listeners.get(event) ?? new Set()
        listeners.set(event, ofEvent)
        ofEvent.add(listener)
        return () => void ofEvent.delete(listener)
      },
    }
  }

  /**
   * Ends only the delivery of events. Calls of the session that still wait are settled by their
   * answers or by the close.
   */
  forget(sessionId: string): void {
    this.#listeners.delete(sessionId)
  }

  #send<Result>(method: string, params: object | undefined, sessionId: string): Promise<Result> {
    const id = ++this.#lastId
    return new Promise((resolve, reject) => {
      // After the close, nothing would settle a new entry in `#waiting`.
      if (this.#writer.destroyed) return reject(new BrowserEnded())
      this.#waiting.set(id, { resolve, reject })
      this.#write(sessionId ? { id, method, params, sessionId } : { id, method, params })
    })
  }

  #write(message: { id: number; method: string; params?: object; sessionId?: string }): void {
    this.#writer.write(this.#speaksJson ? `${JSON.stringify(message, binaryAsText)}\0` : encodeCbor(message))
  }

  #receive(data: Buffer): void {
    this.#chunks.push(data)
    this.#missing -= data.length
    if (this.#missing > 0) return
    if (!this.#speaksJson && this.#lastId === 1 && data[0] === 0x7b) {
      this.#speaksJson = true
      // JSON messages end at a zero, so this one closes off the binary bytes already written. The
      // command is then repeated under id 1, and its answer settles the call that has been waiting
      // since `version`.
      this.#writer.write('\0')
      this.#write({ id: 1, method: 'Browser.getVersion' })
    }
    let rest = this.#chunks.length === 1 ? data : Buffer.concat(this.#chunks)
    for (;;) {
      // A zero at index 41 gives the length 42, terminator included; without one, -1 + 1 is 0 and
      // becomes null.
      const length = this.#speaksJson ? rest.indexOf(0) + 1 || null : cborLength(rest)
      if (length === null || length > rest.length) {
        this.#chunks = rest.length > 0 ? [rest] : []
        // With 30 of 100 bytes here, 70 are missing: a chunk of 40 is only stored, and one of 50
        // after it leads to a single concatenation, with 20 bytes left for the next message.
        this.#missing = length === null ? 0 : length - rest.length
        return
      }
      const message = rest.subarray(0, length)
      rest = rest.subarray(length)
      this.#take(
        this.#speaksJson ? JSON.parse(message.toString('utf8', 0, length - 1)) : (decodeCbor(message) as Message),
      )
    }
  }

  #take({ id, method, sessionId = '', params, result, error }: Message): void {
    if (method !== undefined && params !== undefined) {
      for (const listener of this.#listeners.get(sessionId)?.get(method) ?? []) listener(params)
      return
    }
    const caller = id === undefined ? undefined : this.#waiting.get(id)
    if (id === undefined || caller === undefined) return
    this.#waiting.delete(id)
    if (error) caller.reject(new Error(error.message))
    else if (result !== undefined) caller.resolve(result)
  }
}

function binaryAsText(this: Record<string, unknown>, key: string, value: unknown): unknown {
  // `JSON.stringify` calls `toJSON` before this function, so a Buffer would arrive in `value` as
  // an object with a list of numbers. The holder, `this`, still has the bytes themselves.
  const own = this[key]
  if (own instanceof Uint16Array) return Buffer.from(own.buffer, own.byteOffset, own.byteLength).toString('utf16le')
  return own instanceof Uint8Array ? own.toBase64() : value
}
