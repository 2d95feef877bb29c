import { useEffect, useState } from 'react'
import type { NotificationRecord } from '#core-model/notifications/notifications'
import { useNotificationsStore } from '../../state/notifications.ts'

/** Tells screen readers about new notifications. */
export function Announcer() {
  const [newest, setNewest] = useState<NotificationRecord>()
  useEffect(() => followNew(setNewest), [])
  const isUrgent = newest?.severity === 'warning' || newest?.severity === 'error'
  // The key makes a repeated text count as new.
  const text = newest && <span key={newest.id}>{[newest.title, newest.body].filter(Boolean).join('. ')}</span>
  return (
    <div className="sr-only">
      <div role="status">{!isUrgent && text}</div>
      <div role="alert">{isUrgent && text}</div>
    </div>
  )
}

/** Of several that arrive together, only the newest. Not for those that exist when a window opens or unlocks. */
function followNew(tell: (record: NotificationRecord) => void): () => void {
  const read = ({ loaded, items }: ReturnType<typeof useNotificationsStore.getState>) =>
    loaded ? new Set(items.map(({ id }) => id)) : undefined
  let seen = read(useNotificationsStore.getState())
  return useNotificationsStore.subscribe((state) => {
    const before = seen
    seen = read(state)
    const fresh = before && state.items.find((record) => !record.read && !before.has(record.id))
    if (fresh) tell(fresh)
  })
}
