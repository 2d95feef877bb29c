import type { EventPayload } from '#contract/ipc/messages'
import { isSafeCwd } from '#core-model/records/workspace-limits'
import { send } from '../../bridge.ts'
import { copyText } from '../../kit/clipboard.ts'
import { askToCopy, openDialog } from '../dialogs.ts'
import { isAppBlocked } from '../../state/lock.ts'
import { enterFolder, markOutput, paneOfSession, paneStatus, patchPane } from '../status.ts'
import { i18n } from '../../i18n/i18n.ts'
import { tabOps } from '../tab-ops.ts'
import { tabs } from '../tabs.ts'
import type { TerminalHooks } from '../terminal/controller.ts'
import { parseCwd } from '#core-model/terminal/reports'
import { ringBell } from './bell.ts'
import { type TerminalRuntime, lineAtCursor, runtimes } from './runtimes.ts'

/** Parsed bytes by session that are not acknowledged yet. */
const parsed = new Map<string, number>()

/** Output is acknowledged once the widget has parsed it. This is the only flow control of the stream. */
export function onSessionData({ sessionId, data, isNextShell, wasCutOff }: EventPayload<'session.data'>): void {
  const acknowledge = () => acknowledgeSoon(sessionId, data.length)
  const runtime = runtimes.get(paneOfSession(sessionId) ?? '')
  if (!runtime) return acknowledge()
  const pane = isNextShell && tabs.getPane(runtime.paneId)
  if (pane) runtime.ctl.startOver(pane.kind === 'terminal' && pane.spec.protocol === 'mosh')
  if (wasCutOff) runtime.ctl.write(`\x1b[2m${i18n.t('terminal:cutOff')}\x1b[22m\r\n`)

  const chunk = runtime.charsetDecoder?.write(data) ?? data
  runtime.hasOutput = true
  runtime.ctl.write(chunk, () => {
    const { paneId } = runtime
    // The pane may have been closed meanwhile.
    if (runtimes.has(paneId)) markOutput(paneId, lineAtCursor(paneId), tabOps.isPaneVisible(paneId))
    for (const { hooks } of runtime.addons) hooks.onOutput?.(chunk)
    acknowledge()
  })
}

/** The window's reactions to sequences in a pane's output. */
export function outputHooks(paneId: string): TerminalHooks {
  return {
    onLink: (url) => openDialog({ kind: 'link', url }),
    onOsc52(text) {
      if (isAppBlocked()) return
      const rule = runtimes.get(paneId)?.osc52
      if (rule === 'allow') void copyText(text)
      // The last output is parsed after the session has ended.
      else if (rule === 'ask' && paneStatus(paneId).state === 'ready') askToCopy(paneId, text)
    },
    onTitle: (remoteTitle) => patchPane(paneId, { remoteTitle }),
    onBell: () => ringBell(paneId),
    onCwd(report) {
      const cwd = parseCwd(report)
      const pane = tabs.getPane(paneId)
      if (pane?.kind === 'terminal' && isSafeCwd(cwd, pane.spec.protocol !== 'local')) enterFolder(paneId, cwd)
    },
    onPromptMark(kind) {
      if (kind === 'C') patchPane(paneId, { running: true })
      else if (kind === 'D' || kind === 'A') patchPane(paneId, { running: false })
      for (const { hooks } of runtimes.get(paneId)?.addons ?? []) hooks.onPromptMark?.(kind)
    },
  }
}

export function allowOsc52(paneId: string): void {
  const runtime = runtimes.get(paneId)
  if (runtime) runtime.osc52 = 'allow'
}

/**
 * Ignores clipboard requests until the person uses the terminal again: a program that asks in a loop would otherwise
 * leave no chance to stop it.
 */
export function pauseOsc52(paneId: string): void {
  const runtime = runtimes.get(paneId)
  if (runtime) runtime.osc52 = 'ignore'
}

export function resumeOsc52(runtime: TerminalRuntime): void {
  if (runtime.osc52 === 'ignore') runtime.osc52 = 'ask'
}

/** The widget parses many chunks in one task, which are acknowledged in one message. */
function acknowledgeSoon(sessionId: string, bytes: number): void {
  if (parsed.size === 0) queueMicrotask(sendAcknowledgements)
  parsed.set(sessionId, (parsed.get(sessionId) ?? 0) + bytes)
}

function sendAcknowledgements(): void {
  for (const [sessionId, bytes] of parsed) send('session.ack', { sessionId, bytes })
  parsed.clear()
}
