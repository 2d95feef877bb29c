import type { XEvent, XProperty } from 'x11'
import type { Clipboard } from '../desktop-shell.ts'
import { TaskQueue } from '../task-queue.ts'
import { withTimeout } from '../timeout.ts'
import type { XServer } from './x-server.ts'

/** The names under which programs ask for text. */
const TEXT_FORMATS = ['UTF8_STRING', 'text/plain;charset=utf-8', 'text/plain']
/** The property of our window to which another program writes the data that we request. */
const INBOX = 'CLIPBOARD_INBOX'
const OWNER_TIMEOUT_MS = 3000
/** One request holds at most 256 KiB. */
const PIECE_BYTES = 200_000
const MAX_TEXT_BYTES = 64 * 2 ** 20
const [REPLACE, APPEND] = [0, 2]
const NEW_VALUE = 0

/**
 * X stores no clipboard: the program that copied last owns it and answers each paste. So what is written here is lost
 * when the process ends, unless a clipboard manager has taken it over, which it does not do for a marked secret.
 */
export class XClipboard implements Clipboard {
  readonly #server: XServer
  readonly #window: number
  readonly #tasks = new TaskQueue()
  /** By the atom of the format. */
  #contents = new Map<number, Buffer>()

  constructor(server: XServer) {
    this.#server = server
    this.#window = server.client.AllocID()
    server.client.CreateWindow(this.#window, server.root, 0, 0, 1, 1)
    server.watch(this.#window)
    server.onEvent((event) => {
      // If the server has gone, there is no paste to answer.
      if (event.name === 'SelectionRequest') this.#answer(event).catch(() => {})
      else if (event.name === 'SelectionClear') this.#forget()
    })
  }

  readText(): Promise<string> {
    return this.#tasks.run(
      async () =>
        (await this.#read('UTF8_STRING'))?.toString() ?? (await this.#read('STRING'))?.toString('latin1') ?? '',
    )
  }

  write(formats: Record<string, string | Uint8Array>): Promise<void> {
    return this.#tasks.run(async () => {
      const server = this.#server
      const contents = new Map<number, Buffer>()
      for (const [format, content] of Object.entries(formats))
        for (const name of format === 'text/plain' ? TEXT_FORMATS : [format])
          contents.set(await server.atom(name), Buffer.from(content))
      const clipboard = await server.atom('CLIPBOARD')
      server.client.SetSelectionOwner(this.#window, clipboard)
      const owner = await server.ask<number>((reply) => server.client.GetSelectionOwner(clipboard, reply))
      if (owner !== this.#window) throw new Error('Another program has taken the clipboard')
      // Only now: until this reply, a notice that we had lost the clipboard earlier may still arrive.
      this.#forget()
      this.#contents = contents
    })
  }

  #forget(): void {
    for (const content of this.#contents.values()) content.fill(0)
    this.#contents.clear()
  }

  async #answer({ requestor, selection, target, property, time }: XEvent): Promise<void> {
    const { client } = this.#server
    const [targets, atoms] = await Promise.all([this.#server.atom('TARGETS'), this.#server.atom('ATOM')])
    const content = this.#contents.get(target)
    let place = property || target
    if (target === targets)
      client.ChangeProperty(REPLACE, requestor, place, atoms, 32, [targets, ...this.#contents.keys()])
    else if (!content) place = 0
    else
      for (let at = 0; at === 0 || at < content.length; at += PIECE_BYTES)
        client.ChangeProperty(
          at ? APPEND : REPLACE,
          requestor,
          place,
          target,
          8,
          content.subarray(at, at + PIECE_BYTES),
        )
    client.SendEvent(requestor, 0, 0, { name: 'SelectionNotify', requestor, selection, target, property: place, time })
  }

  /** Null when the owner does not have the format, or there is no owner. */
  async #read(format: string): Promise<Buffer | null> {
    const server = this.#server
    const [clipboard, target, inbox] = await Promise.all([
      server.atom('CLIPBOARD'),
      server.atom(format),
      server.atom(INBOX),
    ])
    const [{ property }] = await this.#exchange(
      (event) => event.name === 'SelectionNotify' && event.target === target,
      () => server.client.ConvertSelection(this.#window, clipboard, target, inbox, 0),
    )
    if (property === 0) return null
    if ((await server.property(this.#window, INBOX)).type !== (await server.atom('INCR')))
      return (await this.#take()).data

    // A long text comes in pieces. Deleting the property requests the next one; an empty one is the last.
    const pieces: Buffer[] = []
    for (let length = 0; length <= MAX_TEXT_BYTES;) {
      await this.#exchange(
        (event) => event.name === 'PropertyNotify' && event.atom === inbox && event.state === NEW_VALUE,
        () => this.#take(),
      )
      const { data } = await server.property(this.#window, INBOX)
      if (data.length === 0) return this.#take().then(() => Buffer.concat(pieces))
      pieces.push(data)
      length += data.length
    }
    throw new Error('The text on the clipboard is too long')
  }

  #take(): Promise<XProperty> {
    return this.#server.property(this.#window, INBOX, 'delete')
  }

  async #exchange(isAnswer: (event: XEvent) => boolean, request: () => unknown): Promise<[XEvent, unknown]> {
    const answer = Promise.withResolvers<XEvent>()
    const off = this.#server.onEvent((event) => isAnswer(event) && answer.resolve(event))
    const exchange = Promise.all([answer.promise, request()])
    return withTimeout(OWNER_TIMEOUT_MS, 'The program that holds the clipboard', exchange).finally(off)
  }
}
