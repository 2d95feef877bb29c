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
  /** Without ids, all of them. */
  'notifications.markRead': { in: z.object({ ids: z.array(NotificationId).optional() }), out: Nothing },
  'notifications.remove': { in: z.object({ id: NotificationId }), out: Nothing },
  'notifications.clear': { in: Nothing, out: Nothing },
  'notifications.test': { in: Nothing, out: SystemNotifyResultView },
  /** What the window shows, so that nobody is told of what they see. */
  'notifications.attention': {
    in: z.object({ sessionIds: z.array(SessionId), transfers: z.boolean() }),
    out: Nothing,
  },
  'notifications.triggers': { in: OneSession, out: z.array(NotifyTriggerId) },
  /** Triggers that this build does not know are left out. */
  'notifications.setTriggers': {
    in: OneSession.extend({ triggers: z.array(z.string()) }),
    out: z.array(NotifyTriggerId),
  },
} satisfies InvokeTable
