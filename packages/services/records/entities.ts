/*
 * Reads, writes and deletes vault records, keeping the secrets in their configs apart from the
 * store: `save` splits them off where the credential policy is active, and reads merge them back.
 * Apart from `listEvenHeld`, reads leave out records of held vaults. A `save` or `delete` called
 * outside a transaction opens one and repeats itself on an inner instance whose store and secrets
 * belong to it. `delete` first collects the dependants, then saves the records that outlive them
 * through `save`, and only then removes anything. `duplicate` is built from the same `require` and
 * `save`.
 */
import { internalError } from '#core-model/errors'
import { errorWithText } from '#core-model/error-text'
import type { EntityType } from '#core-model/base'
import { isSharedVault } from '#core-model/records/approvals'
import { Entity, type Vault } from '#core-model/records/entities'
import { withNameSuffix } from '#core-model/records/record-name'
import type { ConfigOverrides } from '#core-model/hosts/host-config'
import type { Group, Host } from '#core-model/hosts/hosts'
import { newId } from '#core-model/ids'
import { isEditable } from '#core-model/records/rights'
import { getVault, heldVaultIds, withoutHeld } from '../vaults/vault-rules.ts'
import { assertMay } from '../vaults/vault-policy.ts'
import { yieldIfOverdue } from '#store/time-slice'
import type { SecretName } from '#store/stored-names'
import type { RecordOf, StoredRecord } from '#store/types'
import { cloudCredentialSecretNames } from '../credentials/cloud-secrets.ts'
import { deviceMeta, noteBrought } from '../approvals/approvals.ts'
import { noteOwnEdit } from '../approvals/own-edits.ts'
import type { Author, Deletion, EntityService, SaveOptions, ServiceContext } from '../context.ts'
import { CREDENTIAL_TYPES, credentialPolicyActive, isBoundToDevice } from '../credentials/credential-policy.ts'
import { type CredentialSecrets, secretsOf, withoutSecrets } from '../credentials/credential-secrets.ts'
import { dependantsIn, outlivingRecords, ownerIdOf } from './dependants.ts'
import { validateDomain } from './domain-checks.ts'
import { withHostVaults } from '../hosts/host-vaults.ts'
import { routeLeftBehind } from '../hosts/inherited-route.ts'

export function createEntityService(context: ServiceContext, secrets: CredentialSecrets): EntityService {
  return new Entities(context, secrets)
}

const COPY_SUFFIX = ' (copy)'

class Entities implements EntityService {
  readonly context: ServiceContext
  readonly #secrets: CredentialSecrets
  readonly #author: Author | undefined
  readonly #isInner: boolean

  /** `isInner` means that the context and the secrets are those of a transaction. */
  constructor(context: ServiceContext, secrets: CredentialSecrets, author?: Author, isInner = false) {
    this.context = context
    this.#secrets = secrets
    this.#author = author
    this.#isInner = isInner
  }

