import type { MessageCodec } from './message.ts'

/** The page's end of the message channel. The bridge script of an application is called with it before the page runs. */
export interface PagePort {
  readonly platform: string
  invoke(channel: string, ...args: unknown[]): Promise<unknown>
  send(channel: string, ...args: unknown[]): void
  on(channel: string, listener: (...args: unknown[]) => void): void
  /** The path of a `File` that was dropped or chosen; empty for anything else. */
  pathForFile(file: unknown): string
}
type Channels = Pick<PagePort, 'invoke' | 'send' | 'on'>

interface Question extends PromiseWithResolvers<unknown> {
  /** Of a long list or text in the answer, as far as they have come. */
  pieces: unknown[]
}

/**
 * Accepts message number `number`. Messages come directly or through the worker; the numbers keep them in order. Long
 * text comes encoded, because the page decodes it sooner than it could take it over from the worker.
 */
export type Take = (number: number, text: string | Uint8Array[], bytes?: Uint8Array[]) => void

export function openPort({ pack, unpack }: MessageCodec, call: (text: string) => void): { port: Channels; take: Take } {
  const listeners = new Map<string, ((...args: unknown[]) => void)[]>()
  const asked = new Map<number, Question>()
  const early = new Map<number, unknown[]>()
  let lastAsked = 0
  let next = 0
  /**
   * The caller's promise continues only after this task. Events wait for the next one, or they would overtake the
   * answer.
   */
  let hasJustAnswered = false
  const nextTask = new MessageChannel()
  nextTask.port1.onmessage = () => {
    hasJustAnswered = false
    deliverInOrder()
  }

  function post(...message: unknown[]): void {
    const { text, bytes } = pack(message)
    call([text, ...bytes.map((part) => part.toBase64())].join('\n'))
  }

  function deliver([kind, subject, ...args]: unknown[]): void {
    if (kind === 'check') return post('checked', subject)
    if (kind === 'send') {
      for (const listener of listeners.get(String(subject)) ?? [])
        try {
          listener(...args)
        } catch (error) {
          // A failing listener must stop neither the others nor the messages behind this one.
          reportError(error)
        }
      return
    }
    const question = asked.get(Number(subject))
    if (kind === 'piece') return void question?.pieces.push(args[0])
    asked.delete(Number(subject))
    if (!hasJustAnswered) nextTask.port2.postMessage(null)
    hasJustAnswered = true
    if (kind === 'answer') question?.resolve(completed(args[0], args[1], question.pieces))
    else question?.reject(new Error(String(args[0])))
  }

  function decoded(parts: Uint8Array[]): string {
    const decoder = new TextDecoder()
    return parts.map((part) => decoder.decode(part, { stream: true })).join('')
  }

  /** Puts the pieces of a long member in their place. */
  function completed(answer: unknown, place: unknown, pieces: unknown[]): unknown {
    if (!Array.isArray(place)) return answer
    let holder = Object(answer)
    for (const name of place.slice(0, -1)) holder = holder[name]
    holder[place.at(-1)] = typeof pieces[0] === 'string' ? pieces.join('') : pieces.flat()
    return answer
  }

  function deliverInOrder(): void {
    for (let message = early.get(next); message; message = early.get(next)) {
      if (hasJustAnswered && message[0] === 'send') return
      early.delete(next++)
      deliver(message)
    }
  }

  const port: Channels = {
    invoke: (channel, ...args) => {
      const question = { ...Promise.withResolvers<unknown>(), pieces: [] }
      asked.set(++lastAsked, question)
      post('invoke', lastAsked, channel, ...args)
      return question.promise
    },
    send: (channel, ...args) => post('send', channel, ...args),
    on: (channel, listener) => {
      listeners.set(channel, [...(listeners.get(channel) ?? []), listener])
    },
  }
  const take: Take = (number, text, bytes = []) => {
    early.set(number, unpack({ text: typeof text === 'string' ? text : decoded(text), bytes }))
    deliverInOrder()
  }
  return { port, take }
}
