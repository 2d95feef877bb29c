/*
 * Reads, saves, copies and deletes the records of vaults, and keeps the secrets of credentials
 * apart from them where a policy asks for it. Reads merge those secrets back in. A write called
 * outside a transaction opens one and calls itself again on an inner instance bound to that
 * transaction's store, so its checks, record and secrets go through the same store. Stamps of
 * approved saves are gathered on the way and noted when the outermost transaction ends.
 */
import type { EntityType } from '#core-model/base'
import { cutText } from '#core-model/text/cut-text'
import { Entity, type Vault } from '#core-model/records/entities'
import { VelmarchError } from '#core-model/errors'
import { newId } from '#core-model/ids'
import { isSharedVault } from '#core-model/records/approvals'
import { entityStamp, OWN_WRITES_META, STAMPED_TYPES } from '#core-model/records/stamps'
import { isRecord } from '#crypto/envelope'
import { assertWritable, getVault, heldVaultIds, validationError, withoutHeld } from './vault-rules.ts'
import type { Store } from '#store/store'
import { yieldIfOverdue } from '#store/time-slice'
import type { RecordOf, StoredRecord } from '#store/types'
import { cloudCredentialSecretNames } from './cloud-secrets.ts'
import type { EntityService, SaveOptions, ServiceContext } from './context.ts'
import { CREDENTIAL_TYPES, credentialPolicyActive, isBoundToDevice } from './credential-policy.ts'
import { type CredentialSecrets, secretsOf, withoutSecrets } from './credential-secrets.ts'
import { dependantsIn, outlivingRecords, ownerIdOf } from './dependants.ts'
import { validateDomain } from './domain-checks.ts'

export function createEntityService(context: ServiceContext, secrets: CredentialSecrets): EntityService {
  return new Entities(context, secrets)
}

const COPY_SUFFIX = ' (copy)'

/** The versions of the records that the person has saved in a transaction. */
type Approved = Map<string, string>

/**
 * The same class serves inside and outside a transaction. Whether `#approved` is set tells the two
 * apart, even while the map is still empty.
 */
class Entities implements EntityService {
  readonly context: ServiceContext
  readonly #secrets: CredentialSecrets
  /** Set only within a transaction. */
  readonly #approved: Approved | undefined

  constructor(context: ServiceContext, secrets: CredentialSecrets, approved?: Approved) {
    this.context = context
    this.#secrets = secrets
    this.#approved = approved
  }

  /**
   * Without a vault, or with an empty id, this covers all vaults. Records of held vaults are left
   * out.
   */
  async list<Type extends EntityType>(type: Type, vaultId?: string): Promise<RecordOf<Type>[]> {
    const records = await this.context.store.listItems({ type, ...(vaultId && { vaultId }) })
    return this.#secrets.mergeAll(await withoutHeld(this.context, records))
  }

  /**
   * Unlike `list`, this does not leave out a held vault; the caller names the vault and gets its
   * records either way.
   */
  async listOf<Type extends EntityType>({ id: vaultId }: Pick<Vault, 'id'>, type: Type): Promise<RecordOf<Type>[]> {
    return this.#secrets.mergeAll(await this.context.store.listItems({ type, vaultId }))
  }

  /**
   * A record in a held vault looks the same as a missing one, so `require` reports it as not found
   * too.
   */
  async get(id: string): Promise<StoredRecord | undefined> {
    const held = await heldVaultIds(this.context)
    const record = await this.context.store.getItem(id)
    return record && !held.has(record.vaultId) ? this.#secrets.merge(record) : undefined
  }

  async require(id: string): Promise<StoredRecord> {
    const record = await this.get(id)
    if (!record) throw new VelmarchError('NOT_FOUND', `No entity ${id}`)
    return record
  }

