/*
 * Lays out one side of the file browser: toolbar, error notice, running removals and the file
 * list, with the connect screen laid over the list while a connection is being made. All parts
 * read the same PaneModel. Whether the connect screen is up comes from the shared connect
 * progress, looked up by the target's id, and it decides three things together: the list becomes
 * inert, the error notice is hidden and the pane does not take the focus. Keys and failure actions
 * from the connect screen lead back to the pane.
 */
import { type KeyboardEvent, type ReactNode, useEffect } from 'react'
import { useTranslation } from 'react-i18next'
import { tabColorName } from '#core-model/appearance/appearance'
import { shownName } from '#core-model/text/shown-name'
import { navigateTo } from '../../../frame/navigation.ts'
import { Button } from '../../../kit/controls/Button.tsx'
import { EmptyState } from '../../../kit/display/EmptyState.tsx'
import { Notice } from '../../../kit/display/Notice.tsx'
import { HostsIcon } from '../../../kit/icons.tsx'
import { isEditable, overlayOpen } from '../../../kit/layers/key-target.ts'
import { useHosts } from '../../../state/entities.ts'
import { reportError } from '../../../kit/layers/toast.ts'
import { useResolvedHost } from '../../../state/queries.ts'
import { skipConnectScreen, useConnectProgress } from '../../../workspace/connect-progress.ts'
import { type PaneTarget, cancelConnect, isRemote, sftpProgressIdOf } from '../../../workspace/files/targets.ts'
import { ConnectScreen } from '../../connect/ConnectScreen.tsx'
import { runFailureAction, supplyHost, useFailureActions } from '../../connect/failure-actions.ts'
import { type FailureAction, isLoginSupply } from '../../connect/texts.ts'
import { otherPane, useOtherKind } from '../browsers.ts'
import { ColumnHeaders, FileList, handleListKey } from './FileList.tsx'
import { focusList, hasFocus, paneElementId } from './focus.ts'
import { toggleAdmin } from './pane-actions.ts'
import { type PaneModel, usePane } from './pane-model.ts'
import { shownPath } from './pane-state.ts'
import { PaneToolbar } from './PaneToolbar.tsx'
import { Removing } from './Removing.tsx'

interface FilePaneProps {
  pane: PaneModel
  /** Whether the file browser has the focus in the workspace. Only then does the pane move the keyboard focus. */
  isActive: boolean
  /** Without this, the target cannot be changed. */
  onPickTarget?: (target: PaneTarget) => void
  /**
   * Ignored while the pane is connected or reconnecting by itself.
   */
  lost?: LostNotice
}

export function FilePane({ pane, isActive, onPickTarget, lost }: FilePaneProps) {
  const { t } = useTranslation('sftp')
  const kind = usePane(pane, ({ target }) => target.kind)
  const label = usePane(pane, ({ target }) => (isRemote(target) ? target.label : undefined))
  // A target may be chosen without being open yet. Only `fsTarget` tells that there are files to
  // work with.
  const isOpen = usePane(pane, ({ fsTarget }) => fsTarget !== null)
  const connectId = useSftpConnectUp(pane)
  // Beside a host, the pane for this computer does not get the first focus.
  const isSecond = useOtherKind(pane) === 'remote' && kind === 'local'
  // With a host and this computer side by side, `isSecond` is true for the local pane only, so the
  // two do not compete for the focus.
  const takesFocus = isActive && isOpen && !connectId && !isSecond
  // Runs when the pane becomes ready, which can be long after the person asked for it. So it
  // leaves the focus alone if a layer is open, a text is being edited or the other pane already
  // has it.
  useEffect(() => {
    const other = otherPane(pane)
    if (takesFocus && !overlayOpen() && !isEditable(document.activeElement) && !(other && hasFocus(other)))
      focusList(pane)
  }, [pane, takesFocus])

  return (
    <div
      id={paneElementId(pane)}
      role="group"
      aria-label={kind === 'local' ? t('target.local') : label}
      className="@container flex min-h-0 min-w-0 flex-col"
    >
      <PaneToolbar pane={pane} onPickTarget={onPickTarget} />
      <div className="px-2 pb-2 empty:hidden">
        <PaneError pane={pane} lost={lost} />
      </div>
      <Removing pane={pane} />
      {kind === 'none' ? (
        <NoHost />
      ) : (
        <div className="flex min-h-0 flex-1 flex-col border-t">
          <UnderConnect pane={pane} isActive={isActive} onKey={(event) => handleListKey(pane, event)}>
            <ColumnHeaders pane={pane} />
            <FileList pane={pane} />
          </UnderConnect>
        </div>
      )}
    </div>
  )
}

/** Replaces the error of a pane that cannot just reconnect. */
export interface LostNotice {
  message: string
  /**
   * Without it, the notice offers no way to reconnect.
   */
  action?: { label: string; run: () => void }
}

