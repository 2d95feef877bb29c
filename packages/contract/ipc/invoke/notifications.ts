import { z } from 'zod'
import { type InvokeTable, Nothing, SessionId } from '../conventions.ts'
import {
  NotificationId,
  NotificationsSnapshot,
  NotifyTriggerId,
  SystemNotifyResultView,
} from '../views/notifications.ts'

const OneSession = z.object({ sessionId: SessionId })

export const notificationInvokes = {
  'notifications.list': { in: Nothing, out: NotificationsSnapshot },
  /** Without ids, marks all notifications. */
  'notifications.markRead': { in: z.object({ ids: z.array(NotificationId).optional() }), out: Nothing },
  'notifications.remove': { in: z.object({ id: NotificationId }), out: Nothing },
  'notifications.clear': { in: Nothing, out: Nothing },
  'notifications.test': { in: Nothing, out: SystemNotifyResultView },
  /**
   * What the window currently shows, so that the person is not notified about it: sessions, and the connection attempts of
   * file panes.
   */
  'notifications.attention': {
    in: z.object({ sessionIds: z.array(SessionId), transfers: z.boolean() }),
    out: Nothing,
  },
  'notifications.triggers': { in: OneSession, out: z.array(NotifyTriggerId) },
  /** Unknown triggers are ignored. */
  'notifications.setTriggers': {
    in: OneSession.extend({ triggers: z.array(z.string()) }),
    out: z.array(NotifyTriggerId),
  },
} satisfies InvokeTable