  /**
   * Returns a new instance, so the one it is called on keeps its own author. `isInner` is carried
   * over: within a transaction, the result still works on that transaction's store.
   */
  by(author: Author): EntityService {
    return new Entities(this.context, this.#secrets, author, this.#isInner)
  }

  async list<Type extends EntityType>(type: Type, vaultId: string): Promise<RecordOf<Type>[]> {
    return this.#listed(await this.context.store.listItems({ type, vaultId }))
  }

  async listAll<Type extends EntityType>(type: Type): Promise<RecordOf<Type>[]> {
    return this.#listed(await this.context.store.listItems({ type }))
  }

  /**
   * Filters what `get` returns. A missing id, a held vault, another vault and another type
   * therefore all give undefined, and the caller cannot tell them apart.
   */
  async find<Type extends EntityType>(
    type: Type,
    id: string | null | undefined,
    vaultId: string,
  ): Promise<RecordOf<Type> | undefined> {
    const record = id ? await this.get(id) : undefined
    return record?.vaultId === vaultId && isOfType<Type>(record, type) ? record : undefined
  }

  async listEvenHeld<Type extends EntityType>(type: Type, vaultId: string): Promise<RecordOf<Type>[]> {
    return this.#secrets.mergeAll(await this.context.store.listItems({ type, vaultId }))
  }

  async get(id: string): Promise<StoredRecord | undefined> {
    // Whoever reads thousands one after another would otherwise hold up everything else: most are in memory.
    await yieldIfOverdue()
    const held = await heldVaultIds(this.context)
    const record = await this.context.store.getItem(id)
    // A record in a held vault looks like a missing one, so `require` throws NOT_FOUND_record for
    // it as well.
    return record && !held.has(record.vaultId) ? this.#secrets.merge(record) : undefined
  }

  async require(id: string): Promise<StoredRecord> {
    const record = await this.get(id)
    if (!record) throw errorWithText('NOT_FOUND_record', { id })
    return record
  }

  async save<Saved extends Entity>(record: Saved, options: SaveOptions = {}): Promise<RecordOf<Saved['type']>> {
    // The inner instance has `#isInner` set, so this repeats once at most. `transaction` passes
    // the author on.
    if (!this.#isInner) return this.transaction((inner) => inner.save(record, options))

    const { context } = this
    const { store } = context
    const entity = parseEntity(record)
    const { id, type } = entity
    const vault = await getVault(context, entity.vaultId)
    const stored = await store.getItem(id)
    // With `mayWait`, the right to edit is checked even if nothing is stored under the id yet.
    assertMay(context, stored || options.mayWait ? 'edit' : 'add', entity, vault)
    if (stored && stored.type !== type)
      throw internalError('VALIDATION', `Entity ${id} is a ${stored.type}, not a ${type}`)
    if (stored && stored.vaultId !== vault.id)
      throw internalError('VALIDATION', 'Changing an entity vault requires move()', { id })
    const { verbatim = false } = options
    // A `verbatim` record keeps the caller's timestamps, route and host vaults. `delete` uses this
    // for the records that it leaves behind.
    await validateDomain(store, { entity, vault, stored, keepsMissing: verbatim })

    if (!verbatim) {
      // An edit cannot change the time of creation, as the stored one wins. A new record keeps the
      // caller's value, which `duplicate` relies on.
      entity.createdAt = stored?.createdAt ?? entity.createdAt
      entity.updatedAt = this.#timeAfter(stored)
      // Must run before `putItem`: it compares the new parent group with the one still in the
      // store, and afterwards the two would be equal.
      if ('config' in entity) entity.config = { ...entity.config, ...(await this.#routeLeftBehind(entity)) }
    }
    // Merged before `replace` below overwrites the old secrets, because the notes at the end need
    // the complete earlier state.
    const before = stored && this.#secrets.merge(stored)
    const localOnly = !isEditable(vault) || options.localOnly || (await this.#staysOnDevice(entity, vault, stored))
    if ('config' in entity) {
      // With the policy active, the secrets go to their own place and the config is stored without
      // them; they must be taken out before the config is stripped. Otherwise the config is stored
      // whole, and the empty set replaces whatever an earlier save kept separately.
      const keepsSecrets = credentialPolicyActive(context, vault)
      await this.#secrets.replace(id, keepsSecrets ? secretsOf(entity.config) : {})
      if (keepsSecrets) entity.config = withoutSecrets(entity.config)
    }
    await store.putItem(verbatim ? entity : await withHostVaults(store, entity), { localOnly })

    // Reads the record back, so that the result has its secrets merged in again, as from `get`.
    const saved = await this.require(id)
    if (!isOfType<Saved['type']>(saved, type)) throw new TypeError(`${id} was stored as a ${saved.type}`)
    // With an author, the save is noted as that person's own edit. Without one, a new record is
    // noted only if it is a port forwarding rule, and a change to a stored record is noted
    // whatever its type.
    if (this.#author) await noteOwnEdit(this, saved, { stored: before, vault, ...options })
    else if (stored || type === 'port_forward_rule') await noteBrought(deviceMeta(store), saved, before)
    return saved
  }

  /**
   * Ids that are not found are skipped without an error. The result holds the deleted records,
   * their whole stored items, the states of changed records before and after, and the cloud
   * secrets of deleted groups.
   */
  async delete(ids: readonly string[], { cascade = false }: { cascade?: boolean } = {}): Promise<Deletion> {
    if (!this.#isInner) return this.transaction((inner) => inner.delete(ids, { cascade }))
    const { context } = this
    const { store } = context
    const dependantsOf = dependantsIn(this)
    // Keyed by id, so a record reached along two paths is deleted once. Setting an existing key
    // does not queue another visit, which also ends the loop if records depend on each other in a
    // circle.
    const doomed = new Map<string, StoredRecord>()
    for (const id of ids) {
      await yieldIfOverdue()
      const record = await this.get(id)
      if (record) doomed.set(id, record)
    }
    // The loop also visits the entries that it adds.
    for (const record of doomed.values()) {
      await yieldIfOverdue()
      // Dependants are checked too, and before the first write: one record that may not be deleted
      // stops the whole call.
      assertMay(context, 'delete', record, await getVault(context, record.vaultId))
      // Without `cascade`, deleting a group or snippet package does not take its dependants along.
      // Deleting a host takes them in either case.
      const outlived = !cascade && (record.type === 'group' || record.type === 'snippet_package')
      for (const dependant of outlived ? [] : await dependantsOf(record)) doomed.set(dependant.id, dependant)
    }

    const changed = []
    // The survivors are saved while the doomed records are still stored, so that the route they
    // inherited from a deleted group can still be looked up.
    for (const record of await outlivingRecords(this, doomed)) {
      const route = 'config' in record && (await this.#routeLeftBehind(record, { isChosen: false }))
      // Gives the earlier state for the result and for `#timeAfter`. A `verbatim` save does not
      // advance `updatedAt` itself.
      const before = await this.require(record.id)
      const left = { ...record, ...(route && { config: { ...record.config, ...route } }) }
      // A jump host that the group has lost stays missing in the hosts that it leaves behind.
      const after = await this.save({ ...left, updatedAt: this.#timeAfter(before) }, { verbatim: true })
      changed.push({ before, after })
    }
    // The whole items have to be read before `deleteItems`, which leaves nothing to read.
    const whole = new Map<string, Entity>()
    for (const id of doomed.keys()) {
      const item = await store.getWhole(id)
      if (item) whole.set(id, item.entity)
    }
    await store.deleteItems([...doomed.keys()].map((id) => ({ id })))
    const secrets = new Map<SecretName, string>()
    for (const { id, type } of doomed.values()) {
      await yieldIfOverdue()
      await this.#secrets.replace(id, {})
      // Each secret is read before it is deleted, so that the caller gets it back. Names without a
      // value are left out of the result.
      for (const name of type === 'group' ? cloudCredentialSecretNames(id) : []) {
        const secret = await store.secrets.get(name)
        if (secret !== null) secrets.set(name, secret)
        await store.secrets.delete(name)
      }
      if (type === 'session_log') await store.logChunks.deleteLog(id)
    }
    return { deleted: [...doomed.values()], whole, changed, secrets }
  }

  /**
   * Saves the copy of the host first, because the copied logins point to its new id. Of the
   * dependants, only personal credentials are copied; the others stay with the original alone.
   */
  duplicate(id: string): Promise<StoredRecord> {
    return this.transaction(async (inner) => {
      const original = await inner.require(id)
      const createdAt = this.context.clock()
      // These two fields describe the stored original, so they are not handed to the copy.
      const { seq: _seq, updatedBy: _updatedBy, ...source } = original
      const copy = await inner.save({ ...copyOf(source), id: newId(), createdAt }, { copyOf: id })
      for (const login of await dependantsIn(inner)(original))
        if (login.type === 'personal_credential')
          await inner.save({ ...login, id: newId(), createdAt, targetHostId: copy.id })
      return copy
    })
  }

  /**
   * The body must use the instance that it is given. The outer one still refers to the store
   * outside the transaction.
   */
  transaction<Result>(body: (entities: EntityService) => Promise<Result>): Promise<Result> {
    return this.#secrets.transaction((store, secrets) =>
      body(new Entities({ ...this.context, store }, secrets, this.#author, true)),
    )
  }

  /** Increases even if the clock stands still or is set back. */
  #timeAfter(stored: StoredRecord | undefined): number {
    // If the stored time is 1000 and the clock says 900, the result is 1001; if the clock says
    // 5000, it is 5000. The upper bound keeps the number exact.
    return Math.min(Math.max(this.context.clock(), stored ? stored.updatedAt + 1 : 0), Number.MAX_SAFE_INTEGER)
  }

  async #listed<Type extends EntityType>(records: RecordOf<Type>[]): Promise<RecordOf<Type>[]> {
    return this.#secrets.mergeAll(await withoutHeld(this.context, records))
  }

  /**
   * Returns the overrides to add to a config when its record changes parent group. A new record,
   * or one whose parent stays the same, gets none.
   */
  async #routeLeftBehind(moved: Host | Group, options?: { isChosen: boolean }): Promise<ConfigOverrides> {
    const stored = await this.context.store.getItem(moved.id)
    if (!stored || !('config' in stored) || stored.parentGroupId === moved.parentGroupId) return {}
    // The first record keeps the old parent from the store but has the new config laid over it, so
    // fields changed in the same save count.
    return routeLeftBehind(this, { ...stored, config: { ...stored.config, ...moved.config } }, moved, options)
  }

  async #staysOnDevice(entity: Entity, vault: Vault, stored: StoredRecord | undefined): Promise<boolean> {
    if (isBoundToDevice(entity)) return true
    switch (entity.type) {
      case 'group':
      case 'host':
      case 'port_forward_rule': {
        // A record stays local if it already is, or if its owner is. Otherwise it would be sent
        // without the record that it belongs to.
        const ownerId = ownerIdOf(entity)
        const owner = ownerId === null ? undefined : await this.context.store.getItem(ownerId)
        return stored?.localOnly || owner?.localOnly || false
      }
      case 'session_log':
        // A comment must not send what was logged before logs were synced.
        return stored?.localOnly ?? false
      case 'connection_history':
        // The vault's members would learn when the person has connected.
        return isSharedVault(vault) && !this.context.settings()['team.sharePresence']
      default:
        return CREDENTIAL_TYPES.has(entity.type) && credentialPolicyActive(this.context, vault)
    }
  }
}

function parseEntity(record: Entity): Entity {
  const { success, data, error } = Entity.safeParse(record)
  if (!success) throw internalError('VALIDATION', 'Invalid entity', { issues: error.issues })
  return data
}

/** Creates a copy with a distinguishable name, which does not conflict with its source. */
function copyOf(source: Entity): Entity {
  const copy = withNameSuffix(source, COPY_SUFFIX)
  // The copy must not be deleted with the cloud instance.
  if (copy.type === 'host') return { ...copy, cloudRef: undefined }
  // The copy would listen on the same port.
  return copy.type === 'port_forward_rule' ? { ...copy, autoStart: 'none' } : copy
}

/**
 * The compiler does not tie `Type` to the `type` argument, so callers must pass the same one for
 * both.
 */
function isOfType<Type extends EntityType>(record: StoredRecord, type: EntityType): record is RecordOf<Type> {
  return record.type === type
}
