import { useEffect, useState } from 'react'
import { useTranslation } from 'react-i18next'
import type { InvokePayload } from '#contract/ipc/invoke'
import type { NotificationRecord } from '#core-model/notifications/notifications'
import { on, invoke } from '../../bridge.ts'
import { lazyNamed } from '../../frame/lazy.ts'
import { IconButton } from '../../kit/controls/IconButton.tsx'
import { BellIcon } from '../../kit/icons.tsx'
import { Popover } from '../../kit/layers/Popover.tsx'
import { followNotifications, useNotificationsStore } from '../../state/notifications.ts'
import { promptProgressId, usePromptsStore } from '../../state/prompts.ts'
import { currentSettings } from '../../state/settings.ts'
import { stopAll, ignoreFailure } from '../../state/subscriptions.ts'
import { useUiStore } from '../../state/ui.ts'
import { useConnectProgress } from '../../workspace/connect-progress.ts'
import { TRANSFERS_PANEL_ID, useTransfersPanel } from '../../workspace/files/transfers.ts'
import { useWorkspaceStatus } from '../../workspace/status.ts'
import { tabOps } from '../../workspace/tab-ops.ts'
import { useTabsStore } from '../../workspace/tabs-store.ts'
import { acceptUnlessBusy } from '../../kit/layers/offers.ts'
import { i18n } from '../../i18n/i18n.ts'
import { runNotificationAction } from './actions.ts'

const MAX_SHOWN = 9

const NotificationPanel = lazyNamed(() => import('./NotificationPanel.tsx'), 'NotificationPanel')

/** The title bar shows it only while the window can be used. */
export function NotificationBell() {
  const { t } = useTranslation('notifications')
  const unread = useNotificationsStore((state) => state.unread)
  const [isOpen, setOpen] = useState(false)

  useEffect(() => {
    return stopAll(
      followNotifications(),
      reportAttention(),
      // The person has clicked the notification in the system's list.
      on('notifications.activate', ({ id, action, source }) => {
        if (!action) return
        const accept = () => runNotificationAction(action, source, id)
        if (action === 'dismiss') return accept()
        const record = useNotificationsStore.getState().items.find((item) => item.id === id)
        const title = record?.title ?? i18n.t('notifications:title')
        acceptUnlessBusy({ title, label: i18n.t(`notifications:actions.${action}`), accept }, { isClicked: true })
      }),
    )
  }, [])

  return (
    <>
      <Popover
        open={isOpen}
        onOpenChange={setOpen}
        align="end"
        className="p-0"
        contentProps={{ 'aria-label': t('title') }}
        trigger={
          <IconButton
            size="sm"
            label={unread > 0 ? t('bell.unread', { count: unread }) : t('bell.label')}
            className="relative text-muted"
          >
            <BellIcon />
            {unread > 0 && (
              <span
                aria-hidden
                className="absolute -top-0.5 -right-1 min-w-3.5 rounded-full bg-primary px-1 text-center text-[0.625rem]/3.5 font-semibold text-on-primary"
              >
                {unread > MAX_SHOWN ? t('bell.more', { count: MAX_SHOWN }) : unread}
              </span>
            )}
          </IconButton>
        }
      >
        <NotificationPanel onClose={() => setOpen(false)} />
      </Popover>
      <Announcer />
    </>
  )
}

/** Long enough for a screen reader to fetch the text. Whoever reads the page later would take it for news. */
const ANNOUNCED_MS = 5000

/** Tells screen readers about new notifications. */
function Announcer() {
  const [newest, setNewest] = useState<NotificationRecord>()
  useEffect(() => followNew(setNewest), [])
  useEffect(() => {
    if (!newest) return undefined
    const timer = setTimeout(() => setNewest(undefined), ANNOUNCED_MS)
    return () => clearTimeout(timer)
  }, [newest])
  const isUrgent = newest?.severity === 'warning' || newest?.severity === 'error'
  // The key makes a repeated text count as new.
  const text = newest && <span key={newest.id}>{[newest.title, newest.body].filter(Boolean).join('. ')}</span>
  return (
    <div className="sr-only">
      <div role="status">{!isUrgent && text}</div>
      <div role="alert">{isUrgent && text}</div>
    </div>
  )
}

/** Of several that arrive together, only the newest. Not for those that exist when a window opens or unlocks. */
function followNew(tell: (record: NotificationRecord) => void): () => void {
  const read = ({ loaded, items }: ReturnType<typeof useNotificationsStore.getState>) =>
    loaded ? new Set(items.map(({ id }) => id)) : undefined
  let seen = read(useNotificationsStore.getState())
  return useNotificationsStore.subscribe((state) => {
    const before = seen
    seen = read(state)
    const fresh = before && state.items.find((record) => !record.read && !before.has(record.id))
    if (fresh) tell(fresh)
  })
}

/** One frame: a single action of the person changes several stores and then the page. */
const SETTLED_MS = 16

/** Reports to the main process what this window shows, so that nobody is notified about what they already see. */
function reportAttention(): () => void {
  let last = ''
  let timer: ReturnType<typeof setTimeout> | undefined

  function report(): void {
    timer = undefined
    const shown = visibleNow()
    const text = JSON.stringify(shown)
    if (text === last) return
    last = text
    ignoreFailure(invoke('notifications.attention', shown))
  }
  const schedule = () => void (timer ??= setTimeout(report, SETTLED_MS))
  schedule()
  return stopAll(
    () => clearTimeout(timer),
    ...[useTabsStore, useUiStore, useWorkspaceStatus, useConnectProgress, usePromptsStore, useTransfersPanel].map(
      (store) => store.subscribe(schedule),
    ),
  )
}

function visibleNow(): InvokePayload<'notifications.attention'> {
  const panes = Object.entries({
    ...useWorkspaceStatus.getState().sessionToPane,
    ...useConnectProgress.getState().owners,
  })
  const visible = panes.flatMap(([id, paneId]) => (tabOps.isPaneVisible(paneId) ? [id] : []))
  // Without connect screens, a question is a dialog over everything else.
  const asking = currentSettings()['terminal.connectScreen'] === 'never' ? usePromptsStore.getState().queue : []
  return {
    sessionIds: [...new Set([...visible, ...asking.flatMap((prompt) => promptProgressId(prompt) ?? [])])].sort(),
    // The panel may be open on a hidden screen.
    transfers: useTransfersPanel.getState().open && document.getElementById(TRANSFERS_PANEL_ID) !== null,
  }
}
