/*
 * Shows who is connected to a host as a few badges with initials, taken from the presence store by
 * host id.
 */
import { i18n } from '../../../i18n/i18n.ts'
import { Badge } from '../../../kit/display/Badge.tsx'
import { presenceInitials, usePresenceStore } from './presence.ts'

const AVATARS_MAX = 3

export function PresenceAvatars({ hostId }: { hostId: string }) {
  const people = usePresenceStore(({ byEntity }) => byEntity[hostId])
  if (!people?.length) return null
  // The label names everyone, including those behind the last badge: five people give three badges
  // and "+2".
  const names = people.map(({ name }) => name || i18n.t('hosts:presence.unknown')).join(', ')
  const label = i18n.t('hosts:presence.label', { count: people.length, names })
  return (
    <span role="img" aria-label={label} title={label} className="flex shrink-0 gap-0.5">
      {people.slice(0, AVATARS_MAX).map(({ userId, name }) => (
        <Badge key={userId}>{presenceInitials(name)}</Badge>
      ))}
      {people.length > AVATARS_MAX && <Badge tone="neutral">+{people.length - AVATARS_MAX}</Badge>}
    </span>
  )
}
