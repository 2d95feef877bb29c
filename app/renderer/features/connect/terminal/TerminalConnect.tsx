import { type KeyboardEvent, useEffect, useLayoutEffect } from 'react'
import { useTranslation } from 'react-i18next'
import type { ConnectProgress } from '#core-model/connect/connect-progress'
import { platform } from '../../../bridge.ts'
import type { PaneSlotProps } from '../../../frame/registry.ts'
import { requestClosePane } from '../../../workspace/close-requests.ts'
import { useConnectProgress } from '../../../workspace/connect-progress.ts'
import { openDialog } from '../../../workspace/dialogs.ts'
import { usePaneColor } from '../../../workspace/pane-color.ts'
import { hostIdOf } from '../../../workspace/panes.ts'
import { disconnect, reconnect } from '../../../workspace/runtime/connection.ts'
import { typeAheadInto } from '../../../workspace/runtime/input.ts'
import { focusTerminal } from '../../../workspace/runtime/runtimes.ts'
import { tabs } from '../../../workspace/tabs.ts'
import { ConnectScreen } from '../ConnectScreen.tsx'
import { canRunFailureAction, runFailureAction } from '../failure-actions.ts'
import { dropTypeAhead, holdInput, skipScreenOf } from './held-input.ts'
import { ReconnectOverlay } from './ReconnectOverlay.tsx'
import { BACKSPACE, typeAheadKey } from './type-ahead.ts'

/** Covers a terminal whose session is not running, with the connect screen or else the reconnect overlay. */
export function TerminalConnect(props: PaneSlotProps) {
  const { paneId, sessionId } = props.pane
  const isScreenUp = useConnectProgress(({ views }) => sessionId !== null && sessionId in views)
  useEffect(() => () => dropTypeAhead(paneId), [paneId])

  // The focused screen or button has disappeared, or the box has appeared and needs the focus.
  useLayoutEffect(() => {
    if (props.isFocused && document.activeElement === document.body) focusTerminal(paneId)
  }, [paneId, props.isFocused, isScreenUp])

  return sessionId && isScreenUp ? <PaneScreen {...props} id={sessionId} /> : <ReconnectOverlay pane={props.pane} />
}

function PaneScreen({ id, pane, tab, isFocused }: PaneSlotProps & { id: string }) {
  const { t } = useTranslation('terminal')
  const { paneId, spec } = pane
  const hostId = hostIdOf(pane)
  const quick = 'quick' in spec.target ? spec.target.quick : undefined
  const isReady = useConnectProgress(({ byId }) => byId[id]?.phase === 'ready')
  // The terminal has text then, which must stay visible.
  const hasBeenUp = useConnectProgress(({ byId }) => wasSessionUp(byId[id]))

  // The session can already be used behind the screen: from here on the terminal gets every key, and a key closes the
  // screen.
  useLayoutEffect(() => {
    if (isFocused && isReady && document.activeElement?.closest('.connect-view')) focusTerminal(paneId)
  }, [paneId, isFocused, isReady])

  function onType({ nativeEvent }: KeyboardEvent): boolean {
    const input = typeAheadKey(nativeEvent, platform())
    if (!skipScreenOf(paneId)) return holdInput(paneId, input) && input !== null
    if (input && input !== BACKSPACE) typeAheadInto(paneId, input)
    return true
  }

  return (
    <ConnectScreen
      id={id}
      hostId={hostId}
      variant={hasBeenUp ? 'overlay' : 'page'}
      color={usePaneColor(tab, pane)}
      active={isFocused}
      can={(action) => canRunFailureAction(action, hostId)}
      onAction={(action, jumpHostId) =>
        action === 'retry' ? void reconnect(paneId) : runFailureAction(action, hostId, jumpHostId)
      }
      onCancel={() => (hasBeenUp ? disconnect(paneId) : tabs.closePane(paneId))}
      onClose={() => requestClosePane(paneId)}
      onType={onType}
      extra={
        quick && [{ label: t('overlay.saveHost'), run: () => openDialog({ kind: 'saveHost', paneId, target: quick }) }]
      }
    />
  )
}

/** A failure without a failed stage means that a running session was lost. */
const wasSessionUp = (progress: ConnectProgress | undefined): boolean =>
  progress !== undefined && (progress.reconnect || (progress.failure !== undefined && !progress.failure.stageId))
