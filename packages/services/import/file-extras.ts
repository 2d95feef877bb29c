import { createHmac } from 'node:crypto'
import { isDeepStrictEqual } from 'node:util'
import type { ConfigOverrides } from '#core-model/hosts/host-config'
import type { Group, KnownHost, Tag } from '#core-model/hosts/hosts'
import {
  bareKey,
  hostPatternMatches,
  knownHostPatternFor,
  sameKey,
  splitKnownHost,
} from '#core-model/hosts/known-hosts'
import type { Entity } from '#core-model/records/entities'
import type { FileExtra } from '#core-model/records/file-extras'
import type { ImportDraft } from '#core-model/records/import-records'
import { tagKey } from '#core-model/records/tags'
import { filterInSlices, yieldIfOverdue } from '#store/time-slice'
import type { EntityService } from '../context.ts'
import { loadResolveSnapshot } from '../hosts/hosts.ts'
import { hostKeyIdentity, type KnownHostDraft, sshFingerprintSha256 } from '../known-hosts/known-host-drafts.ts'

// Decides for every import and restore what a file from somebody else may not do unasked.

/** `known` are the hosts that are saved already, by their draft ids. */
export async function extrasOfDraft(
  entities: EntityService,
  draft: ImportDraft,
  known: ReadonlySet<string>,
  isOwn?: boolean,
): Promise<FileExtra[]> {
  const levels = [
    ...draft.groups.map((group) => ({ ...group, id: group.draftId, parentId: group.parentDraftId })),
    ...draft.hosts.map((host) => ({ ...host, id: host.draftId, parentId: host.parentDraftId, name: host.label })),
  ]
  const tagged = draft.hosts.map(({ address, tagNames }) => ({ address, tags: tagNames.map(tagKey) }))
  return [
    ...(await forwardingExtras(levels)),
    ...(await tagExtras(entities, tagged, ({ name }) => tagKey(name))),
    ...(await groupExtras(entities, draft, known)),
    ...(await extrasOfHostKeys(entities, draft.knownHosts, isOwn)),
  ]
}

export function withoutDraftExtras(draft: ImportDraft, refused: readonly FileExtra[]): ImportDraft {
  const ids = idsOf(refused)
  const allowedPart = <Level extends { draftId: string; config: ConfigOverrides }>(level: Level) =>
    ids.has(level.draftId) ? withoutForwarding(level) : level
  return {
    ...draft,
    groups: draft.groups.map((group) => {
      const { config, ...rest } = allowedPart(group)
      return { ...rest, config: ids.has(groupExtraId(group.draftId)) ? { ...NO_SECRETS, ...config } : config }
    }),
    hosts: draft.hosts.map((host) => ({
      ...allowedPart(host),
      tagNames: host.tagNames.filter((name) => !ids.has(tagExtraId(tagKey(name)))),
    })),
    knownHosts: withoutHostKeyExtras(draft.knownHosts, refused),
  }
}

/**
 * Identified by their content, since the file may be read again before the entries are saved. `isOwn` means the file that
 * the person's `ssh` trusts already.
 */
export async function extrasOfHostKeys(
  entities: EntityService,
  drafts: readonly KnownHostDraft[],
  isOwn?: boolean,
): Promise<FileExtra[]> {
  const extras = await hostKeyExtras(
    entities,
    drafts.map((draft) => ({ ...draft, id: hostKeyIdentity(draft) })),
  )
  return isOwn ? extras.filter(({ kind }) => kind !== 'newHostKey') : extras
}

export function withoutHostKeyExtras(
  drafts: readonly KnownHostDraft[],
  refused: readonly FileExtra[],
): KnownHostDraft[] {
  const ids = idsOf(refused)
  return drafts.filter((draft) => !ids.has(hostKeyIdentity(draft)))
}

