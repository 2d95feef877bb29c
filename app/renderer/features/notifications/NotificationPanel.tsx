import { useState } from 'react'
import { useTranslation } from 'react-i18next'
import {
  NOTIFICATION_GROUPS,
  type NotificationGroup,
  notificationGroupOf,
} from '#core-model/notifications/notification-kinds'
import { openSettingsSection } from '../../frame/navigation.ts'
import { Button } from '../../kit/controls/Button.tsx'
import { IconButton } from '../../kit/controls/IconButton.tsx'
import { Select } from '../../kit/controls/Select.tsx'
import { EmptyState } from '../../kit/display/EmptyState.tsx'
import { BellIcon, SettingsIcon } from '../../kit/icons.tsx'
import { captionClass, sectionTitleClass } from '../../kit/styles.ts'
import { useNow } from '../../state/clock.ts'
import { notifications, useNotificationsStore } from '../../state/notifications.ts'
import { byDay } from './days.ts'
import { NotificationItem } from './NotificationItem.tsx'

const MINUTE_MS = 60_000

export function NotificationPanel({ onClose }: { onClose: () => void }) {
  const { t } = useTranslation('notifications')
  const items = useNotificationsStore((state) => state.items)
  const unread = useNotificationsStore((state) => state.unread)
  const now = useNow(MINUTE_MS)
  const [group, setGroup] = useState<NotificationGroup | 'all'>('all')
  const shown = items.filter(({ kind }) => group === 'all' || notificationGroupOf(kind) === group)

  return (
    <div className="flex max-h-[min(40rem,var(--radix-popover-content-available-height))] w-96 max-w-(--radix-popover-content-available-width) flex-col">
      <header className="flex items-center gap-1 py-2 pr-2 pl-3">
        <h2 className={`mr-auto ${sectionTitleClass}`}>{t('title')}</h2>
        <Button size="sm" variant="text" disabled={unread === 0} onClick={() => notifications.markRead()}>
          {t('panel.markAllRead')}
        </Button>
        <Button size="sm" variant="text" disabled={items.length === 0} onClick={() => notifications.clear()}>
          {t('panel.clear')}
        </Button>
        <IconButton
          size="sm"
          label={t('panel.settings')}
          onClick={() => {
            openSettingsSection('notifications')
            onClose()
          }}
        >
          <SettingsIcon />
        </IconButton>
      </header>
      {items.length > 0 && (
        <div className="border-b px-3 pb-2">
          <Select
            aria-label={t('panel.filter')}
            value={group}
            options={(['all', ...NOTIFICATION_GROUPS] as const).map((value) => ({
              value,
              label: t(`groups.${value}`),
            }))}
            onValueChange={setGroup}
          />
        </div>
      )}
      <div className="min-h-0 overflow-y-auto">
        {items.length === 0 && (
          <EmptyState icon={<BellIcon />} title={t('panel.empty')} description={t('panel.emptyBody')} />
        )}
        {items.length > 0 && shown.length === 0 && (
          <p className="px-3 py-6 text-center text-muted">{t('panel.emptyFiltered')}</p>
        )}
        {byDay(shown, now, { today: t('panel.today'), yesterday: t('panel.yesterday') }).map(({ label, records }) => (
          <section key={label} aria-label={label} className="py-1">
            <h3 className={`px-3 pt-2 pb-1 ${captionClass}`}>{label}</h3>
            <ul>
              {records.map((record) => (
                <NotificationItem key={record.id} record={record} onDone={onClose} />
              ))}
            </ul>
          </section>
        ))}
      </div>
    </div>
  )
}
