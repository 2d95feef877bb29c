/*
 * Keeps a store of the people connected to each host and draws them as badges. `followPresence`
 * has to be running for the store to fill: it fetches the state once and then replaces it whole
 * with each event.
 */
import { create } from 'zustand'
import type { PresenceState } from '#contract/ipc/views/network'
import { invoke, on } from '../../../bridge.ts'
import { i18n } from '../../../i18n/i18n.ts'
import { Badge } from '../../../kit/display/Badge.tsx'
import { mirror } from '../../../state/subscriptions.ts'

const AVATARS_MAX = 3

export function PresenceAvatars({ hostId }: { hostId: string }) {
  // Selects one host's entry, so a change that leaves this entry's reference alone does not render
  // the component again.
  const people = usePresenceStore(({ byEntity }) => byEntity[hostId])
  if (!people?.length) return null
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

/** The teammates who are connected to each host, by host id. */
const usePresenceStore = create<{ byEntity: PresenceState }>(() => ({ byEntity: {} }))

export function followPresence(): () => void {
  return mirror<PresenceState>(
    () => invoke('presence.get'),
    (listener) => on('presence.state', listener),
    (byEntity) => usePresenceStore.setState({ byEntity }),
  )
}

/** "AL" for "ann.lee@example.com". */
export function presenceInitials(name: string): string {
  // Only the part before "@" counts. The first and the last word give one character each, so a
  // single word gives one. Going by code point keeps a character outside the basic plane whole,
  // where `word[0]` would cut it in half.
  const [first, ...others] = name.split('@')[0]!.match(/[^\s._-]+/g) ?? ['?']
  return [first, ...others.slice(-1)]
    .map((word) => String.fromCodePoint(word.codePointAt(0)!))
    .join('')
    .toUpperCase()
}
