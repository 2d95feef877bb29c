import { isSame } from '#core-model/canonical-json'
import type { Entity, Vault } from '#core-model/records/entities'
import { equalityKeys } from '#core-model/records/equality'
import { mapSecrets, type Secret, secretFieldsOf, secretIn, SETTING_SECRETS } from '#core-model/records/entity-secrets'
import { textHash } from '#core-model/records/stamps'
import type { Group, Host } from '#core-model/hosts/hosts'
import {
  hasSecrets,
  secretName,
  secretsOf,
  withoutSecrets,
  withSecrets,
} from '#services/credentials/credential-secrets'
import { CREDENTIAL_TYPES, isBoundToDevice } from '#services/credentials/credential-policy'
import { isPersonalKind } from '#services/vaults/vault-rules'
import type { Store } from '#store/store'
import type { WholeItem } from '#store/items'
import type { StoredRecord } from '#store/types'
import type { EngineContext } from './context.ts'
import { Marks } from './marks.ts'
import { type Login, loginOf, type Mark, type Origin, relationOfPasswords, type Version } from './versions.ts'
import { type ServedItem, versionOf } from './wire.ts'

export const CREDENTIALS_WITHHELD = 'sync.credentialsWithheld'

const IDENTITY_SECRETS = secretFieldsOf('identity')

type Configured = Host | Group

export const isConfigured = (entity: Entity): entity is Configured => entity.type === 'host' || entity.type === 'group'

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

/**
 * While credentials are not synced, each device has its own key and identity for a host or group. The others go on with
 * those that they know. Of a new host, they hear only about those that they may have.
 */
export async function withSharedLogin(store: Store, item: Configured, known: Login | undefined): Promise<Configured> {
  if (known) return withLogin(item, known)
  const login = { ...loginOf(item) }
  for (const name of ['identityId', 'keyId'] as const) {
    const id = login[name]
    if (id && (await store.getItem(id))?.revision === 0) delete login[name]
  }
  return withLogin(item, login)
}

/** What the others get in place of the login that stays here, see `Origin`. */
export async function keptLogin(store: Store, item: Configured): Promise<Origin['kept']> {
  const credentials = new Map((await store.listItems({ type: ['identity', 'key'] })).map((each) => [each.id, each]))
  const keyOf = equalityKeys((id) => credentials.get(id))
  const kept: Origin['kept'] = {}
  for (const [name, id] of Object.entries(loginOf(item) ?? {})) {
    const credential = credentials.get(id ?? '')
    // What stands for a password could be guessed, so each password counts as another one.
    const isGuessable = credential?.type === 'identity' && credential.password !== null
    kept[name] = credential && !isGuessable ? keyOf(credential) : id
  }
  if (hasSecrets((await withStoredSecrets(store, item)).config)) kept.password = item.id
  return kept
}

/** What the version to send says about its passwords. Earlier versions of the application have no mark of theirs. */
export function passwordsSeen(mark: Mark | undefined, { entity, base }: WholeItem, seq: number): readonly number[] {
  const before = mark?.passwords ?? (mark?.passwordsSeen ? {} : hashesOf(base))
  const seen = mark?.passwordsSeen ?? (isSame(before, {}) ? [] : [0])
  return isSame(before, hashesOf(entity)) ? seen : [seq, ...seen]
}

function hashesOf(entity: Entity | undefined): Readonly<Record<string, string>> {
  const passwords = entity && isConfigured(entity) ? Object.entries(secretsOf(entity.config)) : []
  return Object.fromEntries(passwords.map(([name, text]) => [name, textHash(text ?? '')]))
}

export function withoutCredentials(entity: Entity): Entity {
  if (entity.type !== 'identity' && !isConfigured(entity)) return entity
  const stripped = mapSecrets(entity, secretFieldsOf(entity.type), () => undefined)
  return isConfigured(stripped) ? withLogin(stripped, {}) : stripped
}

export function withLogin<Item extends Configured>(item: Item, login: Login): Item {
  const { identityId: _identity, keyId: _key, ...config } = item.config
  return { ...item, config: { ...config, ...login } }
}

