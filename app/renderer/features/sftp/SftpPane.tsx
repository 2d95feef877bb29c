/*
 * Draws an SFTP tab in one of three forms: the host picker, two file panes side by side, or a
 * notice with a reconnect button when the tab has no browser. The browser is looked up by pane id
 * in a store outside the component, and its left and right panes keep their own state, which this
 * code reads and steers. Choosing a target either changes the right pane, retargets the whole tab
 * or moves to a tab already open for that host. The transfers panel stays below in each form.
 */
import { useEffect } from 'react'
import { useTranslation } from 'react-i18next'
import { registerActionOverride } from '../../commands/actions.ts'
import type { PaneProps } from '../../frame/registry.ts'
import { Button } from '../../kit/controls/Button.tsx'
import { EmptyState } from '../../kit/display/EmptyState.tsx'
import { SftpIcon } from '../../kit/icons.tsx'
import { toast } from '../../kit/layers/toast.ts'
import type { PaneTarget } from '../../workspace/files/targets.ts'
import type { TransferItem } from '../../workspace/files/transfers.ts'
import { sftpLabel, sftpTitle } from '../../workspace/open-sftp.ts'
import { useTabsStore } from '../../workspace/tabs-store.ts'
import { tabs } from '../../workspace/tabs.ts'
import { type Browser, connectAgain, filePanes, showsTarget, useBrowsers, useSessionLive } from './browsers.ts'
import { FilePane, type LostNotice } from './pane/FilePane.tsx'
import { focusList, hasFocus } from './pane/focus.ts'
import { renameSelected } from './pane/pane-actions.ts'
import { usePane } from './pane/pane-model.ts'
import { SftpPicker } from './SftpPicker.tsx'
import { TransfersPanel } from './transfers/TransfersPanel.tsx'

/**
 * `picker` wins even if a browser exists for the pane. The key gives each pane id its own
 * component instance, so hooks do not carry over from one tab to another.
 */
export function SftpPane({ pane: { paneId, hostId, title, picker }, active }: PaneProps<'sftp'>) {
  const { t } = useTranslation('sftp')
  const browser = useBrowsers((browsers) => browsers[paneId])
  if (browser && !picker) return <SftpBrowser key={paneId} browser={browser} isActive={active} />
  return (
    <div className="flex size-full flex-col">
      <div className="min-h-0 flex-1">
        {picker ? (
          <SftpPicker paneId={paneId} />
        ) : (
          <EmptyState
            icon={<SftpIcon />}
            title={t('connections.restoredTitle', { host: sftpLabel(title) })}
            description={t('connections.restoredBody')}
            action={
              <Button variant="primary" onClick={() => tabs.retargetSftp(paneId, hostId)}>
                {t('actions.reconnect')}
              </Button>
            }
          />
        )}
      </div>
      <TransfersPanel />
    </div>
  )
}

/** Two file panes side by side, with the transfers below. */
function SftpBrowser({ browser: { left, right, record }, isActive }: { browser: Browser; isActive: boolean }) {
  const { t } = useTranslation('sftp')
  const { paneId, hostId, sessionId, origin } = record
  const isSessionLive = useSessionLive(sessionId)
  // Both targets decide whether a transfer's folder can be shown.
  usePane(left, ({ fsTarget }) => fsTarget)
  // The returned value is not used; the call makes this component render again when the target
  // changes, so that `canReveal` is asked anew.
  usePane(right, ({ fsTarget }) => fsTarget)

  // Registered once per mount, yet never stale, because the panes are looked up when the action
  // runs. It answers false if no file list has the focus, and stops at the first pane that could
  // rename.
  useEffect(() => registerActionOverride('tab.rename', () => filePanes().filter(hasFocus).some(renameSelected)), [])

  // The folders may have changed while the tab was hidden.
  useEffect(() => {
    // Also runs when either pane object is replaced. A pane that is not ready is left alone.
    for (const pane of [left, right]) if (pane.state.status === 'ready') void pane.refresh()
  }, [left, right])

  // Anything but a host goes straight into the right pane. A host gets a tab of its own: one
  // already open for it is focused, otherwise this tab is retargeted.
  function chooseRight(target: PaneTarget): void {
    if (target.kind !== 'host') return right.show(target)
    const panes = Object.values(useTabsStore.getState().panes)
    const open = panes.find((pane) => pane.kind === 'sftp' && pane.hostId === target.hostId)
    if (!open) return tabs.retargetSftp(paneId, target.hostId, sftpTitle(target.label))
    tabs.focusPane(open.paneId)
    toast({ title: t('connections.resumed', { host: target.label }) })
  }

  const paneShowing = ({ dst }: TransferItem) => [left, right].find((pane) => showsTarget(pane, dst.target))

  // The pane is looked up again at the click, since its target may have changed since the button
  // was drawn. The focus does not wait for the folder to load.
  function reveal(item: TransferItem): void {
    const pane = paneShowing(item)
    if (!pane) return
    void pane.goTo(item.dst.dir)
    focusList(pane)
  }

  // Without an `origin` there is nothing to connect to again, so the notice has no button.
  const lost: LostNotice = {
    message: t('connections.sessionClosed'),
    action: origin && { label: t('connections.connectAgain'), run: () => connectAgain(paneId, origin) },
  }

  // The right pane's target can be chosen only while the tab belongs to no host, session or
  // origin. The lost notice is for tabs that hang on a session alone: with a `hostId` it never
  // shows.
  return (
    <div className="@container flex size-full flex-col bg-surface">
      {/* Beside the side panel in a small window, names need the whole width. */}
      <div className="grid min-h-0 flex-1 grid-cols-2 divide-x @max-[26rem]:grid-cols-1 @max-[26rem]:grid-rows-2 @max-[26rem]:divide-x-0 @max-[26rem]:divide-y">
        <FilePane pane={left} isActive={isActive} onPickTarget={(target) => left.show(target)} />
        <FilePane
          pane={right}
          isActive={isActive}
          onPickTarget={hostId || sessionId || origin ? undefined : chooseRight}
          lost={sessionId && !hostId && !isSessionLive ? lost : undefined}
        />
      </div>
      <TransfersPanel onReveal={reveal} canReveal={(item) => paneShowing(item) !== undefined} />
    </div>
  )
}
