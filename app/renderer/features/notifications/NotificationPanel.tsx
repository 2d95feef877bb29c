/*
 * Renders the notifications popover: buttons for the whole list, a filter by group, and the
 * records under day headings. Items and the unread number come from the notifications store, while
 * the chosen group is local and starts at `all` on each mount. On every render the items are
 * filtered, `byDay` splits them into labelled runs, and each record becomes a row. Rows change the
 * store through `notifications` and start work through `runNotificationAction`, after which they
 * close the panel. A row also follows the state of its session's pane, to hide text that no longer
 * holds.
 */
import { useState } from 'react'
import { useTranslation } from 'react-i18next'
import {
  NOTIFICATION_GROUPS,
  type NotificationGroup,
  notificationGroupOf,
} from '#core-model/notifications/notification-kinds'
import {
  defaultNotificationAction,
  isNotificationAction,
  type NotificationAction,
  type NotificationRecord,
} from '#core-model/notifications/notifications'
import { formatDate, TIME } from '../../format/dates.ts'
import { openSettingsSection } from '../../frame/navigation.ts'
import { Button } from '../../kit/controls/Button.tsx'
import { IconButton } from '../../kit/controls/IconButton.tsx'
import { Select } from '../../kit/controls/Select.tsx'
import { Badge } from '../../kit/display/Badge.tsx'
import { EmptyState } from '../../kit/display/EmptyState.tsx'
import { SeverityIcon } from '../../kit/display/SeverityIcon.tsx'
import { BellIcon, SettingsIcon, CloseIcon } from '../../kit/icons.tsx'
import { captionClass, sectionTitleClass } from '../../kit/styles.ts'
import { useNow } from '../../state/clock.ts'
import { notifications, useNotificationsStore } from '../../state/notifications.ts'
import { useWorkspaceStatus } from '../../workspace/status.ts'
import { runNotificationAction } from './actions.ts'

/**
 * One minute in milliseconds, the interval given to the clock.
 */
const MINUTE_MS = 60_000

