import { createDecoder, type TextStreamDecoder } from '#core-model/terminal/charsets'
import { isShellPrompt } from '#core-model/terminal/last-line'
import { PROMPT_MARK, parsePromptMark } from '#core-model/terminal/prompt-marks'
import { promptBeforeCursor } from '#core-model/terminal/prompt'
import type { NotificationSeverity } from '#core-model/notifications/notification-kinds'
import {
  type NotificationPrefs,
  type NotificationRecord,
  type NotificationRule,
  NOTIFY_TRIGGERS,
  type NotifyTrigger,
  SILENCE_NOTIFY_SEC,
} from '#core-model/notifications/notifications'
import { type NotificationTextParams, sanitizeNotificationText } from '#core-model/notifications/notify-text'
import type { SessionHooks } from '../session/hooks.ts'
import type { Session } from '../session/session.ts'
import type { ShownLine } from '../session/shell-line.ts'
import { isAgentQuestion } from './agents.ts'
import { type CompiledRules, RuleSearch } from './rules.ts'
import type { Rate } from './rate-limits.ts'
import { RemoteNotificationParser } from './remote.ts'
import { TerminalScanner } from './scanner.ts'
import type { Notify } from './service.ts'

/** Output is complete after a pause of this length. */
const IDLE_MS = 800
/** Output within this time after a key press counts as its echo. */
const ECHO_MS = 1500
/** The end of the output in which a prompt is looked for. fish draws it anew, with colours, after a row of blanks. */
const TAIL_MAX = 2048
/** The maximum length of a terminal line in a notification. */
const SHOWN_LINE_MAX = 200
const REMOTE_TITLE_MAX = 80

/** How often a session may report the same trigger, whatever it prints. */
const LIMITS: Record<NotifyTrigger, Omit<Rate, 'key'>> = {
  command: { minIntervalMs: 1000 },
  silence: { minIntervalMs: 5000 },
  quiet: { minIntervalMs: 5000 },
  bell: { minIntervalMs: 5000 },
  input: { minIntervalMs: 10_000 },
  match: { minIntervalMs: 5000 },
  agent: { minIntervalMs: 10_000 },
  remote: { minIntervalMs: 3000, perMinute: 6 },
}

type WatchedSession = Pick<Session, 'id' | 'hostId' | 'label' | 'charset'> & {
  line: Pick<ShownLine, 'isFullScreen'>
  hooks: Pick<SessionHooks, 'input' | 'output'>
}

export interface ActivityPorts {
  notify: Notify
  settle(this: void, id: string): void
  prefs(): NotificationPrefs
  rules: CompiledRules
}

/** Watches the terminal of one session, and reports the events that its triggers select. */
export class SessionActivity {
  readonly #session: WatchedSession
  readonly #ports: ActivityPorts
  #scanner = new TerminalScanner()
  #remote = new RemoteNotificationParser()
  readonly #search: RuleSearch
  /**
   * By trigger: the time, as of `performance.now`, until which it is not reported again. Checked before the store's own
   * limits, because it is cheap enough for every bell.
   */
  readonly #restsUntil = new Map<string, number>()
  #triggers: ReadonlySet<NotifyTrigger> = new Set()
  /** Empty while no trigger needs the output. */
  #hooks: (() => void)[] = []
  #decoder: TextStreamDecoder | undefined
  #tail = ''
  #idle: NodeJS.Timeout | undefined
  #quiet: NodeJS.Timeout | undefined
  #isConnected = false
  #lastOutputAt: number
  #lastInputAt = -Infinity
  /** Whether the shell marks its commands, so that they need not be guessed. */
  #hasMarks = false
  /** The running command. Whoever asks for it during a session means one that is running already. */
  #command: { startedAt: number; isAssumed: boolean } | undefined
  /** The unfinished line that was already checked. */
  #inspected = ''
  /** Whether the current line may contain typed text. */
  #isTyped = false
  #isAskingSecret = false
  /** The notification about what the session waits for. */
  #question: string | undefined

  constructor(session: WatchedSession, ports: ActivityPorts) {
    this.#session = session
    this.#ports = ports
    this.#lastOutputAt = performance.now()
    this.#search = new RuleSearch(ports.rules, (rule, line) => this.#tellMatch(rule, line))
  }