/** The host or group with the passwords of another version. */
export function withPasswordsOf(other: Entity, item: Entity): Entity {
  if (!isConfigured(item) || !isConfigured(other)) return item
  return { ...item, config: mapSecrets(item.config, SETTING_SECRETS, (_, secret) => secretIn(other.config, secret)) }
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

/** The version to note of an item that was sent or received. */
export function notedVersion(item: ServedItem): Version {
  const { entity, origin } = item
  if (isWithheld(origin) || !isConfigured(entity)) return versionOf(item)
  return { ...versionOf(item), passwords: hashesOf(entity), passwordsSeen: origin?.passwordsSeen }
}

/** Versions of the application that do not say it have sent none. */
const isWithheld = (origin: Origin | undefined): boolean => !origin || origin.withheld === true

/**
 * The server's version of an item, with the credentials that stay on this device. A password that others send replaces
 * its own only if they have changed theirs.
 */
export async function withLocalCredentials(
  { context, store, marks }: { context: EngineContext; store: Store; marks: Marks },
  { entity, origin }: ServedItem,
): Promise<Entity> {
  const stored = await store.getItem(entity.id)
  const mark = await marks.of(entity)
  // Others may have deleted it, and have it again. Nobody else may get the passwords of an item by using its id.
  if (stored ? stored.vaultId !== entity.vaultId : !mark?.deleted) return entity
  if (!isConfigured(entity)) return withStoredSecrets(store, entity)

  const vault = (await store.listVaults()).find(({ id }) => id === entity.vaultId)
  const login = stored ? loginOf(stored) : mark?.login
  // A login that this device shares with the others changes with theirs.
  const isOwn = isWithheld(origin) || !stored || !isSame(login, mark?.login)
  const staysHere = !context.syncCredentials() && vault !== undefined && isPersonalKind(vault)
  const known = login && isOwn && staysHere ? withLogin(entity, login) : entity
  // Compared again once credentials are synced.
  if (!isSame(loginOf(known), loginOf(entity))) await store.meta.set(CREDENTIALS_WITHHELD, true)
  const beside = { ...entity, config: withoutSecrets(entity.config) }
  const own = await withStoredSecrets(store, stored && isConfigured(stored) ? stored : beside)
  const theirs = notedVersion({ entity, origin })
  const isOlder = isWithheld(origin) || relationOfPasswords(mark, theirs) === 'older'
  // Earlier versions of the application have not noted what the others had. But these say whether they have changed it.
  const before = mark?.passwords ?? ((theirs.passwordsSeen?.[0] ?? 0) > 0 ? {} : theirs.passwords)
  const config = mapSecrets(known.config, SETTING_SECRETS, (value, secret) => {
    if (!isOlder && !staysHere) return value
    const ours = secretIn(own.config, secret) ?? (stored ? undefined : value)
    if (typeof value !== 'string') return ours ?? value
    return isOlder || before?.[secret.name] === theirs.passwords?.[secret.name] ? ours : value
  })
  return withStoredSecrets(store, { ...known, config })
}

/**
 * Whether others have sent an item without the passwords that this device syncs, or with older ones. Unless these are sent
 * again, new devices get none. But earlier versions of the application would lose those that they keep.
 */
export async function lacksSharedPasswords(
  { context, store, marks }: { context: EngineContext; store: Store; marks: Marks },
  { entity, origin }: ServedItem,
): Promise<boolean> {
  if (!origin?.passwordsSeen || !context.syncCredentials()) return false
  const ours = await store.getItem(entity.id)
  const isLacking = isWithheld(origin) || relationOfPasswords(await marks.of(entity), origin) === 'older'
  return isLacking && ours !== undefined && !isSame(hashesOf(ours), hashesOf(entity))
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
      const marks = new Marks(store)
      const stripped: Entity[] = []
      for (const stored of hosts) {
        const { login, passwords = {} } = (await marks.of(stored)) ?? {}
        const own = { login: loginOf(stored), passwords: hashesOf(stored) }
        // Whoever has none takes that of the others.
        const isTaken = login !== undefined && isSame(own.login, {}) && !isSame(login, {})
        if (isTaken)
          await store.rewriteItems([stored.id], (item) => (isConfigured(item) ? withLogin(item, login) : item))
        const host = isTaken ? withLogin(stored, login) : stored
        const hasPassword = hasSecrets(host.config)
        const hasOther = login !== undefined && !isTaken && !isSame(login, own.login)
        if (hasOther || (hasPassword && !isSame(passwords, own.passwords))) {
          // For the others, a login that they do not know is an edit. It is compared with what they have: otherwise another
          // computer that does the same would replace this one.
          if (host.revision > 0) {
            const base = (await store.getWhole(host.id))?.base ?? host
            if (isConfigured(base)) {
              const synced = withLogin({ ...base, config: withoutSecrets(base.config) }, login ?? loginOf(base) ?? {})
              await store.putItem(synced, { fromSync: { revision: host.revision } })
            }
          }
          stripped.push({ ...host, updatedAt: Math.max(context.clock(), host.updatedAt + 1) })
        } else if (hasPassword) stripped.push(host)
      }
      await store.putItems([...withheld, ...stripped].map((entity) => ({ entity, options: { localOnly: false } })))
    }
    await store.meta.set(CREDENTIALS_WITHHELD, false)
  })
}