export async function extrasOfRecords(entities: EntityService, records: readonly Entity[]): Promise<FileExtra[]> {
  const levels = records.flatMap((record) => {
    if (record.type === 'group') return { ...record, parentId: record.parentGroupId }
    return record.type === 'host' ? { ...record, parentId: record.parentGroupId, name: record.label } : []
  })
  const tagged = records.flatMap((record) =>
    record.type === 'host' ? { address: record.address, tags: record.tagIds } : [],
  )
  const keys = records.filter((record) => record.type === 'known_host')
  const count = records.filter(({ type }) => type === 'command_history').length
  return [
    ...settingExtras(entities, records),
    ...(await forwardingExtras(levels)),
    ...(await tagExtras(entities, tagged, ({ id }) => id)),
    ...(await hostKeyExtras(
      entities,
      keys,
      records.filter((record) => record.type === 'host'),
    )),
    ...(count > 0 ? [{ id: COMMANDS, kind: 'commands', count } as const] : []),
  ]
}

/**
 * Without any settings: a stored record of them could be newer than the person's own, and outdo it. The allowed ones
 * are set one by one.
 */
export function withoutRecordExtras(records: readonly Entity[], refused: readonly FileExtra[]): Entity[] {
  const ids = idsOf(refused)
  return records
    .map((record) => withoutTags(record, ids))
    .flatMap((record): Entity | [] => {
      if (record.type === 'synced_settings' || (record.type === 'command_history' && ids.has(COMMANDS))) return []
      if (!ids.has(record.id)) return record
      return 'config' in record ? withoutForwarding(record) : []
    })
}

const COMMANDS = 'commands'
const idsOf = (extras: readonly FileExtra[]): ReadonlySet<string> => new Set(extras.map(({ id }) => id))

function withoutForwarding<Level extends { config: ConfigOverrides }>(level: Level): Level {
  const { agentForwarding: _agentForwarding, ...config } = level.config
  return { ...level, config }
}

function withoutTags(record: Entity, refused: ReadonlySet<string>): Entity {
  if (record.type !== 'host') return record
  return { ...record, tagIds: record.tagIds.filter((id) => !refused.has(tagExtraId(id))) }
}

const tagExtraId = (tag: string): string => `tag-${tag}`

/** `tags` and `nameOf` identify a tag in the same way. */
async function tagExtras(
  entities: EntityService,
  hosts: readonly { address: string; tags: readonly string[] }[],
  nameOf: (tag: Tag) => string,
): Promise<FileExtra[]> {
  const targeted = new Set(
    (await entities.listAll('snippet')).flatMap(({ targetTagRule }) => targetTagRule?.tagIds ?? []),
  )
  if (targeted.size === 0) return []
  const addresses = new Map<string, string[]>()
  for (const { address, tags } of hosts)
    for (const tag of new Set(tags)) {
      const joining = addresses.get(tag) ?? []
      joining.push(address)
      addresses.set(tag, joining)
    }
  const named = new Map(
    (await entities.listAll('tag')).filter(({ id }) => targeted.has(id)).map((tag) => [nameOf(tag), tag]),
  )
  return [...named].flatMap(([tag, { name }]) => {
    const joining = addresses.get(tag)
    return joining ? { id: tagExtraId(tag), kind: 'tag' as const, name, addresses: shownNames(joining) } : []
  })
}

const groupExtraId = (draftId: string): string => `group-${draftId}`
/** What no server may get only because a file names one of the person's groups. */
const NO_SECRETS: ConfigOverrides = { password: null, agentForwarding: 'off' }

/** One for each group of the draft whose new hosts would inherit secrets from a saved group. */
async function groupExtras(
  entities: EntityService,
  { hosts, groups }: ImportDraft,
  known: ReadonlySet<string>,
): Promise<FileExtra[]> {
  const joining = Map.groupBy(
    hosts.filter(({ draftId }) => !known.has(draftId)),
    ({ parentDraftId }) => parentDraftId,
  )
  const drafts = new Map<string | null, ImportDraft['groups'][number]>(groups.map((group) => [group.draftId, group]))
  // By name alone: a group may have been moved since it was imported.
  const saved = Map.groupBy(await entities.listAll('group'), ({ name }) => name)
  if (!groups.some(({ name }) => saved.has(name))) return []
  const snapshot = await loadResolveSnapshot(entities)
  const hasSecrets = ({ id, vaultId }: Group) => {
    const { password, agentForwarding } = snapshot.resolve({ id, vaultId, label: '', parentGroupId: id, config: {} })
    const isForwarding = agentForwarding.source.kind === 'group' && agentForwarding.value !== 'off'
    return Boolean(password.value) || isForwarding
  }
  const secretive = new Set([...saved].flatMap(([name, same]) => (same.some(hasSecrets) ? name : [])))
  return groups.flatMap(({ draftId }) => {
    const added = joining.get(draftId)
    let at = drafts.get(draftId)
    while (at && !secretive.has(at.name)) at = drafts.get(at.parentDraftId)
    if (!added || !at) return []
    const addresses = shownNames(added.map(({ address }) => address))
    return { id: groupExtraId(draftId), kind: 'group' as const, name: at.name, addresses }
  })
}

