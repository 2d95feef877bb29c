/*
 * Renders one notification as a list row with its severity, title, time, optional body and action
 * buttons. The title button and the link buttons share `run`, which marks the record read, starts
 * the action through `runNotificationAction` and then calls `onDone`. The close button bypasses
 * `run` and removes the record from the `notifications` state by id, so `onDone` is not called for
 * it.
 */
import { useTranslation } from 'react-i18next'
import {
  defaultNotificationAction,
  isNotificationAction,
  type NotificationAction,
  type NotificationRecord,
} from '#core-model/notifications/notifications'
import { formatDate, TIME } from '../../format/dates.ts'
import { Button } from '../../kit/controls/Button.tsx'
import { IconButton } from '../../kit/controls/IconButton.tsx'
import { Badge } from '../../kit/display/Badge.tsx'
import { SeverityIcon } from '../../kit/display/SeverityIcon.tsx'
import { CloseIcon } from '../../kit/icons.tsx'
import { notifications } from '../../state/notifications.ts'
import { runNotificationAction } from './actions.ts'

/** A click anywhere on it runs its first action. */
export function NotificationItem({ record, onDone }: { record: NotificationRecord; onDone: () => void }) {
  const { t } = useTranslation('notifications')
  // A record without `count` stands for one event. The repeat text needs more than one, so 1 shows
  // only the time and 12 adds the text for twelve.
  const { id, severity, title, body, time, read, count = 1, source } = record
  const main = defaultNotificationAction(record)
  // Actions this build does not know are dropped before they need a label or a handler. `dismiss`
  // gets no link because the close button covers it.
  const actions = record.actions.filter(isNotificationAction).filter((action) => action !== 'dismiss')

  function run(action: NotificationAction) {
    // Nothing here waits: `runNotificationAction` returns before a reconnect or retry has
    // finished, so `onDone` follows at once.
    notifications.markRead([id])
    runNotificationAction(action, source, id)
    onDone()
  }

  // The title button's `after:absolute after:inset-0` stretches its click area over the whole
  // `relative` row. The action links sit in a `relative` box and the close button is positioned
  // later in the row, which keeps both above that area and clickable.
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
        {body && <p className="text-sm wrap-anywhere text-muted">{body}</p>}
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
