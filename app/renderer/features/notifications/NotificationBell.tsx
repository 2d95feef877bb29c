import { useEffect, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { on } from '../../bridge.ts'
import { lazyNamed } from '../../frame/lazy.ts'
import { IconButton } from '../../kit/controls/IconButton.tsx'
import { BellIcon } from '../../kit/icons.tsx'
import { Popover } from '../../kit/layers/Popover.tsx'
import { followNotifications, useNotificationsStore } from '../../state/notifications.ts'
import { stopAll } from '../../state/subscriptions.ts'
import { runNotificationAction } from './actions.ts'
import { Announcer } from './Announcer.tsx'
import { reportAttention } from './attention.ts'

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
        if (action) runNotificationAction(action, source, id)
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
