import { z } from 'zod'
import { boundedText } from '#core-model/text/bounded-text'
import { NOTIFICATION_HISTORY_MAX, NOTIFY_TRIGGERS, NotificationRecord } from '#core-model/notifications/notifications'
import { UInt } from '../conventions.ts'

export const NotificationId = boundedText(64).min(1)
export const NotifyTriggerId = z.enum(NOTIFY_TRIGGERS)

/** The list of notifications, newest first. */
export const NotificationsSnapshot = z.object({
  items: z.array(NotificationRecord).max(NOTIFICATION_HISTORY_MAX),
  unread: UInt,
})
export type NotificationsSnapshot = z.infer<typeof NotificationsSnapshot>

/** "sent" means that the system did not report whether it was shown; "dnd" means that "do not disturb" is on. */
export const SystemNotifyResultView = z.object({
  outcome: z.enum(['shown', 'sent', 'denied', 'dnd', 'unsupported', 'failed']),
  detail: boundedText(400).optional(),
})
export type SystemNotifyResultView = z.infer<typeof SystemNotifyResultView>
