import type { Terminal } from '@xterm/xterm'
import type { InvokeAnswer } from '#contract/ipc/invoke'
import { isSecretPromptLine } from '#core-model/terminal/last-line'
import type { PromptMarkKind } from '#core-model/terminal/prompt-marks'
import { terminalCellWidth } from '#core-model/terminal/cell-width'
import { invoke, platform } from '../../bridge.ts'
import { i18n } from '../../i18n/i18n.ts'
import { toast } from '../../kit/layers/toast.ts'
import { useScreenReader } from '../../state/screen-reader.ts'
import { currentSettings } from '../../state/settings.ts'
import { aiState } from '../../workspace/ai/availability.ts'
import { showAiPanel } from '../../workspace/ai/panel.ts'
import { notifyError } from '../../workspace/notices.ts'
import { type TerminalPane, hostIdOf } from '../../workspace/panes.ts'
import { handleInput } from '../../workspace/runtime/input.ts'
import { type TerminalRuntime, focusTerminal, lineAtCursor, sessionOfPane } from '../../workspace/runtime/runtimes.ts'
import { paneStatus } from '../../workspace/status.ts'
import { tabs } from '../../workspace/tabs.ts'
import { MAX_LINE_CHARS, TypedLine, replaceKeys } from '../../workspace/terminal/typed-line.ts'
import { type Suggestion, change, close, show, suggestionsOf } from './state.ts'

/** How many non-blank characters must be typed before completion starts. */
const MIN_CHARS = 2
const MAX_RAN = 32
/** How long Tab waits for the host. After that the shell completes the word. */
const MAX_TAB_MS = 2000

type Answer = InvokeAnswer<'autocomplete.suggest'>

/** Follows what is typed in one terminal, and shows completions. */
export class Completer {
  readonly #runtime: TerminalRuntime
  readonly #line = new TypedLine()
  /** Whether completion works in this session; undefined until it is known. */
  #isEnabled: Promise<boolean> | undefined
  /** Permanently, since another session of this pane would get the same answer. */
  #isRefused = false
  /** From the shell's prompt marks; undefined for a shell without them. */
  #isAtPrompt: boolean | undefined
  /** Commands that were run since the last request. */
  #ran: (string | null)[] = []
  /** The word for which the person has dismissed the suggestions, and the line before it. */
  #dismissed: { tokenStart: number; head: string } | undefined
  /** The newest line to complete. */
  #wanted: string | undefined
  /** The line that the shown items belong to. */
  #answered: string | undefined
  #isBusy = false
  readonly #onEcho = new Set<() => void>()
  #onTypedOn: (() => void) | undefined

  constructor(runtime: TerminalRuntime) {
    this.#runtime = runtime
  }

