import { errorWithText } from '#core-model/error-text'
import { keysOf, scriptLines } from '#core-model/snippets/script-keys'
import type { TypingProblem } from '#core-model/terminal/prompt'
import { forInteractiveZsh } from '#core-model/text/shell-quoting'
import { unlessCancelled } from '../connect/cancel.ts'
import { CTRL_C } from '../session/keys.ts'
import { OSC_133_A } from '../session/prompt-watch.ts'
import type { Session } from '../session/session.ts'
import type { TypedKeys, TypingPlace } from '../session/shell-line.ts'

const SETTLE_IDLE_MS = 800
/** After its mark, the shell only has to draw the prompt. */
const SETTLE_MARKED_MS = 100
const SETTLE_MAX_MS = 5000
/** Most logins are over before somebody could read that one waits for them. */
const TOLD_AFTER_MS = 2000

/** What became of a text that was to be typed for the person. */
export interface Typed {
  /** Null if all of it was typed. */
  problem: TypingProblem | null
  /** The first lines were run before the problem arose. */
  hasBegun: boolean
}

/** Types or runs a text now, if the session has an empty prompt. */
export async function typeAtPrompt(
  session: Session,
  { text, run, row }: { text: string; run: boolean; row?: string },
): Promise<Typed> {
  const asked = session.keyboard.askForPrompt()
  // The next key may already be the Enter for this text.
  if (asked) await asked
  const stream = session.streamSignal
  if (run && stream) return new Typist(session, stream).run(text, { row })
  const problem = session.keyboard.type(({ takesPaste }) => keysOf(text, takesPaste), { row })
  return { problem: problem ?? null, hasBegun: false }
}

/**
 * Types or runs a text in the one terminal that the person looks at, whatever reads it there: a database, a container or
 * another machine. Lines that would be run one by one, without regard to what each has started, must be wanted there.
 */
export async function typeInView(
  session: Session,
  { text, run, row, goal }: { text: string; run: boolean; row: string; goal: 'view' | 'anywhere' },
): Promise<Typed> {
  const { keyboard } = session
  if (goal === 'anywhere') session.typedLine.beginAnew()
  else if (run) {
    const typed = await typeAtPrompt(session, { text, run, row })
    const isOneByOne = !session.line.takesPaste && scriptLines(text).length > 1
    if (!typed.problem || typed.hasBegun || isOneByOne) return typed
  }
  const keys: TypedKeys = ({ takesPaste, isZsh }) =>
    run ? `${pasteOf(isZsh ? forInteractiveZsh(text) : text, takesPaste)}\r` : pasteOf(text, takesPaste)
  return { problem: keyboard.type(keys, { row, goal: run ? goal : 'anywhere' }) ?? null, hasBegun: false }
}

/** An editor would take a text without marks as commands, even a single line. */
function pasteOf(text: string, takesPaste: boolean): string {
  const lines = scriptLines(text)
  if (takesPaste) return `\x1b[200~${lines.join('\r')}\x1b[201~`
  return lines
    .map((line) => plainLine(line, true))
    .join('')
    .slice(0, -1)
}

export interface Login {
  /** Aborted when the person says that the terminal is at its prompt, whatever that looks like. */
  isOver?: AbortSignal
  /** Called if something has to wait for the prompt. */
  onWait?: () => void
  /** Called when the first line of a script was typed. */
  onBegun?: (() => void) | undefined
}

/** Types into one stream of a session on the person's behalf. Every wait rejects once that stream has ended. */
export class Typist {
  readonly session: Session
  readonly #signal: AbortSignal
  readonly #login: Login

  constructor(session: Session, signal: AbortSignal, login: Login = {}) {
    this.session = session
    this.#signal = signal
    this.#login = login
  }

  /**
   * Waits until the shell is at its prompt: output also pauses at a password prompt, and while the person is typing a
   * line. `keys` is called at the last moment. Rejects if the host's charset lacks one of the characters.
   */
  async type(keys: TypedKeys, place?: TypingPlace): Promise<void> {
    for (;;) {
      const problem = this.session.keyboard.type(keys, await this.atPrompt(place))
      if (!problem) return
      if (problem === 'charset') throw errorWithText('VALIDATION_charset')
    }
  }