export function NotificationPanel({ onClose }: { onClose: () => void }) {
  const { t } = useTranslation('notifications')
  const items = useNotificationsStore((state) => state.items)
  // Read from the store, not counted from `shown`. Marking all read and clearing both work on the
  // whole list, so the filter must not decide whether their buttons are enabled.
  const unread = useNotificationsStore((state) => state.unread)
  // `byDay` decides from this value which dates are today and yesterday. A panel left open across
  // midnight depends on it moving on.
  const now = useNow(MINUTE_MS)
  const [group, setGroup] = useState<NotificationGroup | 'all'>('all')
  // Filters without reordering, which `byDay` relies on. If nothing is left while `items` is not
  // empty, the panel shows the text for an empty filter and keeps the select, so that the person
  // can switch back.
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

/** A click anywhere on it runs its first action. */
function NotificationItem({ record, onDone }: { record: NotificationRecord; onDone: () => void }) {
  const { t } = useTranslation('notifications')
  const { id, severity, title, body, time, read, count = 1, source } = record
  // May be missing, for instance when `dismiss` is the only known action. The title is then plain
  // text and the row itself is not clickable.
  const main = defaultNotificationAction(record)
  // Hides only the body. The title, the time and the actions of an outdated record stay.
  const isOutdated = useIsOutdated(record)
  // Unknown action names go first, since they have neither a label nor a handler. `dismiss` is
  // left to the close button, which removes the record without closing the panel.
  const actions = record.actions.filter(isNotificationAction).filter((action) => action !== 'dismiss')

  function run(action: NotificationAction) {
    // The record is marked read whichever action is chosen. The action may go on in the
    // background, as `runNotificationAction` returns nothing to wait for, and the panel closes
    // meanwhile.
    notifications.markRead([id])
    runNotificationAction(action, source, id)
    onDone()
  }

  // The title button covers the whole row through its `after` layer, which is placed against this
  // `relative` element. The links and the close button are positioned later and so stay above it;
  // without that, a click on them would run the main action.
  return (
    <li className="group/row relative flex gap-2.5 py-2 pr-9 pl-3 hover:bg-hover">
      <span title={t(`severity.${severity}`)} className="flex h-5 items-center">
        <SeverityIcon severity={severity} />
        <span className="sr-only">{t(`severity.${severity}`)}</span>
      </span>
      <div className="flex min-w-0 flex-1 flex-col gap-0.5">
        <div className="flex items-baseline gap-2">
          {main ? (
            <button
              type="button"
              className="min-w-0 flex-1 text-left font-medium wrap-anywhere after:absolute after:inset-0"
              onClick={() => run(main)}
            >
              {title}
            </button>
          ) : (
            <span className="min-w-0 flex-1 font-medium wrap-anywhere">{title}</span>
          )}
          {!read && <Badge>{t('panel.new')}</Badge>}
          <span className="shrink-0 text-xs text-muted">
            {formatDate(time, TIME)}
            {count > 1 && ` · ${t('panel.times', { count })}`}
          </span>
        </div>
        {body && !isOutdated && <p className="text-sm wrap-anywhere text-muted">{body}</p>}
        {actions.length > 0 && (
          <div className="relative flex w-fit flex-wrap gap-x-4">
            {actions.map((action) => (
              <Button key={action} variant="link" size="inline" onClick={() => run(action)}>
                {t(`actions.${action}`)}
              </Button>
            ))}
          </div>
        )}
      </div>
      <IconButton
        size="sm"
        label={t('panel.dismissNamed', { title })}
        className="absolute top-1.5 right-1.5 text-muted opacity-0 group-hover/row:opacity-100 focus-visible:opacity-100"
        onClick={() => notifications.remove(id)}
      >
        <CloseIcon />
      </IconButton>
    </li>
  )
}

/** "Velmarch is trying to reconnect" stays true only for a while. Without an attempt, the person is offered one. */
function useIsOutdated({ kind, actions, source: { sessionId } }: NotificationRecord): boolean {
  // Selects just the state string, so the row does not render again for other changes of the
  // workspace status. A record without a session, or with one that has no pane here, normally
  // finds no state.
  const state = useWorkspaceStatus(({ panes, sessionToPane }) => panes[sessionToPane[sessionId ?? ''] ?? '']?.state)
  // All three conditions must hold. A `session.disconnected` record without a `reconnect` action
  // keeps its body while the pane is `reconnecting` and loses it at `ready`, or when no state is
  // found. Records of other kinds are never outdated.
  return kind === 'session.disconnected' && !actions.includes('reconnect') && state !== 'reconnecting'
}

const DAY: Intl.DateTimeFormatOptions = { weekday: 'long', month: 'short', day: 'numeric' }

interface Day {
  label: string
  records: NotificationRecord[]
}

/** In list order, newest first. */
function byDay(
  records: readonly NotificationRecord[],
  now: number,
  words: { today: string; yesterday: string },
): Day[] {
  const today = new Date(now)
  const yesterday = new Date(now)
  // `setDate` carries over month ends: on 1 March it gets 0, which is the last day of February.
  // Going back by calendar day also avoids errors on days that do not have 24 hours.
  yesterday.setDate(today.getDate() - 1)
  const days: Day[] = []
  for (const record of records) {
    const date = new Date(record.time).toDateString()
    // Dates are compared as local calendar days, not as 24-hour spans. At 00:10, a record from
    // 23:50 is already under yesterday.
    const label =
      date === today.toDateString()
        ? words.today
        : date === yesterday.toDateString()
          ? words.yesterday
          : formatDate(record.time, DAY)
    const day = days.at(-1)
    // Only the last group is compared, so the input must be in time order. Labels today, today,
    // yesterday give two groups; today, yesterday, today would give three, two of them with the
    // same React key in the panel.
    if (day?.label === label) day.records.push(record)
    else days.push({ label, records: [record] })
  }
  return days
}
