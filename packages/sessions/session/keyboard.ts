import { encode, missingCharacter } from '#core-model/terminal/charsets'
import { isShellPrompt } from '#core-model/terminal/last-line'
import type { TypingProblem } from '#core-model/terminal/prompt'
import type { StreamState } from '#rpc/stream'
import type { ConnectionPool, PoolConnection } from '../connect/pool.ts'
import { askForReader, readsSecret } from '../typing/shell-question.ts'
import { HiddenOutput } from './hidden-output.ts'
import type { SessionHooks } from './hooks.ts'
import type { ShellLine, TypedKeys, TypingPlace } from './shell-line.ts'
import type { StatusTracker } from './status.ts'

/** How long a shell may take for a script that nobody sees. */
const HIDDEN_MS = 10_000
const PASTE_MARKS = /\x1b\[20[01]~/g

const lossyUtf8 = new TextDecoder()

/** What all keyboards of a manager share. */
export interface KeyboardContext {
  pool: ConnectionPool
  status: StatusTracker
  onUnsent(sessionId: string, character: string, charset: string): void
}

interface TypedSession {
  readonly id: string
  readonly charset: string
  readonly size: { cols: number }
  readonly connection: PoolConnection | undefined
  readonly hooks: Pick<SessionHooks, 'input'>
}

interface Attached {
  stream: StreamState
  show: (bytes: Uint8Array) => Promise<unknown> | undefined
}

interface Input {
  isShared?: boolean
  source?: Keyboard | undefined
  isWhole?: boolean | undefined
  bytes?: Uint8Array | undefined
}

/**
 * Neither these keys nor what the host prints until it has answered with the mark reach anybody, and what follows is drawn
 * in place of the prompt.
 */
interface HiddenKeys {
  keys: string
  /** The command among them that goes on running. */
  command?: string | undefined
  /** Its first group counts the line breaks in the prompt. */
  mark: RegExp
  /** What the person types meanwhile waits for this. */
  isReady: () => Promise<unknown>
}

/** All that is typed into one session: by the person, for them, and by the application itself. */
export class Keyboard {
  readonly #session: TypedSession
  readonly #lineNow: () => ShellLine
  readonly #context: KeyboardContext
  #attached: Attached | undefined
  #hidden: HiddenOutput | undefined
  /** What the person types after a text that is still being read. */
  #held: (() => void)[] | undefined
  /** The host's answer about what reads now, until that shows or gets something. */
  #readsSecret: Promise<boolean | undefined> | undefined

  constructor(session: TypedSession, lineNow: () => ShellLine, context: KeyboardContext) {
    this.#session = session
    this.#lineNow = lineNow
    this.#context = context
  }

  attach(attached: Attached): void {
    this.#attached = attached
  }

  detach(): void {
    this.#hidden?.giveUp()
    this.#attached = this.#hidden = this.#readsSecret = undefined
    this.#release()
  }

  /** Returns what of the host's output may be shown now. */
  shownOf(bytes: Uint8Array): Uint8Array | undefined {
    this.#readsSecret = undefined
    if (!this.#hidden) return bytes
    const shown = this.#hidden.output(bytes)
    if (shown) this.#hidden = undefined
    return shown
  }

  /**
   * Sends what the person types, unless the beginning of the line was lost or the host's charset lacks a character.
   * `isShared`: other sessions get it too, and `source` is the one in which the person types. If `bytes` are given, they
   * are sent unchanged instead of the encoded text.
   */
  write(input: string, { isShared = false, source, isWhole, bytes }: Input = {}): void {
    if (this.#held) return void this.#held.push(() => this.write(input, { isShared, source, isWhole, bytes }))
    // A paste for several sessions has marks even if only one of them asks for those.
    const text = this.#line.takesPaste ? input : input.replace(PASTE_MARKS, '')
    const { id, charset, hooks } = this.#session
    const missing = bytes ? undefined : missingCharacter(charset, text)
    if (missing !== undefined) return this.#context.onUnsent(id, missing, charset)
    const hasStream = this.#attached !== undefined
    if (!this.#line.take(text, { hasStream, isShared, isWhole, source: source && source.#line })) return
    this.#readsSecret = undefined
    const data = bytes ?? encode(charset, text)
    // The order matters: when a recording receives the answer to a secret prompt, the status must still say that a
    // secret is asked for.
    hooks.input.emit(text)
    this.#context.status.input(id, text)
    this.#attached?.stream.write(data)
  }

  writeBytes(bytes: Uint8Array): void {
    this.write(lossyUtf8.decode(bytes), { bytes })
  }

  /** Types a text that has yet to be read. Keys that follow it wait, or Enter would answer with nothing. */
  async writeOnceRead(read: () => Promise<string | undefined>): Promise<void> {
    if (this.#held) return
    const held: (() => void)[] = (this.#held = [])
    let text: string | undefined
    try {
      text = await read()
    } finally {
      // Otherwise the stream has ended meanwhile, and the text was not meant for the next one.
      if (this.#held === held) this.#release(text)
    }
  }

  /** Why nothing may be typed for the person now. */
  typingProblem(place?: TypingPlace): TypingProblem | undefined {
    if (!this.#attached) return 'disconnected'
    const { status } = this.#context
    const { id } = this.#session
    // Whoever looks at "passwords>" sees that it is the prompt of a shell in that folder.
    const isPrompt = place?.goal !== undefined && isShellPrompt(status.lastLine(id))
    return status.isAwaitingSecret(id) && !isPrompt ? 'secret' : this.#line.problem(place)
  }

  /**
   * Before something is typed for the person: asks the host whether this is a shell's prompt, if it only looks like one.
   * Undefined if there is nothing to ask, so that nobody has to wait.
   */
  askForPrompt(): Promise<void> | undefined {
    const { connection } = this.#session
    const answer = this.#line.openQuestion
    if (!connection || !answer) return undefined
    return askForReader(this.#context.pool, connection).then((reader) => answer(reader ? reader.isAtPrompt : null))
  }

  /**
   * Whether a question for a secret may be the host's own. If the person has gone on to another machine, that can print any
   * question and any prompt, so the host is asked, but only once: keys that wait for the secret would arrive together with
   * it, and `sudo` forgets those behind Enter.
   */
  async mayAskForSecret(): Promise<boolean> {
    const { connection } = this.#session
    if (!connection) return true
    this.#readsSecret ??= readsSecret(this.#context.pool, connection)
    return (await this.#readsSecret) !== false
  }

  /** Types for the person, at an empty prompt of this machine or not at all. */
  type(keys: TypedKeys, place?: TypingPlace): TypingProblem | undefined {
    const problem = this.typingProblem(place)
    if (problem) return problem
    const text = keys(this.#line)
    if (missingCharacter(this.#session.charset, text) !== undefined) return 'charset'
    this.write(text, { isWhole: place?.isWhole })
    return undefined
  }

  /** Types keys of the application at an empty prompt. Returns whether they were typed. */
  async typeHidden({ keys, command, mark, isReady }: HiddenKeys): Promise<boolean> {
    const attached = this.#attached
    if (!attached || this.#held || this.typingProblem({ isWhole: true })) return false
    const rows = this.#line.rowsAt(this.#session.size.cols)
    if (command) this.#line.take(`${command}\r`, { hasStream: true, isShared: false, isWhole: true })
    const hidden = new HiddenOutput(mark, ([, breaks]) => eraseRows(rows + Number(breaks)))
    this.#hidden = hidden
    attached.stream.write(encode(this.#session.charset, keys))
    const timer = setTimeout(() => {
      if (this.#hidden !== hidden) return
      this.#hidden = undefined
      void attached.show(hidden.giveUp())
    }, HIDDEN_MS)
    await this.writeOnceRead(async () => {
      await hidden.ended
      clearTimeout(timer)
      await isReady()
      return undefined
    })
    return true
  }

  /** Types a secret without calling the input hooks. */
  writeSecret(text: string): void {
    const keys = text.includes('\r') ? '\r' : '*'
    if (!this.#line.take(keys, { hasStream: this.#attached !== undefined, isShared: false })) return
    if (keys === '\r') this.#context.status.input(this.#session.id, keys)
    this.#attached?.stream.write(encode(this.#session.charset, text))
  }

  get #line(): ShellLine {
    return this.#lineNow()
  }

  #release(text?: string): void {
    const held = this.#held
    this.#held = undefined
    if (text) this.write(text)
    for (const write of held ?? []) write()
  }
}

/** Erases the row of the cursor and those above it, up to this number. */
const eraseRows = (rows: number): string => `${rows > 1 ? `\x1b[${rows - 1}A` : ''}\r\x1b[J`