  /** Resolves when something may be typed, with the place. Until the caller waits again, that stays so. */
  async atPrompt(place?: TypingPlace): Promise<TypingPlace | undefined> {
    const { isOver, onWait } = this.#login
    const telling = onWait && setTimeout(onWait, TOLD_AFTER_MS)
    try {
      for (;;) {
        await this.session.keyboard.askForPrompt()
        this.#signal.throwIfAborted()
        if (!this.session.keyboard.typingProblem(place)) return place
        const asWanted = { ...place, mark: this.session.line.mark }
        if (isOver?.aborted && !this.session.keyboard.typingProblem(asWanted)) return asWanted
        await this.settle()
      }
    } finally {
      clearTimeout(telling)
    }
  }

  /** Runs a script as soon as the shell is at its prompt. */
  async runAtPrompt(script: string, place?: TypingPlace): Promise<Typed> {
    return this.run(script, await this.atPrompt({ ...place, isWhole: true }))
  }

  /**
   * Runs a script at the empty prompt, if there is one. A shell that takes no paste would give the next line to whatever
   * the last one has started, so each line waits for its prompt. The rest is left out if a password is asked for, or if
   * the person interrupts.
   */
  async run(script: string, place?: TypingPlace): Promise<Typed> {
    let lines: string[] = []
    const problem = this.session.keyboard.type(
      ({ takesPaste, isZsh }) => {
        const text = isZsh ? forInteractiveZsh(script) : script
        if (takesPaste) return `${keysOf(text, true)}\r`
        lines = scriptLines(text)
        return plainLine(lines.shift() ?? '')
      },
      { ...place, isWhole: true },
    )
    if (problem) return { problem, hasBegun: false }
    this.#login.onBegun?.()
    const rest = this.#runOneByOne(lines).catch((error: unknown) => {
      if (!this.#signal.aborted) throw error
      return 'disconnected' as const
    })
    return { problem: (await rest) ?? null, hasBegun: true }
  }

  /** Resolves when the host has printed something and then paused, or after some seconds at most. */
  async settle(): Promise<void> {
    const { promise, resolve } = Promise.withResolvers<void>()
    const longest = setTimeout(resolve, SETTLE_MAX_MS)
    const onOver = () => resolve()
    this.#login.isOver?.addEventListener('abort', onOver)
    let quiet: NodeJS.Timeout | undefined
    let isMarked = false
    const unsubscribe = this.session.hooks.output.on(({ buffer, byteOffset, byteLength }) => {
      isMarked ||= Buffer.from(buffer, byteOffset, byteLength).includes(OSC_133_A)
      clearTimeout(quiet)
      quiet = setTimeout(resolve, isMarked ? SETTLE_MARKED_MS : SETTLE_IDLE_MS)
    })
    try {
      await unlessCancelled(promise, this.#signal)
    } finally {
      unsubscribe()
      this.#login.isOver?.removeEventListener('abort', onOver)
      clearTimeout(longest)
      clearTimeout(quiet)
    }
  }

  /** Returns why the rest was left out. */
  async #runOneByOne(lines: string[]): Promise<TypingProblem | undefined> {
    if (lines.length === 0) return undefined
    let isInterrupted = false
    const unsubscribe = this.session.hooks.input.on((text) => (isInterrupted ||= text.includes(CTRL_C)))
    try {
      for (const line of lines) {
        let problem: TypingProblem | undefined
        do {
          await this.settle()
          if (isInterrupted) return 'interrupted'
          problem = this.session.keyboard.type(({ isContinued }) => plainLine(line, isContinued), {
            isContinued: true,
            isWhole: true,
          })
          if (problem === 'secret' || problem === 'charset') return problem
        } while (problem)
      }
      return undefined
    } finally {
      unsubscribe()
    }
  }
}

/** After Ctrl-V, a tab completes nothing. */
const LITERAL_TAB = '\x16\t'

/**
 * A terminal without line editing drops what exceeds 4096 bytes, unless Ctrl-D passes on the part before that. Line
 * editors ignore the key at the end of a text. `isContinued`: the tabs may be those of a file.
 */
function plainLine(line: string, isContinued = false): string {
  const keys = line.replace(/[^]{1000}(?=[^])/gu, '$&\x04')
  return `${keys.replaceAll('\t', isContinued ? LITERAL_TAB : ' ')}\r`
}
