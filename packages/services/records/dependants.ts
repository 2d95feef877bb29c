import type { EntityType } from '#core-model/base'
import type { Entity } from '#core-model/records/entities'
import { findIn } from '#core-model/records/vault-records'
import { yieldIfOverdue } from '#store/time-slice'
import type { StoredRecord } from '#store/types'
import type { EntityService } from '../context.ts'
import { getPersonalVault } from '../vaults/personal-vault.ts'

const DEPENDANT_TYPES: { readonly [Type in EntityType]?: readonly EntityType[] } = {
  group: ['group', 'host'],
  snippet_package: ['snippet'],
  key: ['certificate'],
  host: ['port_forward_rule', 'personal_credential'],
}

/** The record that contains this one, or that it belongs to. */
export function ownerIdOf(record: Readonly<Entity>): string | null {
  switch (record.type) {
    case 'group':
    case 'host':
      return record.parentGroupId
    case 'snippet':
      return record.packageId
    case 'certificate':
      return record.keyId
    case 'port_forward_rule':
      return record.hostId
    case 'personal_credential':
      return record.targetHostId
    default:
      return null
  }
}

/**
 * Returns a function that finds the content and the dependants of a record, which are in the same vault, except for the
 * person's own logins. Each type is read once, when it is first needed.
 */
export function dependantsIn(entities: EntityService): (owner: StoredRecord) => Promise<StoredRecord[]> {
  const byOwner = new Map<EntityType, Map<string | null, StoredRecord[]>>()
  const personal = getPersonalVault(entities.context)
  return async (owner) => {
    const found = []
    for (const type of DEPENDANT_TYPES[owner.type] ?? []) {
      const records =
        byOwner.get(type) ?? Map.groupBy<string | null, StoredRecord>(await entities.listAll(type), ownerIdOf)
      byOwner.set(type, records)
      found.push(...(records.get(owner.id) ?? []))
    }
    const { id: personalId } = await personal
    return found.filter(
      ({ type, vaultId }) => vaultId === owner.vaultId || (type === 'personal_credential' && vaultId === personalId),
    )
  }
}

const OUTLIVING_TYPES: { readonly [Type in EntityType]?: readonly EntityType[] } = {
  group: ['group', 'host'],
  tag: ['host'],
  snippet_package: ['snippet'],
}

type Records = ReadonlyMap<string, StoredRecord>

/** The records that remain but have to change after the deletion: they move one level up, or lose a tag. */
export async function outlivingRecords(entities: EntityService, deleted: Records): Promise<StoredRecord[]> {
  const deletedTypes = new Set(deleted.values().map(({ type }) => type))
  const isConcerned = (record: StoredRecord) =>
    [ownerIdOf(record), ...(record.type === 'host' ? record.tagIds : [])].some((id) =>
      findIn(record.vaultId, deleted, id),
    )
  const outliving = []
  for (const type of new Set([...deletedTypes].flatMap((deletedType) => OUTLIVING_TYPES[deletedType] ?? [])))
    for (const record of await entities.listAll(type)) {
      await yieldIfOverdue()
      if (!deleted.has(record.id) && isConcerned(record)) outliving.push(withoutDeleted(record, deleted))
    }
  return outliving
}

function withoutDeleted(record: StoredRecord, deleted: Records): StoredRecord {
  const ownerId = survivingOwner(ownerIdOf(record), deleted)
  switch (record.type) {
    case 'group':
      return { ...record, parentGroupId: ownerId }
    case 'host':
      return { ...record, parentGroupId: ownerId, tagIds: record.tagIds.filter((id) => !deleted.has(id)) }
    case 'snippet':
      return { ...record, packageId: ownerId }
    default:
      return record
  }
}

function survivingOwner(ownerId: string | null, deleted: Records): string | null {
  // Sync can create a cycle if two devices move two groups into each other.
  const passed = new Set<string>()
  while (ownerId !== null) {
    const owner = deleted.get(ownerId)
    if (!owner) return ownerId
    if (passed.has(ownerId)) return null
    passed.add(ownerId)
    ownerId = ownerIdOf(owner)
  }
  return null
}