function settingExtras({ context }: EntityService, records: readonly Entity[]): FileExtra[] {
  const stored = records.filter((record) => record.type === 'synced_settings')
  stored.sort((a, b) => a.updatedAt - b.updatedAt)
  const values: object = Object.assign({}, ...stored.map((record) => record.values))
  const current = new Map<string, unknown>(Object.entries(context.settings()))
  return Object.entries(values)
    .filter(([name, value]) => !isDeepStrictEqual(value, current.get(name)))
    .map(([name, value]) => ({ id: `setting-${name}`, kind: 'setting', name, value }))
}

/** A host, or a group, which has no address. */
interface Level {
  id: string
  parentId: string | null
  name: string
  address?: string
  config: ConfigOverrides
}

/** More names or addresses would not fit into the question. */
const SHOWN_NAMES = 8

/** One for each host or group that turns it on, with the hosts that inherit it. */
async function forwardingExtras(levels: readonly Level[]): Promise<FileExtra[]> {
  const byId = new Map(levels.map((level) => [level.id, level]))
  const addresses = new Map<string | undefined, string[]>()
  for (const { id, config } of levels) if ((config.agentForwarding ?? 'off') !== 'off') addresses.set(id, [])
  if (addresses.size === 0) return []
  for (const { address, ...host } of levels) {
    await yieldIfOverdue()
    if (address === undefined) continue
    const passed = new Set<string>()
    let at: Level | undefined = host
    while (at && !at.config.agentForwarding && !passed.has(at.id)) {
      passed.add(at.id)
      at = byId.get(at.parentId ?? '')
    }
    addresses.get(at?.id)?.push(address)
  }
  return [...addresses].map(([id = '', reached]) => {
    return { id, kind: 'agentForwarding', name: byId.get(id)?.name ?? '', addresses: shownNames(reached) }
  })
}

export const shownNames = (names: readonly string[]): string[] =>
  names.length > SHOWN_NAMES ? [...names.slice(0, SHOWN_NAMES), '…'] : [...names]

type IncomingKey = KnownHostDraft & { id: string }

/** `brought` are the hosts that come with the keys. A file that can only have keys was chosen for these. */
async function hostKeyExtras(
  entities: EntityService,
  incoming: readonly IncomingKey[],
  brought?: readonly Place[],
): Promise<FileExtra[]> {
  if (incoming.length === 0) return []
  const saved = await entities.listAll('known_host')
  const hosts = await entities.listAll('host')
  const ownAddresses = new Set(hosts.map(({ address }) => address.toLowerCase()))
  const broughtNames = brought && new Set(brought.map(nameOfPlace))
  const areExpected = (names: string[]): boolean =>
    names.every((name) => !ownAddresses.has(addressIn(name)) && (broughtNames?.has(name) ?? true))
  // A key that is trusted from the start would get the password at the first connect.
  const isExpected = async (host: string): Promise<boolean> => {
    if (!isHashed(host)) return areExpected(machinesIn(host))
    // It may mean any host but those that are brought.
    if (!broughtNames) return hosts.length === 0
    const names = await filterInSlices(broughtNames, (name) => covers(host, name))
    return names.length > 0 && areExpected(names)
  }
  const savedByKey = Map.groupBy(saved, ({ publicKey }) => bareKey(publicKey))
  const trusted = new SavedKeys(saved, hosts)
  const extras: FileExtra[] = []
  for (const { id, hostPattern: host, publicKey, marker } of incoming) {
    await yieldIfOverdue()
    const withKey = savedByKey.get(bareKey(publicKey)) ?? []
    if (withKey.some((entry) => entry.marker === marker && entry.hostPattern === host)) continue
    const about = { id, host, fingerprint: sshFingerprintSha256(publicKey) ?? '' }
    if (marker === 'revoked') {
      if (withKey.some((entry) => entry.marker !== 'revoked')) extras.push({ ...about, kind: 'revocation' })
    } else if (marker === 'cert-authority' || isGlob(host)) extras.push({ ...about, kind: 'authority' })
    else {
      const keys = await trusted.of(host)
      if (keys.some((entry) => sameKey(entry.publicKey, publicKey))) continue
      if (keys.length > 0) extras.push({ ...about, kind: 'hostKey' })
      else if (!(await isExpected(host))) extras.push({ ...about, kind: 'newHostKey' })
    }
  }
  return extras
}

