import type { Entity, Vault } from '#core-model/records/entities'
import type { Group, Host } from '#core-model/hosts/hosts'
import {
  hasSecrets,
  SECRET_FIELDS,
  secretName,
  secretsOf,
  type Secrets,
  withoutSecrets,
  withSecrets,
} from '#services/credential-secrets'
import { CREDENTIAL_TYPES, isBoundToDevice } from '#services/credential-policy'
import type { Store } from '#store/store'
import type { StoredRecord } from '#store/types'
import type { EngineContext } from './context.ts'
import type { Mark } from './versions.ts'
import type { ServedItem } from './wire.ts'

export const CREDENTIALS_WITHHELD = 'sync.credentialsWithheld'

type Configured = Host | Group

const isConfigured = (entity: Entity): entity is Configured => entity.type === 'host' || entity.type === 'group'

/** Whether the item must never be sent to the server. */
export function isLocalOnlyByPolicy(entity: Entity, vault: Vault, syncCredentials: boolean): boolean {
  if (isBoundToDevice(entity)) return true
  return !syncCredentials && vault.kind === 'personal' && CREDENTIAL_TYPES.has(entity.type)
}

/** The part of an item that may be sent, and the secrets that stay on this device. */
export interface Stripped {
  entity: Entity
  /**
   * Null means that the field was emptied, so the stored secret is deleted. If a field is missing, its stored secret is
   * kept, as it may be the only copy.
   */
  secrets: { [Field in keyof Secrets]: string | null }
  /** The passwords of this host or group are not part of what is sent, whether there are any or not. */
  isWithheld?: boolean
}

/**
 * Whether the item has an edited credential that is not synced. Such an edit counts as a local change, although it is
 * not in the outbox.
 */
export function hasWithheldEdit(local: StoredRecord, mark: Mark | undefined): boolean {
  return local.localOnly && (!mark || local.updatedAt > mark.at)
}

export function stripCredentials(
  entity: Entity,
  vault: Vault,
  { syncCredentials, keysOnly }: { syncCredentials: boolean; keysOnly: boolean },
): Stripped {
  if (!syncCredentials && vault.kind === 'personal' && isConfigured(entity)) {
    const { password, proxy } = entity.config
    return {
      entity: { ...entity, config: withoutSecrets(entity.config) },
      secrets: {
        ...(password !== undefined && { password }),
        ...(proxy?.password !== undefined && { 'proxy.password': proxy.password }),
      },
      isWithheld: true,
    }
  }
  // Here the item itself holds the password, so an item without one has no password.
  if (keysOnly && isConfigured(entity)) {
    const { password, ...config } = entity.config
    return typeof password === 'string'
      ? { entity: { ...entity, config }, secrets: { password }, isWithheld: true }
      : { entity, secrets: { password: null }, isWithheld: true }
  }
  if (keysOnly && entity.type === 'identity')
    return { entity: { ...entity, password: null }, secrets: { password: entity.password } }
  return { entity, secrets: {} }
}

export function withoutPasswords(entity: Entity): Entity {
  if (entity.type === 'identity') return { ...entity, password: null }
  return isConfigured(entity) ? { ...entity, config: withoutSecrets(entity.config) } : entity
}

export async function saveStrippedSecrets(store: Store, itemId: string, secrets: Stripped['secrets']): Promise<void> {
  for (const field of SECRET_FIELDS) {
    const text = secrets[field]
    if (text === null) await store.secrets.delete(secretName(itemId, field))
    else if (text !== undefined) await store.secrets.set(secretName(itemId, field), text)
  }
}

/** The server's version of an item, with the passwords that its author has not sent and this device has. */
export async function withLocalCredentials(store: Store, { entity, origin }: ServedItem): Promise<Entity> {
  const stored = await store.getItem(entity.id)
  // Nobody else may get the passwords of an item by using its id.
  if (stored?.vaultId !== entity.vaultId) return entity
  const isWithheld = origin ? origin.withheld : true
  const known =
    isWithheld && isConfigured(entity) && isConfigured(stored)
      ? { ...entity, config: withSecrets(entity.config, secretsOf(stored.config)) }
      : entity
  return withStoredSecrets(store, known)
}

/** The item with the secrets that this device stores separately. */
export async function withStoredSecrets<Item extends Entity>(store: Store, entity: Item): Promise<Item> {
  if (entity.type !== 'identity' && !isConfigured(entity)) return entity
  const secrets: Secrets = {}
  for (const field of SECRET_FIELDS) {
    const text = await store.secrets.get(secretName(entity.id, field))
    if (text !== null) secrets[field] = text
  }
  if (entity.type === 'identity') return { ...entity, password: entity.password ?? secrets.password ?? null }
  return { ...entity, config: withSecrets(entity.config, secrets) }
}

export async function deleteLocalCredentials(store: Store, itemId: string): Promise<void> {
  for (const field of SECRET_FIELDS) await store.secrets.delete(secretName(itemId, field))
}

/** After the person has allowed credentials to be synced, queues those that were held back. */
export async function requeueWithheldCredentials(context: EngineContext): Promise<void> {
  if (!context.syncCredentials() || (await context.store.meta.get(CREDENTIALS_WITHHELD)) !== true) return
  const vaults = await context.syncedVaults()
  await context.write(async (store) => {
    for (const vault of vaults.values()) {
      if (vault.kind !== 'personal') continue
      const credentials = await store.listItems({ type: [...CREDENTIAL_TYPES], vaultId: vault.id })
      const withheld = credentials.filter((item) => item.localOnly && !isLocalOnlyByPolicy(item, vault, true))
      const hosts = await store.listItems({ type: ['host', 'group'], vaultId: vault.id })
      const stripped = hosts.filter(({ config }) => hasSecrets(config))
      await store.putItems([...withheld, ...stripped].map((entity) => ({ entity, options: { localOnly: false } })))
    }
    await store.meta.set(CREDENTIALS_WITHHELD, false)
  })
}
