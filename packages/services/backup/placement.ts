import { isSharedVault } from '#core-model/records/approvals'
import { Entity } from '#core-model/records/entities'
import type { Tag } from '#core-model/hosts/hosts'
import { newId } from '#core-model/ids'
import { tagKey } from '#core-model/records/tags'
import { visibleVaults } from '../vault-rules.ts'
import { yieldIfOverdue } from '#store/time-slice'
import type { EntityService } from '../context.ts'
import { remap } from '../copy/remap.ts'
import { getPersonalVault } from '../personal-vault.ts'
import type { BackupPayload } from './payload.ts'

export interface Placement {
  /** Each as it is to be written, in the vault it goes to. */
  targets: Entity[]
  /** How many records stay in a team that this device has no vault of. */
  refused: number
  /** Records that this build cannot read. */
  unreadable: { type: string; id: string }[]
}

/** Where the records of a backup go in this profile: into their own vault if it can be written, else the personal one. */
export async function place(entities: EntityService, payload: BackupPayload): Promise<Placement> {
  const personal = await getPersonalVault(entities.context)
  const writable = (await visibleVaults(entities.context)).filter(({ permission }) => permission !== 'view')
  const placement: Placement = { targets: [], refused: 0, unreadable: [] }
  for (const { vault, entities: records } of payload.vaults) {
    const isHere = writable.some(({ id }) => id === vault.id)
    if (!isHere && vault.kind === 'team' && vault.permission !== 'owner') {
      placement.refused += records.length
      continue
    }
    const vaultId = isHere ? vault.id : personal.id
    const targets: Entity[] = []
    for (const record of records) {
      await yieldIfOverdue()
      const { data } = Entity.safeParse(record)
      if (!data) placement.unreadable.push({ type: String(Object(record).type), id: String(Object(record).id) })
      else if (isRestorable(data) && (data.type !== 'synced_settings' || vaultId === personal.id))
        targets.push({ ...data, vaultId })
    }
    placement.targets = placement.targets.concat(!isHere && isSharedVault(vault) ? selfContained(targets) : targets)
  }
  return { ...placement, targets: mergeTags(placement.targets, await entities.list('tag')) }
}

/**
 * A session log is nothing without its chunks, which no backup holds. And what a team's chain had reached is how this
 * device finds out a server that lies: it never goes back.
 */
export function isRestorable(record: Readonly<Entity>): boolean {
  return record.type !== 'session_log' && !(record.type === 'synced_settings' && record.teamHeads)
}

/**
 * Others wrote these. A reference to a personal login led nowhere from their vault; in the personal one it would send
 * that password to an address of their choice.
 */
function selfContained(records: Entity[]): Entity[] {
  const ownIds = new Map(records.map(({ id }) => [id, id]))
  return records
    .filter(({ type }) => type !== 'personal_credential')
    .map((record) => ('config' in record || record.type === 'identity' ? remap(record, ownIds, null) : record))
}

/** A vault holds each name once: a tag takes the place of the one that has its name there. */
function mergeTags(targets: Entity[], stored: readonly Tag[]): Entity[] {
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
