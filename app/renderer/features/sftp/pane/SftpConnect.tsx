/*
 * Connects a pane to the shared connect screen. The hook tells whether progress exists for the
 * pane's target, and the component takes such an id and routes the screen's actions back to the
 * pane or to the general failure actions.
 */
import { tabColorName } from '#core-model/appearance/appearance'
import { useResolvedHost } from '../../../state/queries.ts'
import { useConnectProgress } from '../../../workspace/connect-progress.ts'
import { cancelConnect, isRemote, sftpProgressIdOf } from '../../../workspace/files/targets.ts'
import { ConnectScreen } from '../../connect/ConnectScreen.tsx'
import { canRunFailureAction, runFailureAction } from '../../connect/failure-actions.ts'
import { type PaneModel, usePane } from './pane-model.ts'

/** The progress id of the pane's connect screen while that is shown. */
export function useSftpConnectUp(pane: PaneModel): string | undefined {
  const id = usePane(pane, ({ target }) => sftpProgressIdOf(target))
  // An id alone is not enough: it must also have an entry in views, otherwise the result is
  // undefined.
  return useConnectProgress(({ views }) => (id && id in views ? id : undefined))
}

export function SftpConnect({ pane, id, isActive }: { pane: PaneModel; id: string; isActive: boolean }) {
  // Turns the false of a target that is not remote into null.
  const hostId = usePane(pane, ({ target }) => (isRemote(target) && target.hostId) || null)
  const { data: host } = useResolvedHost(hostId)
  // Retry has to go through the pane itself. Cancel reads the target at the time of the click.
  return (
    <ConnectScreen
      id={id}
      hostId={hostId}
      variant="page"
      color={tabColorName(host?.tabColor.value)}
      active={isActive}
      can={(action) => canRunFailureAction(action, hostId)}
      onAction={(action, jumpHostId) =>
        action === 'retry' ? pane.reconnect() : runFailureAction(action, hostId, jumpHostId)
      }
      onCancel={() => cancelConnect(pane.state.target)}
    />
  )
}
