import { isSharedVault } from '#core-model/records/approvals'
import { type Entity, parseStored, type Vault } from '#core-model/records/entities'
import type { Tag } from '#core-model/hosts/hosts'
import { newId } from '#core-model/ids'
import { idFromText } from '#core-model/records/stamps'
import { tagKey } from '#core-model/records/tags'
import { isEditable } from '#core-model/records/rights'
import { visibleVaults } from '../vaults/vault-rules.ts'
import { idsWith } from '#store/claim-ids'
import { LocalIds, type RecordKey } from '#store/local-ids'
import { mapInSlices, yieldIfOverdue } from '#store/time-slice'
import type { EntityService } from '../context.ts'
import { remap } from '../copy/remap.ts'
import { getPersonalVault } from '../vaults/personal-vault.ts'
import type { BackupPayload } from './payload.ts'

export interface Placement {
  /** The records to write, each already assigned to its target vault. */
  targets: Entity[]
  /** Their ids in the backup. Those that another vault has here differ from the ids of the targets. */
  claims: RecordKey[]
  /** The ids of those that other people could have written. */
  foreignIds: Set<string>
  /** The number of records that belong to a team without a vault on this device. */
  refused: number
  /** Records that this version cannot read. */
  unreadable: { type: string; id: string }[]
}

/**
 * Assigns the records of a backup to vaults of this profile: their own vault if it is writable, otherwise the personal
 * one. `isProven`: whether the content of a vault that only this person can write comes from there.
 */
export async function place(
  entities: EntityService,
  payload: BackupPayload,
  isProven: (vault: Vault) => boolean,
): Promise<Placement> {
  const personal = await getPersonalVault(entities.context)
  const writable = (await visibleVaults(entities.context)).filter(isEditable)
  const placement: Placement = { targets: [], claims: [], foreignIds: new Set(), refused: 0, unreadable: [] }
  for (const { vault, entities: records } of payload.vaults) {
    const here = writable.find(({ id }) => id === vault.id)
    if (!here && staysInTeam(vault)) {
      placement.refused += records.length
      continue
    }
    const vaultId = here?.id ?? personal.id
    const restored: Entity[] = []
    const unreadable: Placement['unreadable'] = []
    for (const record of records) {
      await yieldIfOverdue()
      const { data } = parseStored(record)
      if (!data) unreadable.push({ type: String(Object(record).type), id: String(Object(record).id) })
      else if (isRestorable(data) && (data.type !== 'synced_settings' || vaultId === personal.id))
        restored.push({ ...data, vaultId })
    }
    // Several vaults of the backup may become one, and have had records with the same id.
    const taken = new Set(placement.claims.flatMap((claim) => (claim.vaultId === vaultId ? claim.id : [])))
    const apart = new LocalIds(
      restored.flatMap(({ id }) => (taken.has(id) ? { vaultId, id, localId: idFromText(`${vault.id} ${id}`) } : [])),
    )
    const claims = restored.map(({ id }) => ({ vaultId, id: apart.local(vaultId, id) }))
    const ids = await idsWith(entities.context.store, claims)
    let targets = await mapInSlices(restored, (record) => ids.toLocal(apart.toLocal(record)))
    placement.claims = placement.claims.concat(claims)
    for (const { type, id } of unreadable) placement.unreadable.push({ type, id: ids.local(vaultId, id) })
    const isStrange = !here || (!isSharedVault(here) && !isProven(vault))
    if (isStrange) targets = await selfContained(entities, targets, isSharedVault(vault))
    if (isStrange || isSharedVault(here)) for (const { id } of targets) placement.foreignIds.add(id)
    placement.targets = placement.targets.concat(targets)
  }
  return { ...placement, targets: mergeTags(placement.targets, await entities.listAll('tag')) }
}

/**
 * Backups do not contain the chunks of session logs, without which a log is useless. The recorded heads of teams detect
 * a dishonest server, so they must never be set back.
 */
export function isRestorable(record: Readonly<Entity>): boolean {
  return record.type !== 'session_log' && !(record.type === 'synced_settings' && record.teamHeads)
}

/** Nobody but the owner may take the records of a team elsewhere. */
export const staysInTeam = ({ kind, permission }: Vault): boolean => kind === 'team' && permission !== 'owner'

/**
 * For records that other people may have written. A reference to a personal login had no effect in their vault. In the
 * personal vault, it would send that password to an address that they chose. Their login for a host that is here would
 * replace the person's own.
 */
async function selfContained(entities: EntityService, records: Entity[], isShared: boolean): Promise<Entity[]> {
  const ownIds = new Map(records.map(({ id }) => [id, id]))
  const contained: Entity[] = []
  for (const record of records) {
    if (record.type === 'personal_credential' && (isShared || (await entities.get(record.targetHostId)))) continue
    contained.push(remap(record, ownIds, null))
  }
  return contained
}

/** Tag names are unique within a vault, so a tag is replaced by an existing one with the same name. */
export function mergeTags(targets: Entity[], stored: readonly Tag[]): Entity[] {
  const nameOf = ({ vaultId, name }: Tag) => `${vaultId} ${tagKey(name)}`
  const tags = targets.filter((record) => record.type === 'tag')
  const names = new Set(tags.map(nameOf))
  const idsByName = new Map(stored.filter((tag) => names.has(nameOf(tag))).map((tag) => [nameOf(tag), tag.id]))
  const taken = new Set(idsByName.values())
  for (const tag of tags)
    if (!idsByName.has(nameOf(tag))) idsByName.set(nameOf(tag), taken.has(tag.id) ? newId() : tag.id)

  const newIds = new Map(tags.map((tag) => [tag.id, idsByName.get(nameOf(tag))!]))
  const merged = (ids: string[]) => [...new Set(ids.map((id) => newIds.get(id) ?? id))]
  const pending = new Set(newIds.values())
  return targets.flatMap((record): Entity | [] => {
    if (record.type === 'host' && record.tagIds.some((id) => newIds.get(id) !== id))
      return { ...record, tagIds: merged(record.tagIds) }
    if (record.type === 'snippet' && record.targetTagRule)
      return { ...record, targetTagRule: { ...record.targetTagRule, tagIds: merged(record.targetTagRule.tagIds) } }
    if (record.type !== 'tag') return record
    const id = newIds.get(record.id)!
    return pending.delete(id) ? { ...record, id } : []
  })
}