  async save<Saved extends Entity>(record: Saved, options: SaveOptions = {}): Promise<RecordOf<Saved['type']>> {
    const approved = this.#approved
    if (!approved) return this.transaction((inner) => inner.save(record, options))

    const { context } = this
    const { store } = context
    const entity = parseEntity(record)
    const { id, type } = entity
    const vault = await getVault(context, entity.vaultId)
    assertWritable(vault)
    // Read from the store directly and not through `get`, so that an id already used in a held
    // vault is noticed as well.
    const stored = await store.getItem(id)
    if (stored && stored.type !== type) throw validationError(`Entity ${id} is a ${stored.type}, not a ${type}`)
    if (stored && stored.vaultId !== vault.id) throw validationError('Changing an entity vault requires move()', { id })
    await validateDomain(store, { entity, vault, stored })

    // Without `touch`, the record keeps the times it came with. Otherwise a stored `updatedAt` of
    // 1000 and a clock at 900 give 1001.
    if (options.touch ?? true) {
      entity.createdAt = stored?.createdAt ?? entity.createdAt
      // Increases even if the clock stands still or is set back.
      entity.updatedAt = Math.max(context.clock(), stored ? stored.updatedAt + 1 : 0)
    }
    // The option can only add to the rule: `localOnly: false` still lets `#staysOnDevice` decide.
    const localOnly = options.localOnly || (await this.#staysOnDevice(entity, vault, stored))
    if ('config' in entity) {
      // While the policy is active, the secrets are taken out of `config` before the record is
      // stored, and must be copied first. Otherwise they stay in the record, and the empty set
      // removes any that were kept apart earlier.
      const keepsSecrets = credentialPolicyActive(context, vault)
      await this.#secrets.replace(id, keepsSecrets ? secretsOf(entity.config) : {})
      if (keepsSecrets) entity.config = withoutSecrets(entity.config)
    }
    await store.putItem(entity, { localOnly })

    const saved = await this.require(id)
    if (!isOfType<Saved['type']>(saved, type)) throw new TypeError(`${id} was stored as a ${saved.type}`)
    // The stamp is made from the record as read back, after its times have been set. A second save
    // of the same id replaces the first stamp.
    if (options.approve && STAMPED_TYPES.has(type) && isSharedVault(vault)) approved.set(id, entityStamp(saved))
    return saved
  }

  /**
   * Collects everything to be deleted first, and checks that it is writable, before the first
   * change. Ids that are missing or in held vaults are skipped without an error.
   */
  async delete(ids: readonly string[], { cascade = false }: { cascade?: boolean } = {}): Promise<void> {
    if (!this.#approved) return this.transaction((inner) => inner.delete(ids, { cascade }))
    const { context } = this
    const { store } = context
    const dependantsOf = dependantsIn(this)
    const doomed = new Map<string, StoredRecord>()
    for (const id of ids) {
      await yieldIfOverdue()
      const record = await this.get(id)
      if (record) doomed.set(id, record)
    }
    const viewOnly = new Set(
      (await store.listVaults()).filter(({ permission }) => permission === 'view').map(({ id }) => id),
    )
    // The loop also visits the entries that it adds.
    for (const record of doomed.values()) {
      await yieldIfOverdue()
      assertWritable(await getVault(context, record.vaultId))
      // Without `cascade`, the contents of a group or snippet package are not collected;
      // `outlivingRecords` deals with what remains.
      const outlived = !cascade && (record.type === 'group' || record.type === 'snippet_package')
      for (const dependant of outlived ? [] : await dependantsOf(record))
        // Records that others have put into a view-only vault must not prevent the person from deleting their own host.
        if (!viewOnly.has(dependant.vaultId)) doomed.set(dependant.id, dependant)
    }

    // Saved through `save`, so these records pass its checks and get a new `updatedAt`, all before
    // the deletion.
    for (const record of await outlivingRecords(this, doomed)) await this.save(record)
    await store.deleteItems([...doomed.keys()].map((id) => ({ id })))
    // Secrets and log chunks are stored apart from the records, so deleting the items does not
    // cover them.
    for (const { id, type } of doomed.values()) {
      await yieldIfOverdue()
      await this.#secrets.replace(id, {})
      if (type === 'group') for (const name of cloudCredentialSecretNames(id)) await store.secrets.delete(name)
      if (type === 'session_log') await store.logChunks.deleteLog(id)
    }
  }

  /**
   * `require` has merged the secrets in, so the copy has them too. As its id is new, `save` finds
   * no stored version and keeps the `createdAt` given here.
   */
  async duplicate(id: string): Promise<StoredRecord> {
    const { seq: _seq, updatedBy: _updatedBy, ...source } = await this.require(id)
    return this.save({ ...copyOf(source), id: newId(), createdAt: this.context.clock() })
  }

  /**
   * The body must use the service passed to it, which is bound to the transaction. If the body
   * throws, its stamps are dropped.
   */
  transaction<Result>(body: (entities: EntityService) => Promise<Result>): Promise<Result> {
    return this.#secrets.transaction(async (store, secrets) => {
      const approved: Approved = new Map()
      const result = await body(new Entities({ ...this.context, store }, secrets, approved))
      // A nested transaction hands its stamps to the outer one; only the outermost writes them,
      // with its own store.
      if (this.#approved) for (const [id, stamp] of approved) this.#approved.set(id, stamp)
      else if (approved.size > 0) await noteOwnWrites(store, approved)
      return result
    })
  }

  async #staysOnDevice(entity: Entity, vault: Vault, stored: StoredRecord | undefined): Promise<boolean> {
    if (isBoundToDevice(entity)) return true
    switch (entity.type) {
      case 'group':
      case 'host':
      case 'port_forward_rule': {
        const ownerId = ownerIdOf(entity)
        const owner = ownerId === null ? undefined : await this.context.store.getItem(ownerId)
        // Once on this device, such a record stays there even if its owner changes. A new host in
        // a group that is `localOnly` becomes `localOnly` as well.
        return stored?.localOnly || owner?.localOnly || false
      }
      default:
        // The stored version is not asked here, so a credential stays on the device only as long
        // as the policy is active when it is saved.
        return CREDENTIAL_TYPES.has(entity.type) && credentialPolicyActive(this.context, vault)
    }
  }
}