const isHashed = (hostPattern: string): boolean => hostPattern.startsWith('|')
const isGlob = (hostPattern: string): boolean => !isHashed(hostPattern) && /[*?]/.test(hostPattern)

type Place = { address: string; config: ConfigOverrides }

/** As in the host field of an entry. */
const nameOfPlace = ({ address, config }: Place): string =>
  knownHostPatternFor(address.toLowerCase(), config.sshPort ?? 22)
const addressIn = (name: string): string => /^\[(.*)\]:\d+$/.exec(name)?.[1] ?? name

/** The trusted keys of hosts, found by the host field of another entry, which may be hashed. */
class SavedKeys {
  readonly #byName = new Map<string, KnownHost[]>()
  readonly #patterns: KnownHost[] = []
  readonly #names: Set<string>
  readonly #byHash: ReadonlyMap<string, KnownHost[]>
  readonly #found = new Map<string, KnownHost[]>()

  constructor(saved: readonly KnownHost[], hosts: readonly Place[]) {
    for (const entry of saved) {
      if (entry.marker !== 'none') continue
      if (isHashed(entry.hostPattern) || isGlob(entry.hostPattern)) this.#patterns.push(entry)
      else
        for (const name of namesIn(entry.hostPattern))
          this.#byName.set(name, [...(this.#byName.get(name) ?? []), entry])
    }
    this.#byHash = Map.groupBy(
      this.#patterns.filter((entry) => isHashed(entry.hostPattern)),
      (entry) => entry.hostPattern,
    )
    this.#names = new Set(this.#byName.keys())
    // The other hosts can only have keys that are saved under a pattern.
    if (this.#patterns.length > 0) for (const host of hosts) this.#names.add(nameOfPlace(host))
  }

  async of(hostPattern: string): Promise<KnownHost[]> {
    // The same hashed text names the same host.
    const same = this.#byHash.get(hostPattern)
    if (same) return same
    const names = isHashed(hostPattern)
      ? await filterInSlices(this.#names, (name) => covers(hostPattern, name))
      : namesIn(hostPattern)
    const found: KnownHost[] = []
    for (const name of names) found.push(...(await this.#ofName(name)))
    return found
  }

  /** Remembered, because a file may have thousands of entries for the same name. */
  async #ofName(name: string): Promise<KnownHost[]> {
    const known = this.#found.get(name)
    if (known) return known
    const byPattern = await filterInSlices(this.#patterns, (entry) => covers(entry.hostPattern, name))
    const found = [...(this.#byName.get(name) ?? []), ...byPattern]
    this.#found.set(name, found)
    return found
  }
}

const namesIn = (hostPattern: string): string[] =>
  hostPattern
    .toLowerCase()
    .split(',')
    .map((name) => name.trim())

/** Without the way to them. */
const machinesIn = (hostPattern: string): string[] => namesIn(hostPattern).map((name) => splitKnownHost(name).name)

/** `name` is written as in a host field, with its port. */
const covers = (hostPattern: string, name: string): boolean => hostPatternMatches(hostPattern, name, 22, nativeHmac)

/** Three times as fast, and a file with 10,000 hashed names needs millions of comparisons. */
const nativeHmac = (salt: Uint8Array, name: Uint8Array): Uint8Array => createHmac('sha1', salt).update(name).digest()
