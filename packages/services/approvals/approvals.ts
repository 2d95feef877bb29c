import { z } from 'zod'
import { Id, Ts } from '#core-model/base'
import { canonicalJson, isSame } from '#core-model/canonical-json'
import type { Entity } from '#core-model/records/entities'
import { mapSecrets, SETTING_SECRETS } from '#core-model/records/entity-secrets'
import { BASE_FIELDS, RECORD_FIELDS, SETTINGS } from '#core-model/records/record-fields'
import { typesThat } from '#core-model/records/record-types'
import { textHash } from '#core-model/records/stamps'
import type { Store } from '#store/store'
import type { DeviceValueName } from '#store/stored-names'

// What others can change acts on this computer only as the person has approved it. Each approved record has a row of its
// own, and so has each record that was changed here, which tells whether somebody else has changed it since.

/** JSON values that are stored on this device only. */
export interface DeviceMeta {
  get(key: DeviceValueName): Promise<unknown>
  set(key: DeviceValueName, value: unknown): Promise<void>
}

export function deviceMeta({ meta }: Pick<Store, 'meta'>): DeviceMeta {
  return {
    // An import or a restore takes seconds, and connecting reads such values.
    get: (key) => meta.peek(`device.${key}`),
    set: (key, value) => meta.set(`device.${key}`, value),
  }
}

export const APPROVED_TYPES = typesThat('isApproved')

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

const Writing = z.object({ updatedBy: Id.optional(), updatedAt: Ts, dirty: z.boolean().optional() })
/** When and by whom a version was written. The record itself names whoever has written its latest version. */
export type Writing = z.infer<typeof Writing>

const OwnEdits = z.object({
  /** Only the person and this device have changed the record from here to `version`. */
  origin: z.string(),
  /** Of the origin. Undefined if nobody else has ever changed the record. */
  writing: Writing.optional(),
  version: z.string(),
  /** The origins of records that the person has since made it refer to, by id. */
  chosen: z.record(z.string(), z.string()).optional(),
  /**
   * The groups that the record has left, by id. What others have changed there may go on in the record, as its route
   * does.
   */
  left: z.record(z.string(), z.object({ origin: z.string(), writing: Writing })).optional(),
})
export type OwnEdits = z.infer<typeof OwnEdits>

/** The origin of a record that nobody else has ever changed. */
export const MADE_HERE = ''

export const approvalKey = (id: string) => `approval.${id}` as const
const ownEditsKey = (id: string) => `ownEdits.${id}` as const

/** Those of deleted hosts stay: one that comes back with another address must not count as new. */
export async function forgetDeletedApprovals({ meta }: Pick<Store, 'meta'>): Promise<void> {
  for (const prefix of [approvalKey(''), ownEditsKey('')]) await meta.deleteOrphans(`device.${prefix}`, 'host')
}

/** People approve where a proxy is, but not the login for it. */
const INNER_SECRETS = SETTING_SECRETS.filter(({ path }) => path.length > 1)

/** Identifies what a record does, whatever it is called. */
export function versionOf(record: Entity): string {
  const content = approvedIn(record, { ...BASE_FIELDS, ...RECORD_FIELDS[record.type] })
  if ('config' in record) {
    const config = mapSecrets(record.config, INNER_SECRETS, () => undefined)
    content['config'] = approvedIn(config, SETTINGS)
  }
  return textHash(canonicalJson(content))
}

/** Includes fields that only a newer version knows. */
function approvedIn(holder: object, rows: Readonly<Record<string, object>>): Record<string, unknown> {
  const isHarmless = (row: object = {}) => 'approved' in row && row.approved === false
  return Object.fromEntries(Object.entries(holder).filter(([name]) => !isHarmless(rows[name])))
}

/** `elsewhere` is the origin of a version that was not written on this device. */
export async function ownEditsOf(meta: DeviceMeta, record: Entity, elsewhere?: string): Promise<OwnEdits> {
  const version = versionOf(record)
  const { data: own } = OwnEdits.safeParse(await meta.get(ownEditsKey(record.id)))
  return own?.version === version ? own : { origin: elsewhere ?? version, version, writing: Writing.parse(record) }
}

/** Identifies the last version that came from elsewhere. It stays the same while only this device changes the record. */
export async function originOf(meta: DeviceMeta, record: Entity): Promise<string> {
  return (await ownEditsOf(meta, record)).origin
}

export function noteOwnEdits(meta: DeviceMeta, id: string, edits: OwnEdits): Promise<void> {
  return meta.set(ownEditsKey(id), edits)
}

/**
 * For a version that an import or a restore has brought: otherwise it could not be told from one of the person's. `before`
 * is what it replaces.
 */
export async function noteBrought(meta: DeviceMeta, record: Entity, before: Entity | undefined): Promise<void> {
  if (!APPROVED_TYPES.has(record.type)) return
  const version = versionOf(record)
  if (before && versionOf(before) === version) return
  await noteOwnEdits(meta, record.id, { origin: version, version, writing: Writing.parse(record) })
}

export interface Review {
  /** What acts now. It becomes the approved one with `approve`. */
  now: Approval
  /** Undefined if the person has approved nothing yet. */
  approved: Approval | undefined
  /** The newest change by somebody else since. */
  foreign: Writing | undefined
}

/**
 * `sources` are the records that the profile was built from. With `isOwn`, only the person's own devices can change them,
 * so nobody else has written what a sync has brought.
 */
export async function review(
  meta: DeviceMeta,
  approvedId: string,
  profile: Profile,
  sources: Iterable<Entity>,
  isOwn = false,
): Promise<Review> {
  const approved = await approvalOf(meta, approvedId)
  // Those of records that are missing now stay, in case they come back.
  const origins = { ...approved?.origins }
  const chosen = new Map<string, string>()
  const writings = new Map<string, Writing>()
  const left: Required<OwnEdits>['left'] = {}
  for (const record of sources) {
    const own = await ownEditsOf(meta, record, isOwn ? MADE_HERE : undefined)
    const { origin, writing = record, chosen: choices = {}, left: groups } = own
    writings.set(record.id, writing)
    origins[record.id] = origin
    for (const choice of Object.entries(choices)) chosen.set(...choice)
    Object.assign(left, groups)
  }
  for (const [id, { origin, writing }] of Object.entries(left)) {
    if (writings.has(id)) continue
    writings.set(id, writing)
    origins[id] = origin
  }
  const isForeign = ([id]: [string, Writing]) =>
    ![MADE_HERE, approved?.origins[id], chosen.get(id)].includes(origins[id])
  const [newest] = [...writings].filter(isForeign).sort(([, a], [, b]) => b.updatedAt - a.updatedAt)
  const foreign = newest?.[1]
  return { now: { profile, origins }, approved, foreign }
}

export function changedFields({ now, approved }: Review): string[] {
  const before = approved?.profile ?? {}
  const names = new Set([...Object.keys(before), ...Object.keys(now.profile)])
  return [...names].filter((name) => !isSame(before[name], now.profile[name]))
}

export async function approvalOf(meta: DeviceMeta, id: string): Promise<Approval | undefined> {
  return Approval.safeParse(await meta.get(approvalKey(id))).data
}

export function approve(meta: DeviceMeta, id: string, approval: Approval): Promise<void> {
  return meta.set(approvalKey(id), approval)
}
