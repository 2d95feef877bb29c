import { canonicalJson } from '#core-model/canonical-json'
import { Entity } from '#core-model/records/entities'
import { contentOf } from '#core-model/records/stamps'
import { type SyncedSettings, SyncedSettingsPatch } from '#core-model/settings/synced-settings'
import { isRecord } from '#crypto/envelope'

/** Types whose fields only make sense together, such as the two halves of a key. */
const INDIVISIBLE: ReadonlySet<string> = new Set(['key', 'certificate', 'known_host', 'session_log'])
/** Fields whose members are edited one by one. All others are replaced as a whole. */
const MERGED_MEMBERS: ReadonlySet<string> = new Set(['config', 'tagIds', 'values', 'env'])
/** Fields that a device detects when it connects to a host. A difference is no conflict. */
const DETECTED: ReadonlySet<string> = new Set(['osId', 'osVersion', 'osLike', 'osName', 'osArch'])

type Values = Record<string, unknown>

/**
 * Merges the edits of two devices: what only one of them has changed since `base` is taken from it. Undefined if a
 * person has to choose, since both have changed the same field. For settings, their version is taken then.
 */
export function mergeEdits(base: Entity | undefined, ours: Entity, theirs: Entity): Entity | undefined {
  if (ours.type === 'synced_settings' && theirs.type === 'synced_settings')
    return mergeSyncedSettings(base?.type === 'synced_settings' ? base : undefined, ours, theirs)
  if (!base || INDIVISIBLE.has(ours.type)) return undefined
  const merge = new Merge((name) => MERGED_MEMBERS.has(name))
  const merged = merge.record(contentOf(base), contentOf(ours), contentOf(theirs))
  if (merge.hasConflict) return undefined
  const whole = Object.assign({}, theirs, merged, { updatedAt: Math.max(ours.updatedAt, theirs.updatedAt) + 1 })
  return Entity.safeParse(whole).success ? whole : undefined
}

export function mergeSyncedSettings(
  base: SyncedSettings | undefined,
  ours: SyncedSettings,
  theirs: SyncedSettings,
): SyncedSettings {
  const values = new Merge(() => true).record(base?.values ?? {}, ours.values, theirs.values)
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

class Merge {
  hasConflict = false
  readonly #hasMembers: (name: string) => boolean

  constructor(hasMembers: (name: string) => boolean) {
    this.#hasMembers = hasMembers
  }

  record(base: Values, ours: Values, theirs: Values): Values {
    const merged: Values = {}
    for (const name of new Set([...Object.keys(theirs), ...Object.keys(ours)])) {
      const value = this.#value(name, base[name], ours[name], theirs[name])
      if (value !== undefined) merged[name] = value
    }
    return merged
  }

  #value(name: string, base: unknown, ours: unknown, theirs: unknown): unknown {
    if (same(ours, theirs) || same(ours, base)) return theirs
    if (same(theirs, base)) return ours
    if (this.#hasMembers(name)) {
      if (Array.isArray(ours) && Array.isArray(theirs)) return this.#list(Array.isArray(base) ? base : [], ours, theirs)
      if (isPlain(ours) && isPlain(theirs)) return this.record(isPlain(base) ? base : {}, ours, theirs)
    }
    if (name !== 'updatedAt' && !DETECTED.has(name)) this.hasConflict = true
    return theirs
  }

  /** Keeps the order of their list. What we have added follows. */
  #list(base: readonly unknown[], ours: readonly unknown[], theirs: readonly unknown[]): unknown[] {
    const [before, own, other] = [byKey(base), byKey(ours), byKey(theirs)]
    const merged = this.record(before, own, other)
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
