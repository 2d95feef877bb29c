/*
 * Builds a profile for tests on a SQLite store, which is in memory unless a path is given. The
 * store opens first, then both vaults are written, then the credential secrets load through the
 * context, and the entity service receives both. The returned `state` and `settings` are the
 * objects that the context itself reads, so changing them steers the services.
 */
import type { Vault } from '#core-model/entities'
import { newId } from '#core-model/ids'
import { effectiveFor } from '#core-model/policy'
import { type DevicePolicies, NO_POLICIES } from '#core-model/policy-catalogue'
import { defaultSettings } from '#core-model/settings'
import { createSodiumProvider } from '#crypto/sodium'
import type { ServiceContext } from '#services/context'
import { CredentialSecrets } from '#services/credential-secrets'
import { createEntityService } from '#services/entities'
import { openNodeSqlite } from '#store/driver'
import { Store } from '#store/store'

const crypto = await createSodiumProvider()

/** An open profile with a personal and a team vault. Tests change its clock, settings and policies in place. */
export async function openProfile(path = ':memory:') {
  const driver = openNodeSqlite(path)
  // The key is the same at each call, so a database file can be opened again by a later call with
  // its path.
  const key = new Uint8Array(32).fill(7)
  const keys = { get: async () => key, set: async () => {} }
  const store = await Store.open({ driver, secrets: keys, crypto, profileId: 'default' })

  const addVault = async (fields: Partial<Vault> = {}): Promise<Vault> => {
    const vault: Vault = {
      id: newId(),
      kind: 'team',
      name: 'Team',
      teamId: newId(),
      permission: 'owner',
      keyVersion: 1,
      loggingEnabled: false,
      rotationRequired: false,
      ...fields,
    }
    await store.upsertVault(vault)
    return vault
  }
  const personal = await addVault({ kind: 'personal', name: 'Personal', teamId: null })
  const team = await addVault()

  const settings = defaultSettings()
  const state = { now: 1_000_000, policies: NO_POLICIES as DevicePolicies }
  const context: ServiceContext = {
    store,
    crypto,
    platform: 'linux',
    // Reads `state` at each call, so a new `state.now` counts at once. A copied number would stop
    // the clock at 1,000,000.
    clock: () => state.now,
    settings: () => settings,
    policy: (scope) => effectiveFor(state.policies, scope),
    onChange: (listener) => store.onChange(listener),
  }
  const secrets = new CredentialSecrets(context)
  await secrets.load()
  const entities = createEntityService(context, secrets)
  return { driver, store, context, state, settings, secrets, entities, addVault, personal, team }
}
