import { canonicalJson } from '#core-model/canonical-json'
import type { Host } from '#core-model/hosts/hosts'
import type { Entity } from '#core-model/records/entities'
import { contentOf } from '#core-model/records/stamps'
import type { SyncedSettings } from '#core-model/settings/synced-settings'

const CONFLICT_SUFFIX = ' (conflict)'
const NAME_MAX_LENGTH = 256

/** Types that people write by hand. The version that loses a conflict is kept as a copy. */
const COPIED_TYPES = ['host', 'snippet', 'identity', 'port_forward_rule', 'workspace_template', 'group'] as const
type Copied = Extract<Entity, { type: (typeof COPIED_TYPES)[number] }>

export function isCopiedInConflict(entity: Entity): entity is Copied {
  return COPIED_TYPES.some((type) => type === entity.type)
}

export function makeConflictCopy(entity: Copied, id: string, now: number): Copied {
  const named = (name: string) => name.slice(0, NAME_MAX_LENGTH - CONFLICT_SUFFIX.length) + CONFLICT_SUFFIX
  const copy = { ...entity, id, createdAt: now, updatedAt: now }
  return 'label' in copy ? { ...copy, label: named(copy.label) } : { ...copy, name: named(copy.name) }
}

/** Fields that a device detects when it connects to a host. */
const NOT_WRITTEN = ['osId', 'osVersion', 'osLike', 'osName', 'osArch', 'updatedAt'] satisfies (keyof Host)[]

/** Whether a person has written the same in both versions, so that no copy is needed. */
export function isSameWriting(one: Entity, other: Entity): boolean {
  const without = Object.fromEntries(NOT_WRITTEN.map((name) => [name, undefined]))
  return isSameContent({ ...one, ...without }, { ...other, ...without })
}

/** Whether two versions have the same content, whoever pushed them and how often. */
export function isSameContent(one: Entity, other: Entity): boolean {
  return canonicalJson(contentOf(one)) === canonicalJson(contentOf(other))
}

/**
 * The server's values win, and values that only this device has are added. For what devices tell each other about their
 * teams, both sides are kept.
 */
export function mergeSyncedSettings(local: SyncedSettings, server: SyncedSettings): SyncedSettings {
  const merged = { ...server, values: { ...local.values, ...server.values } }
  if (!local.teamHeads && !server.teamHeads) return merged
  const teamHeads = { ...local.teamHeads }
  for (const [teamId, head] of Object.entries(server.teamHeads ?? {}))
    if (head.epoch >= (teamHeads[teamId]?.epoch ?? 0)) teamHeads[teamId] = head
  const ownerDevices = { ...local.ownerDevices }
  for (const [deviceId, device] of Object.entries(server.ownerDevices ?? {}))
    if (device.at >= (ownerDevices[deviceId]?.at ?? 0)) ownerDevices[deviceId] = device
  const resolvedProposals = { ...local.resolvedProposals, ...server.resolvedProposals }
  return {
    ...merged,
    teamHeads,
    ...(Object.keys(ownerDevices).length > 0 && { ownerDevices }),
    ...(Object.keys(resolvedProposals).length > 0 && { resolvedProposals }),
  }
}
