import { create } from 'zustand'
import type { NotificationRecord, NotifyTrigger } from '#core-model/notifications/notifications'
import { invoke, on } from '../bridge.ts'
import { ignoreFailure } from './subscriptions.ts'
import { useLockState } from './lock.ts'

interface Snapshot {
  items: NotificationRecord[]
  unread: number
}

interface NotificationsStore extends Snapshot {
  loaded: boolean
  /** What each session notifies about; empty also while the hub has not answered. */
  triggers: Record<string, NotifyTrigger[]>
}

const EMPTY = { items: [], unread: 0, loaded: false }

export const useNotificationsStore = create<NotificationsStore>(() => ({ ...EMPTY, triggers: {} }))

/** Requests to the main process's hub. What they change comes back as events. */
export const notifications = {
  /** Without ids, all of them. */
  markRead: (ids?: string[]): void => ignoreFailure(invoke('notifications.markRead', ids ? { ids } : {})),
  remove: (id: string): void => ignoreFailure(invoke('notifications.remove', { id })),
  clear: (): void => ignoreFailure(invoke('notifications.clear')),

  loadTriggers(sessionId: string): void {
    if (useNotificationsStore.getState().triggers[sessionId]) return
    // At once, so that menus drawn at the same moment ask only once.
    keepTriggers(sessionId, [])
    ignoreFailure(invoke('notifications.triggers', { sessionId }).then((list) => keepTriggers(sessionId, list)))
  },

  async setTriggers(sessionId: string, triggers: NotifyTrigger[]): Promise<void> {
    keepTriggers(sessionId, await invoke('notifications.setTriggers', { sessionId, triggers }))
  },
}

let isFollowing = false

/** From the first call on, for the life of the page. */
export function followNotifications(): void {
  if (isFollowing) return
  isFollowing = true
  const read = () => ignoreFailure(invoke('notifications.list').then(keepSnapshot))
  on('notifications.changed', keepSnapshot)
  on('notifications.triggersChanged', ({ sessionId, triggers }) => keepTriggers(sessionId, triggers))
  useLockState.subscribe(({ locked }, before) => {
    if (locked === before.locked) return
    if (locked) useNotificationsStore.setState(EMPTY)
    else read()
  })
  read()
}

function keepSnapshot({ items, unread }: Snapshot): void {
  // An answer that was on its way when the lock came must not fill the list again.
  if (!useLockState.getState().locked) useNotificationsStore.setState({ items, unread, loaded: true })
}

function keepTriggers(sessionId: string, list: NotifyTrigger[]): void {
  useNotificationsStore.setState(({ triggers }) => ({ triggers: { ...triggers, [sessionId]: list } }))
}
