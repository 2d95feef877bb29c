import type { Entity } from '#core-model/records/entities'
import { mapSecrets, secretIn, type SecretValue, SETTING_SECRETS } from '#core-model/records/entity-secrets'
import type { ConfigOverrides } from '#core-model/hosts/host-config'
import { DAY_MS } from '#core-model/expiry'
import { createLogger } from '#core-model/logger'
import { isCryptoError } from '#crypto/provider'
import type { Store } from '#store/store'
import type { ServiceContext } from '../context.ts'

const logger = createLogger('core-services:entities')

/** Secrets of a host or a group that are stored separately, by name. */
export type Secrets = Readonly<Partial<Record<string, string>>>

const INDEX_META_KEY = 'cred.index'
/** Others may undo a deletion, or restore a snapshot, and then do not have the passwords that stay here. */
const KEPT_AFTER_DELETION_MS = 30 * DAY_MS
export const secretName = (itemId: string, name: string) => `cred:${itemId}:${name}` as const

/** Stores the passwords of hosts and groups that stay on this device, separately from their records. */
export class CredentialSecrets {
  readonly #context: Pick<ServiceContext, 'store'>
  readonly #outer: CredentialSecrets | undefined
  /** Within a transaction, contains only its own changes; an empty entry means that the secrets were deleted. */
  #byItem = new Map<string, Secrets>()

  constructor(context: Pick<ServiceContext, 'store'>, outer?: CredentialSecrets) {
    this.#context = context
    this.#outer = outer
  }

  async load(): Promise<void> {
    const { meta, secrets } = this.#context.store
    const loaded = new Map<string, Secrets>()
    const index = await meta.get(INDEX_META_KEY)
    for (const itemId of Array.isArray(index) ? index.map(String) : []) {
      // An earlier version stored a password under this name.
      await secrets.delete(secretName(itemId, 'telnetPassword'))
      const found: Partial<Record<string, string>> = {}
      for (const { name } of SETTING_SECRETS) {
        const text = await secrets.get(secretName(itemId, name)).catch((error: unknown) => {
          if (!isCryptoError(error)) throw error
          logger.error('A stored password cannot be read and is left out', { itemId, error })
          return null
        })
        if (text !== null) found[name] = text
      }
      if (!isEmpty(found)) loaded.set(itemId, found)
    }
    // Replaced in one step: a record that was read without its passwords in between, and then saved, would lose them.
    this.#byItem = loaded
  }

  has(itemId: string): boolean {
    return !isEmpty(this.#of(itemId) ?? {})
  }

  /** Adds the stored passwords to a record, unless it has its own. */
  merge<Shown extends Readonly<Entity>>(record: Shown): Shown {
    const secrets = this.#of(record.id)
    if (!secrets || isEmpty(secrets) || !('config' in record)) return record
    return { ...record, config: withSecrets(record.config, secrets) }
  }

  /** Like `merge`, for thousands of records of which most have no passwords. */
  mergeAll<Shown extends Readonly<Entity>>(records: Shown[]): Shown[] {
    return this.#byItem.size > 0 || this.#outer ? records.map((record) => this.merge(record)) : records
  }

  /** Replaces all secrets of an item. */
  async replace(itemId: string, secrets: Secrets): Promise<void> {
    const { store } = this.#context
    const kept = this.#of(itemId) ?? {}
    if (isEmpty(kept) && isEmpty(secrets)) return
    for (const { name } of SETTING_SECRETS) {
      const text = secrets[name]
      // Also if it is the same: of a record that was deleted long ago, the store may have forgotten it.
      if (text !== undefined) await store.secrets.set(secretName(itemId, name), text)
      else if (kept[name] !== undefined) await store.secrets.delete(secretName(itemId, name))
    }
    this.#byItem.set(itemId, secrets)
  }

  /** Passes the body its own instance, whose changes are applied here when the store commits. */
  async transaction<Result>(body: (store: Store, secrets: CredentialSecrets) => Promise<Result>): Promise<Result> {
    const { store } = this.#context
    let stop = () => {}
    try {
      return await store.transaction(async (inner) => {
        const secrets = new CredentialSecrets({ store: inner }, this)
        const result = await body(inner, secrets)
        if (this.#outer) this.#take(secrets)
        else {
          await secrets.#saveIndex()
          // Applied together with the records, so that a listener that is notified of a new password does not read the
          // old one.
          stop = store.onChange(() => {
            stop()
            this.#take(secrets)
          })
        }
        return result
      })
    } finally {
      stop()
    }
  }

  #of(itemId: string): Secrets | undefined {
    return this.#byItem.get(itemId) ?? (this.#outer && this.#outer.#of(itemId))
  }

  #take(inner: CredentialSecrets): void {
    for (const [itemId, secrets] of inner.#byItem)
      if (this.#outer || !isEmpty(secrets)) this.#byItem.set(itemId, secrets)
      else this.#byItem.delete(itemId)
  }

  #itemIds(): string[] {
    const itemIds = new Set([...(this.#outer ? this.#outer.#itemIds() : []), ...this.#byItem.keys()])
    return [...itemIds].filter((itemId) => this.has(itemId))
  }

  async #saveIndex(): Promise<void> {
    const hasMoved = this.#byItem.keys().some((itemId) => this.has(itemId) !== this.#outer?.has(itemId))
    if (hasMoved) await this.#context.store.meta.set(INDEX_META_KEY, this.#itemIds())
  }
}

export async function forgetDeletedSecrets({
  store,
  settledTime,
}: Pick<ServiceContext, 'store' | 'settledTime'>): Promise<void> {
  await store.secrets.deleteOrphans('cred:', (await settledTime()) - KEPT_AFTER_DELETION_MS)
}

export function secretsOf(config: ConfigOverrides): Secrets {
  const found = SETTING_SECRETS.map((secret): [string, SecretValue] => [secret.name, secretIn(config, secret)])
  return Object.fromEntries(found.filter((entry): entry is [string, string] => typeof entry[1] === 'string'))
}

export function hasSecrets(config: ConfigOverrides): boolean {
  return !isEmpty(secretsOf(config))
}

/** Keeps a password of null: it stops the inheritance, and reveals nothing. */
export function withoutSecrets(config: ConfigOverrides): ConfigOverrides {
  return mapSecrets(config, SETTING_SECRETS, (value) => (value === null ? null : undefined))
}

/** Values in the record itself have priority, including null. */
export function withSecrets(config: ConfigOverrides, secrets: Secrets): ConfigOverrides {
  return mapSecrets(config, SETTING_SECRETS, (value, { name }) => (value === undefined ? secrets[name] : value))
}

function isEmpty(secrets: Secrets): boolean {
  return SETTING_SECRETS.every(({ name }) => secrets[name] === undefined)
}