  get #paneId(): string {
    return this.#runtime.paneId
  }

  onInput(text: string): void {
    if (text.includes('\r')) {
      const isFollowed = text === '\r' && this.#line.isKnown && !this.#isElsewhere()
      this.#ran = [...this.#ran, isFollowed ? this.#line.text : null].slice(-MAX_RAN)
      this.#dismissed = undefined
      if (this.#isAtPrompt) this.#isAtPrompt = false
    }
    this.#line.feed(text)
    // After the key has been sent to the host.
    queueMicrotask(() => this.#update())
  }

  /** The text at the cursor has changed, and so may the rest of the suggestion. */
  onOutput(): void {
    this.#lookForEcho()
    const shown = suggestionsOf(this.#paneId)
    if (!shown) return
    const { text } = this.#line
    const line = shown.query + (shown.ghost ?? '')
    if (shown.query !== text && isEchoed(this.#runtime.ctl.raw, text))
      change(this.#paneId, {
        query: text,
        ghost: this.#ghostOf(line.startsWith(text) ? line.slice(text.length) : null),
      })
    else if (shown.ghost && !this.#ghostOf(shown.ghost)) change(this.#paneId, { ghost: null })
  }

  onPromptMark(kind: PromptMarkKind): void {
    this.#isAtPrompt = kind === 'A' || kind === 'B'
  }

  /** The pane has a new session: its shell may mark prompts differently, and its host may be another one. */
  startOver(): void {
    this.#isEnabled = undefined
    this.#isAtPrompt = undefined
    this.#ran = []
    this.#line.reset()
    this.#update()
  }

  /** Items for an earlier line stay visible until the next answer. Only one that still matches can be accepted. */
  fits({ line }: Suggestion): boolean {
    return this.#answered === this.#line.text || line.startsWith(this.#line.text)
  }

  get isFollowing(): boolean {
    return this.#isEligible()
  }

  /** Inserts what Tab does. Returns false if the shell has to complete the word. */
  async completeWord(): Promise<boolean> {
    const { text } = this.#line
    const { promise: late, resolve } = Promise.withResolvers<null>()
    const timer = setTimeout(resolve, MAX_TAB_MS, null)
    const next = await Promise.race([this.#lineAfterTab(text).catch(() => null), late])
    clearTimeout(timer)
    return next !== null && this.#line.text === text && (next === text || this.#type(next))
  }

  accept({ kind, line }: Suggestion): void {
    if (kind !== 'ai') {
      this.#type(line)
      return focusTerminal(this.#paneId)
    }
    // The typed text was a request to AI, not a command.
    this.#type('')
    showAiPanel({ paneId: this.#paneId, tab: 'command', selection: '', request: line })
  }

  remove({ line }: Suggestion): void {
    const pane = tabs.getPane(this.#paneId)
    const shown = suggestionsOf(this.#paneId)
    if (!pane || !shown) return
    const items = shown.items.filter((item) => item.kind !== 'history' || item.line !== line)
    const ghost = shown.query + (shown.ghost ?? '') === line ? null : shown.ghost
    if (items.length > 0 || ghost) change(this.#paneId, { items, ghost, index: -1 })
    else close(this.#paneId)
    invoke('history.removeCommand', { hostId: hostIdOf(pane), command: line }).catch(notifyError)
  }

  acceptGhost(): void {
    const shown = suggestionsOf(this.#paneId)
    const line = shown && shown.query + (shown.ghost ?? '')
    if (line?.startsWith(this.#line.text)) this.#type(line)
  }

  dismiss(): void {
    const shown = suggestionsOf(this.#paneId)
    if (shown) this.#dismissed = { tokenStart: shown.tokenStart, head: shown.query.slice(0, shown.tokenStart) }
    close(this.#paneId)
  }

  dispose(): void {
    this.#wanted = undefined
    this.#lookForEcho()
    this.#onTypedOn?.()
    close(this.#paneId)
  }

  /**
   * Types the text as keys, without Enter, if the line is still there. Control characters in a name from the host must
   * not reach the shell.
   */
  #type(line: string): boolean {
    const next = line.replace(/[\r\n]+/g, ' ').replace(/\p{Cc}/gu, '')
    const erase = this.#runtime.options.backspace === 'ctrl-h' ? '\b' : '\x7f'
    const keys = replaceKeys(this.#line.text, next, erase)
    const isThere = this.#isLineThere()
    close(this.#paneId)
    if (!isThere) return false
    if (keys !== '') handleInput(this.#paneId, keys, 'inserted')
    return true
  }

  /**
   * Whether the followed line, which the keys replace, is still there. The echo of the newest keys may be on its way, so
   * anything between the line that was last seen and this one will do.
   */
  #isLineThere(): boolean {
    const { text } = this.#line
    const seen = suggestionsOf(this.#paneId)?.query ?? text
    const [short, long] = seen.length < text.length ? [seen, text] : [text, seen]
    if (!long.startsWith(short)) return isEchoed(this.#runtime.ctl.raw, text)
    for (let { length } = short; length <= long.length; length++)
      if (isEchoed(this.#runtime.ctl.raw, long.slice(0, length))) return true
    return false
  }

  #update(): void {
    if (this.#line.text === '') this.#dismissed = undefined
    const before = this.#wanted
    this.#wanted = this.#isEligible() ? this.#line.text : undefined
    if (this.#wanted !== before) this.#onTypedOn?.()
    this.#lookForEcho()
    if (this.#wanted === undefined) close(this.#paneId)
    else if (!this.#isBusy) void this.#follow()
  }

  /** Completes one line at a time, and skips those that are outdated by then. */
  async #follow(): Promise<void> {
    this.#isBusy = true
    for (let last; this.#wanted !== undefined && this.#wanted !== last;) {
      last = this.#wanted
      const isShown = await this.#complete(last).catch(() => false)
      if (!isShown && this.#wanted === last) close(this.#paneId)
    }
    this.#isBusy = false
  }

  /** Returns whether the popup may stay. */
  async #complete(line: string): Promise<boolean> {
    const sessionId = sessionOfPane(this.#paneId)
    // Only echoed text is completed: otherwise it may be a secret.
    if (!sessionId || !(await this.#probe(sessionId)) || !(await this.#whenEchoed(line))) return false
    // The typed character is drawn first, and the list one frame later.
    const [first] = await Promise.all([this.#ask(sessionId, line, false), nextFrame()])
    for (let answer: Answer | undefined = first; answer && this.#wanted === line;) {
      // The shell may be drawing its line anew, for example in a window that has another size.
      if (!(await this.#whenEchoed(line))) return false
      const isShown = this.#show(answer)
      if (!answer.pending) return isShown
      if (!isShown) close(this.#paneId)
      answer = await Promise.race([this.#ask(sessionId, line, true), this.#whenTypedOn()])
    }
    return false
  }

  async #lineAfterTab(line: string): Promise<string | null> {
    const sessionId = sessionOfPane(this.#paneId)
    if (!sessionId || !(await this.#probe(sessionId))) return null
    if (!this.#isLineThere() && !(await this.#whenEchoed(line))) return null
    while (this.#wanted === line) {
      const answer = await this.#ask(sessionId, line, true)
      if (!answer.pending) return this.#isDismissed(answer) ? null : answer.afterTab
    }
    return null
  }

  #ask(sessionId: string, line: string, wait: boolean): Promise<Answer> {
    const ran = this.#ran
    this.#ran = []
    const cwd = paneStatus(this.#paneId).cwd ?? null
    return invoke('autocomplete.suggest', { sessionId, line, cwd, ai: aiState() === 'ready', wait, ran })
  }

  /** A slow host must not delay completion of the next character. */
  #whenTypedOn(): Promise<undefined> {
    return new Promise((resolve) => (this.#onTypedOn = () => resolve(undefined)))
  }

  #isDismissed({ line, tokenStart }: Answer): boolean {
    return this.#dismissed?.tokenStart === tokenStart && this.#dismissed.head === line.slice(0, tokenStart)
  }

  #show(answer: Answer): boolean {
    const { line, items: found, tokenStart, ghost: rest, afterTab, hasViKeys } = answer
    const before = suggestionsOf(this.#paneId)
    const selected = before?.items[before.index]
    const isSelected = (item: Suggestion) => item.kind === selected?.kind && item.line === selected.line
    // A later answer for the same line must not take away what Enter would accept: Enter would run the line instead.
    const isMissing = selected && this.#answered === line && !found.some(isSelected)
    const items = isMissing ? [...found, selected] : found
    const ghost = this.#ghostOf(rest)
    if (this.#isDismissed(answer) || (items.length === 0 && !ghost)) return false
    this.#dismissed = undefined
    this.#answered = line
    const index = items.findIndex(isSelected)
    // The list is the same, and need not render again.
    const isSame = JSON.stringify(before?.items) === JSON.stringify(items)
    show({
      paneId: this.#paneId,
      query: line,
      items: before && isSame ? before.items : items,
      index,
      tokenStart,
      ghost,
      afterTab,
      hasViKeys,
    })
    return true
  }

  #ghostOf(text: string | null): string | null {
    return text && isFreeAfterCursor(this.#runtime.ctl.raw, terminalCellWidth(text)) ? text : null
  }

  #isEligible(): boolean {
    const { text, isKnown } = this.#line
    return (
      // Who cannot see the suggestions would insert one unheard. Tab and the arrow keys then belong to the shell.
      !useScreenReader.getState() &&
      currentSettings().autocomplete &&
      this.#runtime.host.autocomplete !== false &&
      !this.#isRefused &&
      isKnown &&
      text.trim().length >= MIN_CHARS &&
      text.length <= MAX_LINE_CHARS &&
      this.#runtime.ctl.raw.buffer.active.type === 'normal' &&
      paneStatus(this.#paneId).state === 'ready' &&
      !this.#isElsewhere()
    )
  }

  /** Whether the keys go to a program or a question for a secret, and not to a shell's prompt. */
  #isElsewhere(): boolean {
    return this.#isAtPrompt === false || isSecretPromptLine(lineAtCursor(this.#paneId))
  }

  #probe(sessionId: string): Promise<boolean> {
    return (this.#isEnabled ??= this.#probeOnce(sessionId).catch(() => {
      this.#isRefused = true
      return false
    }))
  }

  async #probeOnce(sessionId: string): Promise<boolean> {
    const pane = tabs.getPane(this.#paneId)
    if (pane?.kind !== 'terminal') return false
    if (isUnsupportedShell(pane)) this.#isRefused = true
    if (this.#isRefused) return false
    const { enabled, reason } = await invoke('session.probeAutocomplete', { sessionId })
    // The session has ended, so the answer says nothing about the host.
    if (enabled || paneStatus(this.#paneId).state !== 'ready') return enabled
    this.#isRefused = true
    if (pane.spec.protocol === 'ssh')
      toast({
        title: i18n.t('terminal:autocomplete.disabledTitle'),
        description: reason ?? i18n.t('terminal:autocomplete.disabledBody'),
      })
    return false
  }

  /** False if the line has changed. Never settles in a program that hides what is typed, until the next key there. */
  #whenEchoed(line: string): Promise<boolean> {
    const { promise, resolve } = Promise.withResolvers<boolean>()
    const look = (): void => {
      if (this.#wanted !== line) resolve(false)
      else if (isEchoed(this.#runtime.ctl.raw, line)) resolve(true)
    }
    this.#onEcho.add(look)
    look()
    return promise.finally(() => this.#onEcho.delete(look))
  }

  #lookForEcho(): void {
    for (const look of this.#onEcho) look()
  }
}

const nextFrame = (): Promise<void> => new Promise((resolve) => requestAnimationFrame(() => setTimeout(resolve)))

/** These shells handle keys in their own way. */
function isUnsupportedShell({ spec: { target } }: TerminalPane): boolean {
  if (!('local' in target)) return false
  const shell = target.local.shell ?? currentSettings().localShellPath
  return shell ? /(?:^|[\\/])(?:powershell|pwsh|cmd)(?:\.exe)?$/i.test(shell) : platform() === 'win32'
}

/** Whether the typed text is shown before the cursor. */
function isEchoed({ buffer: { active } }: Terminal, typed: string): boolean {
  let row = active.baseY + active.cursorY
  let shown = active.getLine(row)?.translateToString(false, 0, active.cursorX) ?? ''
  while (shown.length < typed.length && active.getLine(row)?.isWrapped)
    shown = (active.getLine(--row)?.translateToString(false) ?? '') + shown
  return shown.endsWith(typed) || shown.trimEnd().endsWith(typed.trimEnd())
}

/**
 * Some shells show a grey suggestion of their own there, or the time at the end of the row. What does not fit in the row
 * would be typed without having been seen.
 */
function isFreeAfterCursor({ buffer: { active }, cols }: Terminal, cells: number): boolean {
  const { baseY, cursorX, cursorY } = active
  if (cursorX + cells > cols) return false
  const line = active.getLine(baseY + cursorY)
  return !line?.translateToString(true, cursorX, cursorX + cells).trim()
}