export function PaneError({ pane, lost }: { pane: PaneModel; lost?: LostNotice }) {
  const { t } = useTranslation(['sftp', 'sessions'])
  const error = usePane(pane, (state) => state.error)
  // A folder is on show and its channel still works. The error then concerns a single operation,
  // and a button for reconnecting would be out of place.
  const isConnected = usePane(pane, (state) => shownPath(state) !== '' && !state.isChannelLost)
  // The folder of the last visit may be gone. Another connection would not bring it back.
  const isOnlyFolderMissing = usePane(pane, (state) => state.fsTarget !== null && !state.isChannelLost)
  // The pane is already reconnecting by itself, so the notice turns into a warning.
  const isReturning = usePane(pane, (state) => state.isChannelLost && state.isReturning)
  // Compared with null below and not tested for truth, so an empty string still brings up the
  // button.
  const denied = usePane(pane, (state) => state.denied)
  // Not every account may use sudo, and whoever may not would be refused again.
  const isRefusedAsRoot = usePane(pane, ({ target, fsTarget }) => isRemote(target) && target.asRoot && !fsTarget)
  const connectId = useSftpConnectUp(pane)
  // The connect screen reports on the connection while it is up. This return has to stay below the
  // hooks, which React needs in the same order on every render.
  if (error === null || connectId) return null

  function goHome(): void {
    // Reads the home folder at the time of the click. The focus moves to the list because the
    // notice with its button may disappear.
    void pane.goTo(pane.state.home)
    focusList(pane)
  }
  // With the target open and its channel intact, going home is enough. Otherwise a new connection
  // is needed.
  const wayOn = isOnlyFolderMissing
    ? { label: t('roots.goHome'), run: goHome }
    : { label: t('actions.reconnect'), run: () => pane.reconnect() }
  const failure = { message: isReturning ? t('sessions:state.reconnecting') : error, action: wayOn }
  // A connected pane shows its plain error without a way on. Next comes `lost`, unless the pane is
  // reconnecting, and last its own failure. So if the channel is lost for good and `lost` is
  // given, its message and action replace both the error and the reconnect button.
  const { message, action }: LostNotice = isConnected ? { message: error } : (!isReturning && lost) || failure
  return (
    <Notice
      tone={isReturning ? 'warning' : 'danger'}
      action={
        (action || denied !== null) && (
          <div className="flex flex-col gap-1.5">
            {denied !== null && (
              <Button size="sm" onClick={() => toggleAdmin(pane, denied)}>
                {t('admin.open')}
              </Button>
            )}
            {action && (
              <Button size="sm" onClick={action.run}>
                {action.label}
              </Button>
            )}
            {isRefusedAsRoot && (
              <Button size="sm" onClick={() => toggleAdmin(pane, '')}>
                {t('admin.leave')}
              </Button>
            )}
          </div>
        )
      }
    >
      {shownName(message)}
    </Notice>
  )
}

function NoHost() {
  const { t } = useTranslation('sftp')
  // While the hosts are loading, the length is undefined and not 0, so the text for choosing a
  // host shows. A person who has hosts never sees "no hosts" flash up.
  if (useHosts().data?.length !== 0)
    return <EmptyState icon={<HostsIcon />} title={t('empty.chooseTitle')} description={t('empty.chooseBody')} />
  return (
    <EmptyState
      icon={<HostsIcon />}
      title={t('empty.noHostsTitle')}
      description={t('empty.noHostsBody')}
      action={
        <Button variant="primary" onClick={() => navigateTo('hosts')}>
          {t('empty.addHost')}
        </Button>
      }
    />
  )
}

interface UnderConnectProps extends Pick<FilePaneProps, 'pane' | 'isActive'> {
  /** Gets the key that closes the connect screen, or the next one would start from elsewhere. */
  onKey?: (event: KeyboardEvent) => unknown
  children: ReactNode
}

/** Covers the children with the pane's connect screen while that is shown. */
export function UnderConnect({ pane, isActive, onKey, children }: UnderConnectProps) {
  const connectId = useSftpConnectUp(pane)
  // The children stay mounted under the screen and keep their state, but `inert` takes them out of
  // reach of pointer and keyboard.
  return (
    <div className="relative min-h-0 flex-1">
      <div inert={connectId !== undefined} className="flex h-full flex-col">
        {children}
      </div>
      {connectId && <SftpConnect pane={pane} id={connectId} isActive={isActive} onKey={onKey} />}
    </div>
  )
}

/** The progress id of the pane's connect screen while that is shown. */
export function useSftpConnectUp(pane: PaneModel): string | undefined {
  const id = usePane(pane, ({ target }) => sftpProgressIdOf(target))
  // The id alone is not enough, because a target keeps it after connecting. The screen is up only
  // while `views` has an entry for it.
  return useConnectProgress(({ views }) => (id && id in views ? id : undefined))
}

function SftpConnect({ pane, id, isActive, onKey }: Omit<UnderConnectProps, 'children'> & { id: string }) {
  // Null for a target that is not remote or has no saved host. Supplying a login is then not
  // possible.
  const hostId = usePane(pane, ({ target }) => (isRemote(target) && target.hostId) || null)
  const { data: host } = useResolvedHost(hostId)

  // Closes the screen if it can be closed, and only then hands the same key to the list. The
  // result tells the connect screen whether the key was used.
  function onType(event: KeyboardEvent): boolean {
    const isClosed = skipConnectScreen(id)
    if (isClosed) onKey?.(event)
    return isClosed
  }

  function onAction(action: FailureAction, jumpHostId?: string): void {
    // Three ways on: a retry reconnects the pane, a missing login is asked for and then saved to
    // the host, and everything else goes to the shared failure actions. After a login is supplied,
    // the pane opens its target again at the last path. If the person supplies none, the screen
    // stays as it is.
    if (action === 'retry') pane.reconnect()
    else if (!isLoginSupply(action)) runFailureAction(action, hostId, jumpHostId)
    // A connect that is under way asks for a password.
    else if (hostId)
      supplyHost(action, hostId).then(
        (isSupplied) => isSupplied && pane.replace(pane.state.target, pane.lastPath),
        reportError,
      )
  }

  // Cancelling reads the target at the time of the click, so it concerns the one the pane has
  // then.
  return (
    <ConnectScreen
      id={id}
      hostId={hostId}
      variant="page"
      color={tabColorName(host?.tabColor.value)}
      active={isActive}
      can={useFailureActions(hostId)}
      onAction={onAction}
      onCancel={() => cancelConnect(pane.state.target)}
      onType={onType}
    />
  )
}
