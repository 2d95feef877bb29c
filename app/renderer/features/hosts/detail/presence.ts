/*
 * Mirrors the presence state from the bridge into a store, by a first fetch plus later events, and
 * shortens names to initials.
 */
import { create } from 'zustand'
import type { PresenceState } from '#contract/ipc/views/network'
import { invoke, on } from '../../../bridge.ts'
import { mirror } from '../../../state/subscriptions.ts'

/** The teammates who are connected to each host, by host id. */
export const usePresenceStore = create<{ byEntity: PresenceState }>(() => ({ byEntity: {} }))

export function followPresence(): () => void {
  return mirror<PresenceState>(
    () => invoke('presence.get'),
    (listener) => on('presence.state', listener),
    (byEntity) => usePresenceStore.setState({ byEntity }),
  )
}

/** "AL" for "ann.lee@example.com". */
export function presenceInitials(name: string): string {
  // "web.ops-team" splits into web, ops and team and gives "WT"; a name without any word gives
  // "?".
  const [first, ...others] = name.split('@')[0]!.match(/[^\s._-]+/g) ?? ['?']
  return [first, ...others.slice(-1)]
    .map((word) => String.fromCodePoint(word.codePointAt(0)!))
    .join('')
    .toUpperCase()
}
