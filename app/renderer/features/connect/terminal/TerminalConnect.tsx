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
import { canLeadOn, leadOn } from '../failure-actions.ts'
import { dropTypeAhead, holdInput, skipScreenOf } from './held-input.ts'
import { ReconnectOverlay } from './ReconnectOverlay.tsx'
import { BACKSPACE, typeAheadKey } from './type-ahead.ts'

/** What stands over a terminal while its session is not running: the connect screen, or else the reconnect overlay. */
export function TerminalConnect(props: PaneSlotProps) {
  const { paneId, sessionId } = props.pane
  const isScreenUp = useConnectProgress(({ views }) => sessionId !== null && sessionId in views)
  useEffect(() => () => dropTypeAhead(paneId), [paneId])

  // The screen or a button has gone with the focus in it, or the box has come and wants it.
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
  // The terminal has text then, which stays in sight.
  const hasBeenUp = useConnectProgress(({ byId }) => wasSessionUp(byId[id]))

  // The session is usable under the screen: from here on every key is the terminal's, and ends the screen.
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
      can={(action) => canLeadOn(action, hostId)}
      onAction={(action, jumpHostId) =>
        action === 'retry' ? void reconnect(paneId) : leadOn(action, hostId, jumpHostId)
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

/** A failure that no stage is to blame for has ended a running session. */
const wasSessionUp = (progress: ConnectProgress | undefined): boolean =>
  progress !== undefined && (progress.reconnect || (progress.failure !== undefined && !progress.failure.stageId))
