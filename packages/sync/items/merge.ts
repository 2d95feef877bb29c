import { canonicalJson } from '#core-model/canonical-json'
import { Entity } from '#core-model/records/entities'
import { BASE_FIELDS, type FieldRow, RECORD_FIELDS } from '#core-model/records/record-fields'
import { contentOf } from '#core-model/records/stamps'
import { type SyncedSettings, SyncedSettingsPatch } from '#core-model/settings/synced-settings'
import { isRecord } from '#crypto/envelope'
import { isCopiedInConflict } from './conflicts.ts'

type Values = Record<string, unknown>

/**
 * Merges the edits of two devices: what only one of them has changed since `base` is taken from it. If both have changed
 * the same field, a person has to choose, and the result is undefined. Of a record that is not copied for that, their
 * version of the field is taken, so that at least no other edit is lost.
 */
export function mergeEdits(base: Entity | undefined, ours: Entity, theirs: Entity): Entity | undefined {
  if (ours.type === 'synced_settings' && theirs.type === 'synced_settings')
    return mergeSyncedSettings(base?.type === 'synced_settings' ? base : undefined, ours, theirs)
  if (!base) return undefined
  const { merged, hasConflict } = mergeFields(contentOf(base), ours, theirs)
  return hasConflict && isCopiedInConflict(ours) ? undefined : merged
}

/** One record with all that two of the same type say, or undefined if they contradict each other. */
export function combine(ours: Entity, theirs: Entity): Entity | undefined {
  // By these they were recognised, whatever their case.
  const { id, label, address, name } = Object(theirs)
  const named = { label, address, name }
  const known = Object.fromEntries(Object.entries(named).filter(([field]) => field in ours))
  const own = Object.assign({}, ours, known, { id })
  const isEmpty = (value: unknown) => value === null || value === '' || (Array.isArray(value) && value.length === 0)
  // What one of them leaves empty, it has not changed.
  const base = Object.fromEntries(
    Object.entries({ ...contentOf(own), ...contentOf(theirs) }).map(([field, value]) => {
      const [one, other]: unknown[] = [Reflect.get(own, field), Reflect.get(theirs, field)]
      return [field, same(one, other) ? value : [one, other].find(isEmpty)]
    }),
  )
  const { merged, hasConflict } = mergeFields(base, own, theirs)
  return hasConflict ? undefined : merged
}

function mergeFields(base: Values, ours: Entity, theirs: Entity): { merged: Entity | undefined; hasConflict: boolean } {
  const merge = new Merge()
  const rows = rowsIn({ ...BASE_FIELDS, ...RECORD_FIELDS[ours.type] })
  const fields = merge.record(base, contentOf(ours), contentOf(theirs), rows)
  const whole = Object.assign({}, theirs, fields, { updatedAt: Math.max(ours.updatedAt, theirs.updatedAt) + 1 })
  return { merged: Entity.safeParse(whole).success ? whole : undefined, hasConflict: merge.hasConflict }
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

type Rows = (name: string) => FieldRow

/** For members of which the table says nothing, and for fields that only a newer version knows. */
const ALONE: FieldRow = { secret: false, merged: 'alone' }
const rowsIn =
  (rows: Readonly<Record<string, FieldRow>>): Rows =>
  (name) =>
    (Object.hasOwn(rows, name) && rows[name]) || ALONE
const membersOf = (row: FieldRow): Rows =>
  row.merged === 'all members' ? () => row : row.members ? rowsIn(row.members) : () => ALONE

class Merge {
  hasConflict = false

  record(base: Values, ours: Values, theirs: Values, rows: Rows): Values {
    const merged: Values = {}
    const names = new Set([...Object.keys(theirs), ...Object.keys(ours)])
    const wholes = Map.groupBy(names, (name) => (rows(name).merged.startsWith('with ') ? rows(name).merged : name))
    for (const whole of wholes.values()) {
      const different = whole.filter((name) => !same(ours[name], theirs[name]))
      const isTheirs = different.every((name) => same(ours[name], base[name]))
      const isOurs = !isTheirs && different.every((name) => same(theirs[name], base[name]))
      for (const name of whole) {
        const value = isOurs
          ? ours[name]
          : isTheirs
            ? theirs[name]
            : this.#both(rows(name), base[name], ours[name], theirs[name])
        if (value !== undefined) merged[name] = value
      }
    }
    return merged
  }

  /** The value of a field that both sides have changed. */
  #both(row: FieldRow, base: unknown, ours: unknown, theirs: unknown): unknown {
    if (row.merged === 'members' || row.merged === 'all members') {
      const rows = membersOf(row)
      if (Array.isArray(ours) && Array.isArray(theirs))
        return this.#list(Array.isArray(base) ? base : [], ours, theirs, rows)
      if (isPlain(ours) && isPlain(theirs)) return this.record(isPlain(base) ? base : {}, ours, theirs, rows)
    }
    if (row.merged !== 'by devices') this.hasConflict = true
    return theirs
  }

  /** Keeps the order of their list. What we have added follows. */
  #list(base: readonly unknown[], ours: readonly unknown[], theirs: readonly unknown[], rows: Rows): unknown[] {
    const [before, own, other] = [byKey(base), byKey(ours), byKey(theirs)]
    const merged = this.record(before, own, other, rows)
    return [...new Set([...Object.keys(other), ...Object.keys(own)])].flatMap((key) => {
      // An element that one side has removed stays only if the other has changed it.
      return key in merged ? [merged[key]] : []
    })
  }
}

/** The elements of a list by what identifies them, or by themselves. */
function byKey(list: readonly unknown[]): Values {
  // A prefix, so that no key looks like an integer, which objects always list first.
  const keyOf = (element: unknown) =>
    `=${canonicalJson(isPlain(element) ? (element.id ?? element.name ?? element.regex ?? element) : element)}`
  return Object.fromEntries(list.map((element) => [keyOf(element), element]))
}

const isPlain = (value: unknown): value is Values => isRecord(value) && !Array.isArray(value)
const same = (one: unknown, other: unknown): boolean =>
  one === other || (one !== undefined && other !== undefined && canonicalJson(one) === canonicalJson(other))
