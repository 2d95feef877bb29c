/*
 * Builds one `AccountClient` per call and exposes it as a profile's account operations, realtime,
 * relay and lifecycle, which all share that client's state.
 */
import type { SyncFactory } from '#services/account/sync-ports'
import { AccountClient, type AccountClientOptions } from './client.ts'
import { accountOperations } from './operations.ts'
import { teamChanges } from './team-changes.ts'
import { oversightOperations } from './team-oversight.ts'
import { signingOperations } from './team-signing.ts'

/** Creates account sync for profiles, which need a new instance after an account has ended. */
export function createAccountSync(device: Omit<AccountClientOptions, keyof Parameters<SyncFactory>[0]>): SyncFactory {
  return (context) => {
    const client = new AccountClient({ ...device, ...context })
    // Kept in a variable because `oversightOperations` builds on the same functions that `account`
    // exposes.
    const changes = { ...teamChanges(client), ...signingOperations(client) }
    return {
      account: { ...accountOperations(client), ...changes, ...oversightOperations(client, changes) },
      realtime: client,
      relay: client,
      start: () => client.start(),
      stop: () => client.stop(),
      // The event name is ignored: every listener receives state changes.
      on: (_, listener) => client.onState(listener),
    }
  }
}
