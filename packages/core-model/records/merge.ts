import { type SyncedSettings, SyncedSettingsPatch } from '../settings/synced-settings.ts'
import { isCopiedInConflict } from './conflicts.ts'
import { Entity } from './entities.ts'
import { Merge, membersOf, mergeContent } from './merge-fields.ts'
import { RECORD_FIELDS } from './record-fields.ts'
import { contentOf } from './stamps.ts'

/**
 * Merges the edits of two devices: what only one of them has changed since `base` is taken from it. If both have changed
 * the same field, a person has to choose, and the result is undefined. Of a record that is not copied for that, their
 * version of the field is taken, so that at least no other edit is lost.
 */
export function mergeEdits(base: Entity | undefined, ours: Entity, theirs: Entity): Entity | undefined {
  if (ours.type === 'synced_settings' && theirs.type === 'synced_settings')
    return mergeSyncedSettings(base?.type === 'synced_settings' ? base : undefined, ours, theirs)
  if (!base) return undefined
  const { merged, hasConflict } = mergeFields(base, ours, theirs)
  return hasConflict && isCopiedInConflict(ours) ? undefined : merged
}

/**
 * As `mergeEdits`, but where both have changed the same field, the result has their version of it. The result is undefined if
 * the two edits make no valid record together.
 */
export function mergeFields(
  base: object,
  ours: Entity,
  theirs: Entity,
): { merged: Entity | undefined; hasConflict: boolean } {
  const { merged, hasConflict } = mergeContent(base, ours, theirs)
  const whole = Object.assign({}, theirs, merged, { updatedAt: Math.max(ours.updatedAt, theirs.updatedAt) + 1 })
  for (const name in contentOf(theirs)) if (!(name in merged)) Reflect.deleteProperty(whole, name)
  return { merged: Entity.safeParse(whole).success ? whole : undefined, hasConflict }
}

export function mergeSyncedSettings(
  base: SyncedSettings | undefined,
  ours: SyncedSettings,
  theirs: SyncedSettings,
): SyncedSettings {
  const values = new Merge().record(
    base?.values ?? {},
    ours.values,
    theirs.values,
    membersOf(RECORD_FIELDS.synced_settings.values),
  )
  // Two lists may be too long together.
  const { error } = SyncedSettingsPatch.safeParse(values)
  const tooLong = new Set(error?.issues.map(({ path }) => path[0]))
  const valid = Object.entries(values).filter(([name]) => !tooLong.has(name))
  const kept = Object.entries(theirs.values).filter(([name]) => tooLong.has(name))
  const merged: SyncedSettings = { ...theirs, values: Object.fromEntries([...valid, ...kept]) }
  if (!ours.teamHeads && !theirs.teamHeads) return merged
  // For what devices tell each other about their teams, both sides are kept.
  const teamHeads = { ...ours.teamHeads }
  for (const [teamId, head] of Object.entries(theirs.teamHeads ?? {}))
    if (head.epoch >= (teamHeads[teamId]?.epoch ?? 0)) teamHeads[teamId] = head
  const ownerDevices = { ...ours.ownerDevices }
  for (const [deviceId, device] of Object.entries(theirs.ownerDevices ?? {}))
    if (device.at >= (ownerDevices[deviceId]?.at ?? 0)) ownerDevices[deviceId] = device
  const resolvedProposals = { ...ours.resolvedProposals, ...theirs.resolvedProposals }
  return {
    ...merged,
    teamHeads,
    ...(Object.keys(ownerDevices).length > 0 && { ownerDevices }),
    ...(Object.keys(resolvedProposals).length > 0 && { resolvedProposals }),
  }
}
