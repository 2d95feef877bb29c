import type { Entity, Vault } from '#core-model/records/entities'
import { mapSecrets, type Secret, secretFieldsOf, secretIn, SETTING_SECRETS } from '#core-model/records/entity-secrets'
import type { Group, Host } from '#core-model/hosts/hosts'
import { hasSecrets, secretName, secretsOf, withoutSecrets, withSecrets } from '#services/credential-secrets'
import { CREDENTIAL_TYPES, isBoundToDevice } from '#services/credential-policy'
import type { Store } from '#store/store'
import type { StoredRecord } from '#store/types'
import type { EngineContext } from './context.ts'
import type { Mark } from './versions.ts'
import type { ServedItem } from './wire.ts'

export const CREDENTIALS_WITHHELD = 'sync.credentialsWithheld'

const IDENTITY_SECRETS = secretFieldsOf('identity')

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
  secrets: Readonly<Partial<Record<string, string | null>>>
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
    const secrets = secretsByName(entity.config, SETTING_SECRETS)
    return { entity: { ...entity, config: withoutSecrets(entity.config) }, secrets, isWithheld: true }
  }
  // In both, the item itself holds its logins, so one that it lacks does not exist.
  if (keysOnly && isConfigured(entity)) {
    const logins = SETTING_SECRETS.filter(({ isLogin }) => isLogin)
    const config = mapSecrets(entity.config, logins, (value) => (value === null ? null : undefined))
    return { entity: { ...entity, config }, secrets: secretsByName(entity.config, logins, null), isWithheld: true }
  }
  if (keysOnly && entity.type === 'identity') {
    const logins = IDENTITY_SECRETS.filter(({ isLogin }) => isLogin)
    return { entity: mapSecrets(entity, logins, () => null), secrets: secretsByName(entity, logins, null) }
  }
  return { entity, secrets: {} }
}

export function withoutPasswords(entity: Entity): Entity {
  if (entity.type !== 'identity' && !isConfigured(entity)) return entity
  return mapSecrets(entity, secretFieldsOf(entity.type), () => undefined)
}

function secretsByName(holder: object, secrets: readonly Secret[], missing?: null): Stripped['secrets'] {
  const entries = secrets.map((secret) => {
    const value = secretIn(holder, secret)
    return [secret.name, value === undefined ? missing : value]
  })
  return Object.fromEntries(entries)
}

export async function saveStrippedSecrets(store: Store, itemId: string, secrets: Stripped['secrets']): Promise<void> {
  for (const [name, text] of Object.entries(secrets))
    if (text === null) await store.secrets.delete(secretName(itemId, name))
    else if (text !== undefined) await store.secrets.set(secretName(itemId, name), text)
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
  const secrets: Partial<Record<string, string>> = {}
  for (const { name } of entity.type === 'identity' ? IDENTITY_SECRETS : SETTING_SECRETS) {
    const text = await store.secrets.get(secretName(entity.id, name))
    if (text !== null) secrets[name] = text
  }
  if (entity.type === 'identity')
    return mapSecrets(entity, IDENTITY_SECRETS, (value, { name }) => value ?? secrets[name] ?? null)
  return { ...entity, config: withSecrets(entity.config, secrets) }
}

export async function deleteLocalCredentials(store: Store, itemId: string): Promise<void> {
  const names = new Set([...SETTING_SECRETS, ...IDENTITY_SECRETS].map(({ name }) => name))
  for (const name of names) await store.secrets.delete(secretName(itemId, name))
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