  get triggers(): NotifyTrigger[] {
    return NOTIFY_TRIGGERS.filter((trigger) => this.#triggers.has(trigger))
  }

  setTriggers(triggers: readonly NotifyTrigger[]): void {
    const before = this.#triggers
    const now = performance.now()
    const isNew = (trigger: NotifyTrigger) => this.#triggers.has(trigger) && !before.has(trigger)
    this.#triggers = new Set(triggers)
    if (isNew('command') && this.#isConnected) this.#command = { startedAt: now, isAssumed: true }
    if (!this.#triggers.has('command')) this.#command = undefined
    if (isNew('silence')) this.#lastOutputAt = now
    if (before.has('quiet') !== this.#triggers.has('quiet')) this.#armQuiet()

    // The "input" trigger uses the session's status instead of its output.
    const needsOutput = triggers.some((trigger) => trigger !== 'input')
    if (!needsOutput) this.#unhook()
    else if (this.#hooks.length === 0) {
      this.#readAnew()
      this.#hooks = [
        this.#session.hooks.output.on((bytes) => this.#output(bytes)),
        this.#session.hooks.input.on((text) => this.#input(text)),
      ]
    }
  }

  setConnected(isConnected: boolean): void {
    if (isConnected === this.#isConnected) return
    this.#isConnected = isConnected
    this.#armQuiet()
  }

  /** The session has reconnected. What ran in the lost shell has not finished, but ended with it. */
  nextShell(): void {
    this.#command = undefined
    this.#hasMarks = false
    this.#lastOutputAt = performance.now()
    this.#readAnew()
  }

  /** Whether the session waits for input, such as a password. */
  setAsking(isAsking: boolean): void {
    if (isAsking) this.#question = this.#tell('input')?.id ?? this.#question
    else if (this.#question !== undefined) {
      this.#ports.settle(this.#question)
      this.#question = undefined
    }
  }

  /** Neither the prompt nor a host's echo of the answer is ever examined. */
  setAskingSecret(isAsking: boolean): void {
    this.#isAskingSecret = isAsking
    this.setAsking(isAsking)
    // The secret may have been typed by the application, which calls no input hook.
    if (!isAsking) this.#isTyped = true
  }

  dispose(): void {
    this.setAsking(false)
    this.#unhook()
    clearTimeout(this.#quiet)
    this.#triggers = new Set()
  }

  /** The output that follows does not continue what was read before, and may have another charset. */
  #readAnew(): void {
    clearTimeout(this.#idle)
    this.#decoder = undefined
    this.#tail = ''
    this.#scanner = new TerminalScanner(this.#session.line.isFullScreen)
    this.#remote = new RemoteNotificationParser()
    this.#inspected = ''
    this.#isTyped = false
  }

  #unhook(): void {
    for (const unsubscribe of this.#hooks.splice(0)) unsubscribe()
    clearTimeout(this.#idle)
    this.#search.dispose()
  }

  #armQuiet(): void {
    clearTimeout(this.#quiet)
    if (!this.#triggers.has('quiet') || !this.#isConnected) return
    const durationMs = this.#ports.prefs().quietMin * 60_000
    this.#quiet = setTimeout(() => this.#tell('quiet', () => ({ durationMs })), durationMs)
  }

  #input(text: string): void {
    const now = performance.now()
    this.#lastInputAt = now
    this.#isTyped = true
    if (this.#hasMarks || !this.#triggers.has('command') || this.#scanner.isAlternate) return
    if (/[\r\n]/.test(text)) this.#command = { startedAt: now, isAssumed: false }
    // Typing at a prompt means that no command is running.
    else if (this.#command?.isAssumed) this.#command = undefined
  }

  #output(bytes: Uint8Array): void {
    this.#decoder ??= createDecoder(this.#session.charset)
    const text = this.#decoder.write(bytes)
    if (text === '') return
    this.#tail = (this.#tail + text.slice(-TAIL_MAX)).slice(-TAIL_MAX)
    const now = performance.now()
    const silenceMs = now - this.#lastOutputAt
    const isEcho = now - this.#lastInputAt < ECHO_MS
    this.#lastOutputAt = now
    if (!isEcho && silenceMs >= SILENCE_NOTIFY_SEC * 1000) this.#tell('silence', () => ({ durationMs: silenceMs }))
    if (this.#triggers.has('quiet')) this.#armQuiet()

    for (const event of this.#scanner.feed(text)) {
      if (event.type === 'bell') this.#tell('bell')
      else if (event.type === 'line') this.#endLine(event.text)
      else if (event.code === PROMPT_MARK) this.#mark(event.data)
      else if (this.#triggers.has('remote')) this.#tellRemote(event.code, event.data)
    }
    clearTimeout(this.#idle)
    this.#idle = setTimeout(() => this.#settle(), IDLE_MS)
  }

  #endLine(line: string): void {
    const isSeen = this.#isTyped || line === this.#inspected
    this.#isTyped = false
    this.#inspected = ''
    if (!isSeen) this.#inspect(line)
  }

  #inspect(text: string): void {
    const line = text.trim()
    if (line === '') return
    if (this.#triggers.has('agent') && isAgentQuestion(line)) this.#tell('agent', () => ({ detail: shown(line) }))
    // The output of a full-screen program does not consist of lines.
    if (this.#triggers.has('match') && !this.#scanner.isAlternate) this.#search.add(line)
  }

  /** Checks the unfinished line, because questions and prompts have no line break. */
  #settle(): void {
    const { partial, isAlternate } = this.#scanner
    if (partial !== this.#inspected && !this.#isTyped && !this.#isAskingSecret) {
      this.#inspected = partial
      this.#inspect(partial)
    }
    // Not the unfinished line: some shells return to its beginning once they have drawn their prompt.
    if (!isAlternate && !this.#hasMarks && this.#command && isShellPrompt(promptBeforeCursor(this.#tail)))
      this.#endCommand(this.#lastOutputAt)
  }

  #mark(data: string): void {
    this.#hasMarks = true
    const now = performance.now()
    const { kind, rest = '' } = parsePromptMark(data) ?? {}
    if (kind === 'C') this.#command = { startedAt: now, isAssumed: false }
    else if (kind === 'A') this.#endCommand(now)
    else if (kind === 'D') {
      const exitCode = /^-?\d{1,6}/.exec(rest)?.[0]
      this.#endCommand(now, exitCode === undefined ? undefined : Number(exitCode))
    }
  }

  #endCommand(endedAt: number, exitCode?: number): void {
    const command = this.#command
    this.#command = undefined
    if (!command) return
    // Nobody knows when an assumed one has begun.
    const durationMs = command.isAssumed ? null : endedAt - command.startedAt
    if (durationMs !== null && durationMs < this.#ports.prefs().longCommandSec * 1000) return
    this.#tell('command', () => ({ durationMs, exitCode: exitCode ?? null }), exitCode ? 'warning' : undefined)
  }

  #tellRemote(code: number, data: string): void {
    const request = this.#remote.read(code, data)
    if (!request) return
    this.#tell('remote', () => {
      const title = sanitizeNotificationText(request.title, REMOTE_TITLE_MAX)
      const detail = [title, shown(request.body)].filter(Boolean).join(': ')
      return detail === '' ? null : { detail }
    })
  }

  #tellMatch({ id, name }: NotificationRule, line: string): void {
    this.#tell('match', () => ({ name, detail: shown(line) }), undefined, id)
  }

  /** `params` is only called if the event is reported: cleaning a text costs more than processing a thousand bells. */
  #tell(
    trigger: NotifyTrigger,
    params: () => NotificationTextParams | null = () => ({}),
    severity?: NotificationSeverity,
    ruleId?: string,
  ): NotificationRecord | null {
    if (!this.#triggers.has(trigger)) return null
    const { id: sessionId, hostId, label } = this.#session
    const key = `${trigger}:${sessionId}${ruleId === undefined ? '' : `:${ruleId}`}`
    const now = performance.now()
    if (now < (this.#restsUntil.get(key) ?? 0)) return null
    this.#restsUntil.set(key, now + LIMITS[trigger].minIntervalMs)
    const details = params()
    if (!details) return null
    return this.#ports.notify({
      kind: `terminal.${trigger}`,
      params: { host: label, ...details },
      severity,
      source: { sessionId, ...(hostId !== null && { hostId }), ...(ruleId !== undefined && { ruleId }) },
      actions: ['open-session'],
      rate: { key, ...LIMITS[trigger] },
    })
  }
}

function shown(line: string): string {
  return sanitizeNotificationText(line, SHOWN_LINE_MAX)
}
