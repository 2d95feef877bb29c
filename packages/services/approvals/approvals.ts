import { z } from 'zod'
import type { EntityType } from '#core-model/base'
import { canonicalJson } from '#core-model/canonical-json'
import { same } from '#core-model/policy/policy'
import type { Entity } from '#core-model/records/entities'
import { contentOf, textHash } from '#core-model/records/stamps'
import type { Store } from '#store/store'

// What others can change acts on this computer only as the person has approved it. Each approved record has a row of its
// own, and so has each record that was changed here, which tells whether somebody else has changed it since.

/** JSON values that are stored on this device only. */
export interface DeviceMeta {
  get(key: string): Promise<unknown>
  set(key: string, value: unknown): Promise<void>
}

export function deviceMeta({ meta }: Pick<Store, 'meta'>): DeviceMeta {
  return {
    // An import or a restore takes seconds, and connecting reads such values.
    get: (key) => meta.peek(`device.${key}`),
    set: (key, value) => meta.set(`device.${key}`, value),
  }
}

/** Those that decide what a host, a snippet or a forwarding rule does. */
export const APPROVED_TYPES: ReadonlySet<EntityType> = new Set([
  'host',
  'group',
  'snippet',
  'identity',
  'key',
  'known_host',
  'port_forward_rule',
])

/** Profiles from an earlier version may lack fields. */
export const Profile = z.record(
  z.string(),
  z.union([z.string(), z.number(), z.boolean(), z.array(z.string()), z.null()]),
)
export type Profile = z.infer<typeof Profile>
export type ProfileValue = Profile[string]

export const Approval = z.object({
  /** What the person has approved. */
  profile: Profile,
  /** The origin of each record that the profile was built from, by id. */
  origins: z.record(z.string(), z.string()),
})
export type Approval = z.infer<typeof Approval>

const OwnEdits = z.object({
  /** Only the person and this device have changed the record from here to `version`. */
  origin: z.string(),
  version: z.string(),
  /** The origins of records that the person has since made it refer to, by id. */
  chosen: z.record(z.string(), z.string()).optional(),
})
type OwnEdits = z.infer<typeof OwnEdits>

/** The origin of a record that nobody else has ever changed. */
export const MADE_HERE = ''

export const approvalKey = (id: string) => `approval.${id}`
const ownEditsKey = (id: string) => `ownEdits.${id}`

/** Those of deleted hosts stay: one that comes back with another address must not count as new. */
export async function forgetDeleted({ meta }: Pick<Store, 'meta'>): Promise<void> {
  for (const prefix of [approvalKey(''), ownEditsKey('')]) await meta.deleteOrphans(`device.${prefix}`, 'host')
}

/** Changing these changes neither where a record leads nor what it does. */
const INERT = [
  // Signing in or out replaces the vault around a record.
  'vaultId',
  'createdAt',
  'updatedAt',
  'name',
  'notes',
  'description',
  'packageId',
  'tagIds',
  'comment',
  'password',
  'passphrase',
  'osId',
  'osVersion',
  'osLike',
  'osName',
  'osArch',
  'cloudRef',
  'cloudSync',
]

/** Identifies what a record does, whatever it is called. The host itself checks its logins. */
export function versionOf(record: Entity): string {
  const content = contentOf(record)
  for (const field of INERT) delete content[field]
  // A forwarding rule is approved by its name, too.
  if (record.type !== 'port_forward_rule') delete content['label']
  if ('config' in record) {
    const { proxy } = record.config
    content['config'] = { ...record.config, password: undefined, proxy: proxy && { ...proxy, password: undefined } }
  }
  return textHash(canonicalJson(content))
}

export async function ownEditsOf(meta: DeviceMeta, record: Entity, version = versionOf(record)): Promise<OwnEdits> {
  const { data: own } = OwnEdits.safeParse(await meta.get(ownEditsKey(record.id)))
  return own?.version === version ? own : { origin: version, version }
}

/** Identifies the last version that came from elsewhere. It stays the same while only this device changes the record. */
export async function originOf(meta: DeviceMeta, record: Entity): Promise<string> {
  return (await ownEditsOf(meta, record)).origin
}

export function noteOwnEdits(meta: DeviceMeta, id: string, edits: OwnEdits): Promise<void> {
  return meta.set(ownEditsKey(id), edits)
}

export interface Review {
  /** What acts now. It becomes the approved one with `approve`. */
  now: Approval
  /** Undefined if the person has approved nothing yet. */
  approved: Approval | undefined
  /** The newest of the records that somebody else has changed since. */
  foreign: Entity | undefined
}

/** `sources` are the records that the profile was built from. */
export async function review(
  meta: DeviceMeta,
  id: string,
  profile: Profile,
  sources: Iterable<Entity>,
): Promise<Review> {
  const approved = await approvalOf(meta, id)
  // Those of records that are missing now stay, in case they come back.
  const origins = { ...approved?.origins }
  const chosen = new Map<string, string>()
  const records = [...sources]
  for (const record of records) {
    const own = await ownEditsOf(meta, record)
    origins[record.id] = own.origin
    for (const choice of Object.entries(own.chosen ?? {})) chosen.set(...choice)
  }
  const isForeign = ({ id: source }: Entity) =>
    ![MADE_HERE, approved?.origins[source], chosen.get(source)].includes(origins[source])
  const [foreign] = records.filter(isForeign).sort((a, b) => b.updatedAt - a.updatedAt)
  return { now: { profile, origins }, approved, foreign }
}

export function changedFields({ now, approved }: Review): string[] {
  const before = approved?.profile ?? {}
  const names = new Set([...Object.keys(before), ...Object.keys(now.profile)])
  return [...names].filter((name) => !same(before[name], now.profile[name]))
}

export async function approvalOf(meta: DeviceMeta, id: string): Promise<Approval | undefined> {
  return Approval.safeParse(await meta.get(approvalKey(id))).data
}

export function approve(meta: DeviceMeta, id: string, approval: Approval): Promise<void> {
  return meta.set(approvalKey(id), approval)
}
