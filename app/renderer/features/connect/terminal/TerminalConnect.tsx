import { useLayoutEffect, useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'
import type { ConnectProgress } from '#core-model/connect/connect-progress'
import { formatConnectText } from '../../../format/connect.ts'
import { TIME, formatDate } from '../../../format/dates.ts'
import { isInTerminal } from '../../../commands/shortcuts.ts'
import type { PaneSlotProps } from '../../../frame/registry.ts'
import { copyText } from '../../../kit/clipboard.ts'
import { cn } from '../../../kit/cn.ts'
import { Button } from '../../../kit/controls/Button.tsx'
import { OutsideText } from '../../../kit/display/OutsideText.tsx'
import { WarningIcon } from '../../../kit/icons.tsx'
import { reportError } from '../../../kit/layers/toast.ts'
import { AnswerKey } from '../../../kit/layers/AnswerKey.tsx'
import { firstControl, takesKeys } from '../../../kit/layers/focus.ts'
import { dropTypedTab } from '../../../kit/layers/keyboard.ts'
import { useSettings } from '../../../state/settings.ts'
import { requestClosePane } from '../../../workspace/close-requests.ts'
import { useConnectProgress } from '../../../workspace/connect-progress.ts'
import { openDialog } from '../../../workspace/dialogs.ts'
import { usePaneColor } from '../../../workspace/pane-color.ts'
import { type TerminalPane, hostIdOf } from '../../../workspace/panes.ts'
import { connectAnew, disconnect, reconnect } from '../../../workspace/runtime/connection.ts'
import { focusTerminal, runtimes } from '../../../workspace/runtime/runtimes.ts'
import { type PaneStatus, usePaneStatus, useWorkspaceStatus } from '../../../workspace/status.ts'
import { tabs } from '../../../workspace/tabs.ts'
import { ConnectScreen } from '../ConnectScreen.tsx'
import { runFailureAction, supplyHost, supplyQuick, useFailureActions } from '../failure-actions.ts'
import { type FailureAction, isLoginSupply, type LoginSupply } from '../texts.ts'
import { type SessionEndAction, sessionEndView } from './session-end.ts'

/** Covers a terminal whose session is not running, with the connect screen or else the reconnect overlay. */
export function TerminalConnect(props: PaneSlotProps) {
  const { paneId, sessionId } = props.pane
  const isScreenUp = useConnectProgress(({ views }) => sessionId !== null && sessionId in views)

  // The focused screen or button has disappeared, or the box has appeared and needs the focus.
  useLayoutEffect(() => {
    const focused = document.activeElement
    if (props.isFocused && (focused === document.body || isInTerminal(focused))) focusTerminal(paneId)
  }, [paneId, props.isFocused, isScreenUp])

  return sessionId && isScreenUp ? (
    <PaneScreen key={sessionId} {...props} id={sessionId} />
  ) : (
    <ReconnectOverlay {...props} />
  )
}

function PaneScreen({ id, pane, tab, isFocused }: PaneSlotProps & { id: string }) {
  const { t } = useTranslation('terminal')
  const { paneId, spec } = pane
  const hostId = hostIdOf(pane)
  const quick = 'quick' in spec.target ? spec.target.quick : undefined
  const isReady = useConnectProgress(({ byId }) => byId[id]?.phase === 'ready')
  const isAsking = useConnectProgress(({ byId }) => byId[id]?.phase === 'connecting')
  // Of an earlier session, which the person has disconnected.
  const [hasText] = useState(() => runtimes.get(paneId)?.hasOutput === true)
  const wasUp = useConnectProgress(({ byId }) => wasSessionUp(byId[id]))
  // The terminal has text then, which must stay visible, and must not go with the attempt to connect.
  const hasBeenUp = hasText || wasUp

  // The session can already be used behind the screen: from here on the terminal gets every key, and a key closes the
  // screen.
  useLayoutEffect(() => {
    if (isFocused && isReady && document.activeElement?.closest('.connect-view')) focusTerminal(paneId)
  }, [paneId, isFocused, isReady])

  function onAction(action: FailureAction, jumpHostId?: string): void {
    if (action === 'retry') void reconnect(paneId)
    else if (isLoginSupply(action)) supply(action).catch(reportError)
    else runFailureAction(action, hostId, jumpHostId)
  }

  async function supply(action: LoginSupply): Promise<void> {
    // A connect that is under way asks for a password.
    const connectAgain = isAsking ? connectAnew : reconnect
    if (hostId) return (await supplyHost(action, hostId)) ? connectAgain(paneId) : undefined
    const supplied = quick && (await supplyQuick(action, quick))
    if (!supplied) return
    tabs.setTarget(paneId, { quick: supplied })
    await connectAnew(paneId)
  }

  return (
    <ConnectScreen
      id={id}
      hostId={hostId}
      variant={hasBeenUp ? 'overlay' : 'page'}
      color={usePaneColor(tab, pane)}
      active={isFocused}
      can={useFailureActions(hostId, quick)}
      onAction={onAction}
      onCancel={() => (hasBeenUp ? disconnect(paneId) : tabs.giveUpPane(paneId))}
      onClose={() => (hasBeenUp ? requestClosePane(paneId) : tabs.giveUpPane(paneId))}
      focusBehind={() => focusTerminal(paneId)}
      extra={
        quick && [{ label: t('overlay.saveHost'), run: () => openDialog({ kind: 'saveHost', paneId, target: quick }) }]
      }
    />
  )
}

/** A failure without a failed stage means that a running session was lost. */
const wasSessionUp = (progress: ConnectProgress | undefined): boolean =>
  progress !== undefined && (progress.reconnect || (progress.failure !== undefined && !progress.failure.stageId))

/** Shows the state of a session that is not running, unless a connect screen does. */
function ReconnectOverlay({ pane, isFocused }: PaneSlotProps) {
  const { t } = useTranslation('terminal')
  const phase = useWorkspaceStatus(({ panes }) => phaseOf(panes[pane.paneId]))
  const isScreenComing = useSettings(({ settings }) => settings['terminal.connectScreen'] === 'always')
  if (phase === 'ended') return <SessionEndBox pane={pane} isFocused={isFocused} />
  if (phase === 'ready' || isScreenComing) return null
  return (
    // Delayed, so that a shell that starts at once causes no flicker.
    <output className="pointer-events-none absolute top-2 left-2 rounded-full border bg-raised px-3 py-1 text-sm text-muted shadow-control transition-opacity delay-200 starting:opacity-0">
      {t(`overlay.${phase}`)}
    </output>
  )
}

function phaseOf(status: PaneStatus | undefined): 'connecting' | 'authenticating' | 'ready' | 'ended' {
  const state = status?.state ?? 'idle'
  // Only automatic reconnects are numbered. For one that the person started, no connection was lost.
  if (state === 'idle' || (state === 'reconnecting' && status?.attempt === undefined)) return 'connecting'
  return state === 'connecting' || state === 'authenticating' || state === 'ready' ? state : 'ended'
}

/**
 * Covers the last screen of an ended session, with the reason and the next steps. It gets the focus in place of the
 * terminal, and ignores the rest of a line that was being typed there.
 */
function SessionEndBox({ pane, isFocused }: { pane: TerminalPane; isFocused: boolean }) {
  const { t } = useTranslation('connect')
  const { paneId, spec } = pane
  const status = usePaneStatus(paneId)
  const [isCopied, setCopied] = useState(false)
  const buttons = useRef<HTMLDivElement>(null)
  const hostId = hostIdOf(pane)
  const quick = 'quick' in spec.target ? spec.target.quick : undefined
  const target = hostId ? 'host' : quick ? 'quick' : 'device'
  const view = sessionEndView({ ...status, label: pane.title, target })

  const isRetrying = view.reason === 'reconnecting'
  const title = formatConnectText(view.title)
  const body = view.body && formatConnectText(view.body)
  const when = view.endedAt ? t('end.when', { time: formatDate(view.endedAt, TIME) }) : undefined
  const connect = () => reconnect(paneId)
  const effects: Record<SessionEndAction, () => unknown> = {
    connect,
    reconnect: connect,
    retryNow: connect,
    stop: () => disconnect(paneId),
    close: () => requestClosePane(paneId),
    editHost: () => runFailureAction('edit-host', hostId),
    saveHost: () => quick && openDialog({ kind: 'saveHost', paneId, target: quick }),
    copy: async () => setCopied(await copyText([title, body, view.raw, when].filter(Boolean).join('\n'))),
    log: () => openDialog({ kind: 'connLog', paneId }),
  }

  return (
    // The pointer passes through, so that the last screen can still be scrolled and copied.
    <div className="pointer-events-none absolute inset-0 flex bg-background/60 p-3">
      <div
        role="group"
        aria-label={title}
        tabIndex={-1}
        {...(!isRetrying && takesKeys)}
        onKeyDown={dropTypedTab}
        className={cn(
          'outline-none pointer-events-auto m-auto max-h-full w-160 max-w-full overflow-y-auto rounded-xl border bg-raised p-4 wrap-anywhere shadow-floating',
          view.problem && 'border-danger/50',
        )}
      >
        <div className="group">
          {/* Beside the buttons, the key would seem to belong to one of them. */}
          <div className="float-right ml-3">
            <AnswerKey
              isOff={!isFocused}
              onPress={() => firstControl(buttons.current)?.focus({ focusVisible: true })}
            />
          </div>
          <div role={view.problem ? 'alert' : 'status'} className="space-y-2">
            <h2 className="flex gap-2 text-lg font-semibold">
              {view.problem && <WarningIcon className="mt-0.5 text-danger" />}
              {title}
            </h2>
            {isRetrying && <p className="text-muted">{t('end.attemptOnly', { attempt: status.attempt })}</p>}
            {body && <p className="text-muted">{body}</p>}
            {view.raw && !isRetrying && <OutsideText>{view.raw}</OutsideText>}
            {when && <p className="text-sm text-subtle">{when}</p>}
          </div>
          <div ref={buttons} className="mt-4 flex flex-wrap gap-2">
            {view.actions.map((action, place) => (
              <Button
                key={place}
                size="sm"
                variant={place === 0 ? 'primary' : 'secondary'}
                onClick={() => void effects[action]()}
              >
                {t(action === 'copy' && isCopied ? 'end.copied' : `end.action.${action}`)}
              </Button>
            ))}
          </div>
        </div>
      </div>
    </div>
  )
}
