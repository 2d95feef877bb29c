/*
 * Registers the bell in the title bar and the notification entry in the session and tab menus, as
 * a side effect of being imported.
 */
import { registerTitleBarTool } from '../../frame/registry.ts'
import { useNotificationsStore } from '../../state/notifications.ts'
import { notifyMenuEntry } from '../../workspace/notify-menu.ts'
import { registerSessionMenuEntries } from '../../workspace/session-menu-entries.ts'
import { NotificationBell } from './NotificationBell.tsx'

registerTitleBarTool('notifications', 10, NotificationBell)
registerSessionMenuEntries({
  order: 40,
  menus: ['session', 'tab'],
  entriesFor: ({ sessionId }) => [notifyMenuEntry(sessionId)],
  // The notifications store stands in as the signal that the entries may have changed.
  subscribe: (listener) => useNotificationsStore.subscribe(listener),
})
