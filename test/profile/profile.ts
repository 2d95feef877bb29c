/*
 * Opens the whole application for tests, with fixed options that a caller can override.
 * `openProfile` builds on `openApp`: it passes a clock and a policy source that read a shared
 * `state` object, then gives the personal vault known fields, adds a team vault, and returns
 * helpers that save records and lock policies through the running app.
 */
import type { Entity, Vault } from '#core-model/records/entities'
import { newId } from '#core-model/ids'
import { NO_POLICIES, type PolicyKey, type PolicyValue } from '#core-model/policy/policy-catalogue'
import type { KdfCost } from '#crypto/kdf'
import { createSodiumProvider } from '#crypto/sodium'
import { coreImport } from '#import/importer'
import { type AppOpenOptions, VelmarchApp } from '#services/app'
import { openNodeSqlite } from '#store/driver'
import { createFolderSyncPort } from '#sync/folder/controller'
import { nodeFolderIo } from '../../app/main/folder-sync/node-folder.ts'

export const crypto = await createSodiumProvider()

/**
 * Stays the same so that a database file, or a copy of it, can be opened again with the key it was
 * written with.
 */
export const PROFILE_KEY = new Uint8Array(32).fill(7)

/** The lowest cost that Argon2id accepts. */
export const CHEAP_KDF: KdfCost = { opslimit: 1, memlimit: 8192 }

/** Opens a profile like the application does, always with the same key. */
export function openApp(path = ':memory:', options: Partial<AppOpenOptions> = {}): Promise<VelmarchApp> {
  // `options` is spread last and so wins over the defaults. The driver is chosen earlier as well,
  // so that no needless database is opened when the caller brings one.
  return VelmarchApp.open({
    driver: options.driver ?? openNodeSqlite(path),
    secrets: { get: async () => PROFILE_KEY, set: async () => {} },
    crypto,
    profileId: 'default',
    deviceName: 'test',
    platform: 'linux',
    secretStoreFallback: false,
    lockKdf: CHEAP_KDF,
    importer: coreImport,
    folderSync: createFolderSyncPort({ deviceName: 'test', openFolder: nodeFolderIo, kdfCost: CHEAP_KDF }),
    ...options,
  })
}

/**
 * Opens a new profile with a personal and a team vault. Tests can change its clock and policies in `state`; call
 * `app.policy.refresh()` after changing policies.
 */
export async function openProfile(path = ':memory:', options: Partial<AppOpenOptions> = {}) {
  const state = { now: 1_000_000, policies: NO_POLICIES }
  // A caller's own `clock` or `policies` replaces these, and then `state` no longer controls them.
  const app = await openApp(path, { clock: () => state.now, policies: async () => state.policies, ...options })
  const { store, entities, settings } = app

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
  const { id } = await app.vaults.personal()
  // The app already has a personal vault. Its id is reused so that the upsert changes that vault
  // and does not add a second one.
  const personal = await addVault({ id, kind: 'personal', name: 'Personal', teamId: null })
  const team = await addVault()
  const save = async (...records: Entity[]): Promise<Entity[]> => {
    // Saves one after another in the given order, so a record may refer to one listed before it.
    for (const record of records) await entities.save(record)
    return records
  }
  /** Locks exactly these policies for the vault's team. */
  const setPolicy = (vault: Vault, values: { [Key in PolicyKey]?: PolicyValue }) => {
    const items = Object.entries(values).map(([key, value]) => ({ key, value, mode: 'locked' as const }))
    // Replaces the policies of earlier calls, also those for other teams. The vault needs a
    // `teamId`, which is null for the personal one.
    state.policies = { teams: [{ teamId: vault.teamId!, teamName: vault.name, items }], personalOptIn: [] }
    return app.policy.refresh()
  }
  return { save, setPolicy, app, store, context: entities.context, state, settings, entities, addVault, personal, team }
}
export type Profile = Awaited<ReturnType<typeof openProfile>>