function parseEntity(record: Entity): Entity {
  const { success, data, error } = Entity.safeParse(record)
  if (!success) throw validationError('Invalid entity', { issues: error.issues })
  return data
}

/** Creates a copy with a distinguishable name, which does not conflict with its source. */
function copyOf(source: Entity): Entity {
  // The name is cut to make room for the 7 characters of the suffix: with a limit of 64, at most
  // 57 of the original remain.
  const name = (text: string, max = 256) => `${cutText(text, max - COPY_SUFFIX.length)}${COPY_SUFFIX}`
  switch (source.type) {
    case 'host':
    case 'identity':
    case 'key':
      return { ...source, label: name(source.label) }
    case 'port_forward_rule':
      // The copy would listen on the same port.
      return { ...source, label: name(source.label), autoStart: 'none' }
    case 'group':
    case 'snippet':
    case 'snippet_package':
    case 'workspace_template':
      return { ...source, name: name(source.name) }
    case 'tag':
      return { ...source, name: name(source.name, 64) }
    default:
      return source
  }
}

function isOfType<Type extends EntityType>(record: StoredRecord, type: EntityType): record is RecordOf<Type> {
  return record.type === type
}

/**
 * Adds to the stamps noted earlier, replacing those with the same id. A stored value that is not a
 * record counts as empty.
 */
async function noteOwnWrites({ meta }: Store, approved: Approved): Promise<void> {
  const key = `device.${OWN_WRITES_META}`
  const stamps = await meta.get(key)
  await meta.set(key, { ...(isRecord(stamps) && stamps), ...Object.fromEntries(approved) })
}
