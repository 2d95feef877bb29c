import { create } from 'zustand'
import type { NotificationRecord, NotifyTrigger } from '#core-model/notifications/notifications'
import { invoke, on } from '../bridge.ts'
import { withAnswer } from './session-answers.ts'
import { ignoreFailure, mirror, stopAll } from './subscriptions.ts'

interface Snapshot {
  items: NotificationRecord[]
  unread: number
}

interface NotificationsStore extends Snapshot {
  loaded: boolean
  /** The notification triggers by session; empty until the main process has answered. */
  triggers: Record<string, NotifyTrigger[]>
}

const EMPTY: NotificationsStore = { items: [], unread: 0, loaded: false, triggers: {} }

export const useNotificationsStore = create<NotificationsStore>(() => EMPTY)

/** Requests to the main process. Their results arrive as events. */
export const notifications = {
  /** Without ids, marks all of them. */
  markRead: (ids?: string[]): void => ignoreFailure(invoke('notifications.markRead', ids ? { ids } : {})),
  remove: (id: string): void => ignoreFailure(invoke('notifications.remove', { id })),
  clear: (): void => ignoreFailure(invoke('notifications.clear')),

  loadTriggers(sessionId: string): void {
    if (useNotificationsStore.getState().triggers[sessionId]) return
    // Set at once, so that menus that render together send only one request.
    keepTriggers(sessionId, [])
    ignoreFailure(invoke('notifications.triggers', { sessionId }).then((list) => keepTriggers(sessionId, list)))
  },

  async setTriggers(sessionId: string, triggers: NotifyTrigger[]): Promise<void> {
    keepTriggers(sessionId, await invoke('notifications.setTriggers', { sessionId, triggers }))
  },
}

/** Follows the list while the window can be used. Returns the function that stops it and clears the list. */
export function followNotifications(): () => void {
  return stopAll(
    mirror<Snapshot>(
      () => invoke('notifications.list'),
      (listener) => on('notifications.changed', listener),
      ({ items, unread }) => useNotificationsStore.setState({ items, unread, loaded: true }),
    ),
    on('notifications.triggersChanged', ({ sessionId, triggers }) => keepTriggers(sessionId, triggers)),
    () => useNotificationsStore.setState(EMPTY),
  )
}

function keepTriggers(sessionId: string, list: NotifyTrigger[]): void {
  useNotificationsStore.setState(({ triggers }) => ({ triggers: withAnswer(triggers, sessionId, list) }))
}
