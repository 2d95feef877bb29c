/*
 * Runs team-trust refreshes for one person's device. Each `read` fetches the vault list anew,
 * refreshes the current `TrustState` and gives the errors from a fresh report.
 */
import { emptyReport } from '#sync/items/report'
import { refresh } from '#sync/team-trust/refresh'
import { TrustState } from '#sync/team-trust/state'
import { crypto } from '../profile/profile.ts'
import type { Person } from './account-server.ts'
import { deviceOf } from './synced-device.ts'

/** A device of that person, reduced to its trust in teams. */
export async function trustOf(url: string, person: Person, clock = Date.now) {
  const { store, session, api, engine } = await deviceOf(url, person)
  const ports = { store, session, api, crypto, clock, serverUrl: url, deviceId: async () => person.device.id }
  const open = () => new TrustState({ ...ports, deviceGate: () => ({ appLock: true }), live: () => false })
  let state = open()
  const read = async () => {
    const report = emptyReport()
    await refresh(state, await api['vaults.list'](), report)
    return report.errors
  }
  // `restart` builds a new state over the same store and session; `get` is a function so that
  // callers see that replacement.
  return { read, api, engine, session, store, get: () => state, restart: () => void (state = open()) }
}
