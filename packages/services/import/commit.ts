import { isDeepStrictEqual } from 'node:util'
import type { EntityType } from '#core-model/base'
import type { SshKey } from '#core-model/keys/credentials'
import { cutText } from '#core-model/text/cut-text'
import type { Entity } from '#core-model/records/entities'
import { errorWithText } from '#core-model/error-text'
import { internalError, isVelmarchError, type VelmarchError } from '#core-model/errors'
import { type ConfigOverrides, INHERITABLE_FIELDS } from '#core-model/hosts/host-config'
import { Host } from '#core-model/hosts/hosts'
import { addressOf } from '#core-model/hosts/machine'
import type { ResolvedHostConfig } from '#core-model/hosts/resolve-host'
import { routeOf } from '#core-model/hosts/route'
import { newId, newRecord } from '#core-model/ids'
import {
  type ConflictChoice,
  type ImportChoices,
  type ImportDraft,
  type ImportPreview,
  type ImportReport,
  LOST_HOP,
} from '#core-model/records/import-records'
import { tagKey } from '#core-model/records/tags'
import { indexInSlices, mapInSlices, yieldIfOverdue } from '#store/time-slice'
import type { RecordOf } from '#store/types'
import { attach, type Issued } from '../credentials/certificate-authority.ts'
import type { EntityService } from '../context.ts'
import { loadResolveSnapshot, type ResolveSnapshot } from '../hosts/hosts.ts'
import { commitKnownHosts } from '../known-hosts/known-hosts.ts'
import { SavedJumpHosts } from './jump-hosts.ts'
import { type SavedGroups, savedGroupsOf } from './saved-groups.ts'

export interface KeyMaterial extends Pick<
  SshKey,
  'keyType' | 'bits' | 'privateKey' | 'publicKey' | 'fingerprintSha256' | 'comment' | 'encrypted'
> {
  certificates?: Issued[]
}

export interface KeyFile {
  draftId: string
  path: string
  read: KeyMaterial | { problem: unknown }
}

/** The values of an ssh_config that does not mention these settings, whatever an earlier import left in the group. */
const SSH_DEFAULTS: ConfigOverrides = {
  username: null,
  sshPort: 22,
  hostChain: [],
  proxy: null,
  agentForwarding: 'off',
  env: {},
}

type DraftHost = ImportDraft['hosts'][number]
const ImportedHost = Host.pick({ label: true, address: true, notes: true, config: true })
type Content<Record = Entity> = Record extends Entity ? Omit<Record, keyof ReturnType<typeof newRecord>> : never

/** The draft without the hosts that would be refused, each of which gets the same warning as when it is saved. */
export async function withoutRefused(draft: ImportDraft): Promise<ImportDraft> {
  const refused = new Map<string, VelmarchError>()
  for (const { draftId, label, address, notes, config, isOnlyHop } of draft.hosts) {
    await yieldIfOverdue()
    // It may be the name of a saved host.
    if (isOnlyHop) continue
    const { error } = ImportedHost.safeParse({ label, address, notes, config: cleanDraftConfig(config) })
    if (error) refused.set(draftId, refusalOf(label, internalError('VALIDATION', 'Invalid host', error)))
  }
  if (refused.size === 0) return draft
  const hosts = draft.hosts.filter(({ draftId }) => !refused.has(draftId))
  const rules = draft.rules.filter(({ hostDraftId }) => !refused.has(hostDraftId))
  const skipped = draft.stats.skipped + refused.size + draft.rules.length - rules.length
  return {
    ...draft,
    hosts,
    rules,
    warnings: [...draft.warnings, ...Array.from(refused.values(), (refusal) => refusal.toJSON())],
    stats: { ...draft.stats, hosts: hosts.length, rules: rules.length, skipped },
  }
}

/**
 * Saves a draft, in an order in which each record follows those that it refers to. A refused record becomes a warning.
 */
export async function commitDraft(
  entities: EntityService,
  { draft, conflicts }: ImportPreview,
  choices: ImportChoices,
  keyFiles: KeyFile[],
): Promise<ImportReport> {
  const saved = await indexInSlices(await entities.list('host', choices.targetVaultId), ({ id }) => id)
  const existing = new Map(
    await mapInSlices(conflicts, ({ draftId, existingId }) => [draftId, saved.get(existingId)] as const),
  )
  const elsewhere = new Set(
    conflicts.flatMap(({ draftId, isElsewhere, isMoved }) => (isElsewhere && !isMoved ? draftId : [])),
  )
  const commit = new Commit(entities, draft, choices, existing, elsewhere)
  await commit.keys(keyFiles)
  await commit.identities()
  await commit.groups()
  await commit.hosts()
  await commit.chains()
  await commit.rules()
  await commit.knownHosts()
  return commit.report()
}

class Commit {
  readonly #entities: EntityService
  readonly #draft: ImportDraft
  readonly #choices: ImportChoices
  readonly #vaultId: string
  readonly #now: number
  readonly #report: ImportReport

  // Map the draft's ids to those in the vault.
  readonly #keyIds = new Map<string | undefined, string>()
  readonly #identityIds = new Map<string | undefined, string>()
  readonly #groupIds = new Map<string | null, string>()
  /**
   * Settings that a draft group's hosts have to store themselves, because an existing group with other settings is used
   * instead.
   */
  readonly #uninherited = new Map<string | null, ConfigOverrides>()
  #settled: SavedGroups['settled'] = new Set()
  readonly #written = new Map<string, Host>()
  /** The same machines in the vault, by the ids of the draft's hosts. */
  readonly #existing: ReadonlyMap<string, RecordOf<'host'> | undefined>
  /** Those of them that may be another customer's. */
  readonly #elsewhere: ReadonlySet<string>
  readonly #answers: ReadonlyMap<string, ConflictChoice>

  constructor(
    entities: EntityService,
    draft: ImportDraft,
    choices: ImportChoices,
    existing: ReadonlyMap<string, RecordOf<'host'> | undefined>,
    elsewhere: ReadonlySet<string>,
  ) {
    this.#entities = entities
    this.#existing = existing
    this.#elsewhere = elsewhere
    this.#answers = new Map(Object.entries(choices.perConflict))
    this.#draft = draft
    this.#choices = choices
    this.#vaultId = choices.targetVaultId
    this.#now = entities.context.clock()
    this.#report = { created: {}, updated: 0, skipped: draft.stats.skipped, warnings: [...draft.warnings] }
  }

  async keys(files: KeyFile[]): Promise<void> {
    const saved = await this.#entities.list('key', this.#vaultId)
    const ids = new Map(saved.map(({ fingerprintSha256, id }) => [fingerprintSha256, id]))
    for (const { draftId, path, read } of files) {
      await yieldIfOverdue()
      const refuse = (cause: unknown) =>
        this.#report.warnings.push({ ...errorWithText('IMPORT_keyRefused', { cause }).toJSON(), file: path })
      if ('problem' in read) {
        if (isVelmarchError(read.problem, 'KEY_PASSPHRASE_REQUIRED'))
          this.#report.warnings.push({ ...errorWithText('IMPORT_keyPassphrase', { path }).toJSON(), file: path })
        else refuse(read.problem)
        continue
      }
      const label = cutText(path.split(/[/\\]/).at(-1) || path, 256)
      const { certificates = [], ...material } = read
      const key = { ...material, type: 'key', label, passphrase: null, source: 'imported' } as const
      await this.#findOrCreate(ids, read.fingerprintSha256, key).then(async (id) => {
        this.#keyIds.set(draftId, id)
        await this.#certificates(id, certificates, path)
      }, refuse)
    }
  }

  async #certificates(keyId: string, found: Issued[], path: string): Promise<void> {
    if (found.length === 0) return
    const saved = (await this.#entities.list('certificate', this.#vaultId)).filter((one) => one.keyId === keyId)
    for (const issued of found) {
      if (saved.some(({ certificate }) => certificate === issued.certificate)) continue
      const isSaved = await this.#attempt(path, () => attach(this.#entities, keyId, issued))
      if (isSaved) this.#count('certificate')
    }
  }

  async identities(): Promise<void> {
    for (const { draftId, keyDraftId, ...login } of this.#draft.identities)
      await this.#attempt(login.label, async () => {
        const keyId = this.#keyIds.get(keyDraftId) ?? null
        this.#identityIds.set(draftId, await this.#create({ ...login, type: 'identity', keyId }))
      })
  }

  async groups(): Promise<void> {
    // Hosts that were added to the linked folder would be written to the person's ssh_config file.
    const saved = (await this.#entities.list('group', this.#vaultId)).filter(({ localOnly }) => !localOnly)
    const ids = new Map(saved.map(({ parentGroupId, name, id }) => [`${parentGroupId} ${name}`, id]))
    const savedConfigs = new Map(saved.map(({ id, config }) => [id, config]))
    const waiting = new Map(this.#draft.groups.map((group) => [group.draftId, group]))
    const place = async (draftId: string | null): Promise<void> => {
      const group = waiting.get(draftId ?? '')
      if (!group) return
      // Removed first, so that groups which contain each other do not cause an endless loop.
      waiting.delete(group.draftId)
      await place(group.parentDraftId)
      const { name } = group
      const parentGroupId = this.#parentOf(group)
      await this.#attempt(name, async () => {
        const config = cleanDraftConfig(group.config)
        const id =
          this.#groupIds.get(group.draftId) ??
          (await this.#findOrCreate(ids, `${parentGroupId} ${name}`, { type: 'group', name, parentGroupId, config }))
        this.#groupIds.set(group.draftId, id)
        const unset = this.#draft.source === 'ssh_config' ? SSH_DEFAULTS : {}
        this.#uninherited.set(group.draftId, settingsLostIn(savedConfigs.get(id) ?? config, config, unset))
      })
    }
    const known = await savedGroupsOf(this.#draft, this.#existing, saved)
    for (const [draftId, id] of known.ids) this.#groupIds.set(draftId, id)
    this.#settled = known.settled
    const unused = this.#unusedGroups()
    for (const { draftId } of this.#draft.groups) if (!unused.has(draftId)) await place(draftId)
  }

  async hosts(): Promise<void> {
    const tagIds = new Map((await this.#entities.list('tag', this.#vaultId)).map(({ name, id }) => [tagKey(name), id]))
    const snapshot = await loadResolveSnapshot(this.#entities)
    for (const host of this.#draft.hosts) {
      await yieldIfOverdue()
      if (host.isOnlyHop) continue
      const saved = this.#existing.get(host.draftId)
      const choice = this.#choiceFor(host)
      const isLinked = choice === 'replace' && saved?.localOnly
      if (isLinked) this.#warn(errorWithText('IMPORT_linked', { host: host.label }))
      if (saved && (choice === 'skip' || isLinked)) {
        this.#report.skipped++
        continue
      }
      const write = () => this.#writeHost(host, choice === 'replace' ? saved : undefined, snapshot, tagIds)
      if (!(await this.#attempt(host.label, write))) this.#report.skipped++
    }
  }

  async chains(): Promise<void> {
    const { hosts } = this.#draft
    if (!hosts.some(({ chainDraftIds }) => chainDraftIds.length > 0)) return
    const snapshot = await loadResolveSnapshot(this.#entities)
    const jumpHosts = await SavedJumpHosts.of(this.#entities, snapshot)
    const placeOf = (hop?: Host) => hop && [addressOf(hop), snapshot.resolve(hop).sshPort.value]
    const onlyHops = new Map(hosts.flatMap((host) => (host.isOnlyHop ? [[host.draftId, host]] : [])))
    const rows = Map.groupBy(hosts, ({ label, isOnlyHop }) => (isOnlyHop ? undefined : label))
    const known = (id?: string) => this.#written.get(id ?? '') ?? this.#existing.get(id ?? '')
    const hopOf = async (id: string, host: Host): Promise<Host | undefined> => {
      const named = onlyHops.get(id)
      if (!named || known(id)) return known(id)
      const saved = jumpHosts.find(named, host)
      if (saved) return saved
      const [row, ...others] = rows.get(named.label) ?? []
      if (row && others.length === 0) return known(row.draftId)
      // Of the hosts with this name, none is known to be the right one. An address leads somewhere by itself.
      if (named.label.toLowerCase() === addressOf(named) && jumpHosts.hasName(named.label)) return undefined
      await this.#attempt(named.label, () => this.#writeHost(named, undefined, snapshot, new Map()))
      return known(id)
    }
    for (const draft of hosts) {
      const { draftId, chainDraftIds } = draft
      const host = this.#written.get(draftId)
      if (!host || chainDraftIds.length === 0) continue
      const hops = []
      for (const id of chainDraftIds) hops.push(await hopOf(id, host))
      const isWhole = !hops.includes(undefined)
      if (this.#choiceFor(draft) === 'replace') {
        const now = routeOf(host, snapshot.resolve(host), snapshot.hosts).hops
        if (!isWhole || isDeepStrictEqual(hops.map(placeOf), now.map(placeOf))) continue
      }
      if (!isWhole && !chainDraftIds.includes(LOST_HOP))
        this.#warn(errorWithText('IMPORT_lostHop', { host: host.label }))
      // A jump host that is missing stays missing: without it, the host would be looked for in another network.
      const hostChain = hops.map((hop) => hop?.id ?? newId())
      await this.#attempt(host.label, () =>
        this.#entities.save({ ...host, config: { ...host.config, hostChain } }, { verbatim: !isWhole }),
      )
    }
  }

  async rules(): Promise<void> {
    // A replaced host keeps its rules, and two equal ones would listen on the same port.
    const saved = new Set((await this.#entities.list('port_forward_rule', this.#vaultId)).map(ruleKey))
    for (const { hostDraftId, ...rule } of this.#draft.rules) {
      const hostId = this.#written.get(hostDraftId)?.id
      const bindAddress = rule.bindAddress || '127.0.0.1'
      const isWritten =
        hostId !== undefined &&
        !saved.has(ruleKey({ ...rule, hostId, bindAddress })) &&
        (await this.#attempt(rule.label, () =>
          this.#create({ ...rule, type: 'port_forward_rule', hostId, bindAddress, autoStart: 'none' }),
        ))
      if (!isWritten) this.#report.skipped++
    }
  }

  async knownHosts(): Promise<void> {
    const { created, skipped, warnings } = await commitKnownHosts(this.#entities, this.#draft.knownHosts, this.#vaultId)
    if (created > 0) this.#report.created.known_host = created
    this.#report.skipped += skipped
    this.#report.warnings.push(...warnings)
  }

  report(): ImportReport {
    return this.#report
  }

  async #writeHost(
    draft: DraftHost,
    replaced: Host | undefined,
    snapshot: ResolveSnapshot,
    knownTagIds: Map<string, string>,
  ): Promise<void> {
    const tagIds = new Set<string>()
    for (const name of draft.tagNames.map((tagName) => cutText(tagName.trim(), 64)))
      if (name) tagIds.add(await this.#findOrCreate(knownTagIds, tagKey(name), { type: 'tag', name }))
    const identityId = this.#identityIds.get(draft.identityDraftId)
    const keyId = this.#keyIds.get(draft.keyDraftId)
    const parentGroupId = (this.#staysInPlace(draft) ? null : this.#parentOf(draft)) ?? replaced?.parentGroupId ?? null
    const config = cleanDraftConfig(draft.config)
    // A file says nothing about most settings of a host, and an empty value is not one.
    const host = await this.#entities.save({
      ...(replaced ?? newRecord(this.#vaultId, this.#now)),
      type: 'host',
      label: draft.label,
      address: draft.address.trim(),
      notes: draft.notes || (replaced?.notes ?? ''),
      config: {
        ...(replaced
          ? {
              ...loginOver(replaced, draft, snapshot),
              ...changesIn(config, snapshot.resolve(replaced), parentGroupId === replaced.parentGroupId),
            }
          : { ...this.#uninherited.get(draft.parentDraftId), ...config }),
        ...(identityId && { identityId }),
        ...(keyId && { keyId }),
      },
      tagIds: tagIds.size > 0 ? [...tagIds] : (replaced?.tagIds ?? []),
      parentGroupId,
    })
    this.#written.set(draft.draftId, host)
    if (replaced) this.#report.updated++
    else this.#count('host')
  }

  /** The groups that would stay empty. */
  #unusedGroups(): ReadonlySet<string | null> {
    const parents = new Map<string | null, string | null>(
      this.#draft.groups.map(({ draftId, parentDraftId }) => [draftId, parentDraftId]),
    )
    const groupsAround = (hosts: DraftHost[]) => {
      const found = new Set<string | null>()
      for (const { parentDraftId } of hosts)
        for (let at = parentDraftId; at !== null && !found.has(at); at = parents.get(at) ?? null) found.add(at)
      return found
    }
    const { hosts } = this.#draft
    return groupsAround(hosts).difference(groupsAround(hosts.filter((host) => !this.#staysInPlace(host))))
  }

  #choiceFor({ draftId }: DraftHost): ConflictChoice {
    if (!this.#existing.get(draftId)) return 'duplicate'
    return this.#answers.get(draftId) ?? (this.#elsewhere.has(draftId) ? 'duplicate' : 'skip')
  }

  /** An ssh_config says nothing about groups. Its hosts may have been sorted since the last import. */
  #staysInPlace(host: DraftHost): boolean {
    const choice = this.#choiceFor(host)
    const isSorted = this.#draft.source === 'ssh_config' || this.#settled.has(host.draftId)
    return choice === 'skip' || (choice === 'replace' && isSorted)
  }

  #parentOf({ parentDraftId }: { parentDraftId: string | null }): string | null {
    return this.#groupIds.get(parentDraftId) ?? this.#choices.targetGroupId ?? null
  }

  async #findOrCreate(ids: Map<string, string>, likeness: string, content: Content): Promise<string> {
    const id = ids.get(likeness) ?? (await this.#create(content))
    ids.set(likeness, id)
    return id
  }

  async #create(content: Content): Promise<string> {
    const { id, type } = await this.#entities.save({ ...content, ...newRecord(this.#vaultId, this.#now) })
    this.#count(type)
    return id
  }

  async #attempt(name: string, step: () => Promise<unknown>): Promise<boolean> {
    try {
      await step()
      return true
    } catch (error) {
      this.#warn(refusalOf(name, error))
      return false
    }
  }

  #count(type: EntityType): void {
    this.#report.created[type] = (this.#report.created[type] ?? 0) + 1
  }

  #warn(problem: VelmarchError): void {
    this.#report.warnings.push(problem.toJSON())
  }
}

/** Names the first invalid field of a record. */
function refusalOf(name: string, error: unknown): VelmarchError {
  const { issues }: { issues?: readonly { path: PropertyKey[] }[] } = Object(isVelmarchError(error) && error.details)
  const field = issues?.[0]?.path.join('.')
  return field
    ? errorWithText('IMPORT_invalid', { name, field })
    : errorWithText('IMPORT_notWritten', { name, cause: error })
}

function ruleKey(rule: Omit<ImportDraft['rules'][number], 'hostDraftId'> & { hostId: string }): string {
  return [rule.hostId, rule.kind, rule.bindAddress, rule.bindPort, rule.destHost, rule.destPort].join(' ')
}

/**
 * The part of `wanted` that a host would not inherit from a group with the `saved` settings. `unset` has the values for
 * missing settings.
 */
function settingsLostIn(saved: ConfigOverrides, wanted: ConfigOverrides, unset: ConfigOverrides): ConfigOverrides {
  const lost = { ...unset, ...wanted }
  for (const field of INHERITABLE_FIELDS) if (isDeepStrictEqual(saved[field], wanted[field])) delete lost[field]
  return lost
}

/**
 * The settings of a replaced host that the file's are added to. An identity has precedence over a host's own login, so
 * it makes way for another user of the file, and only its key stays.
 */
function loginOver(replaced: Host, { config: { username } }: DraftHost, snapshot: ResolveSnapshot): ConfigOverrides {
  const { effectiveUsername, effectiveKeyId, identityId } = snapshot.resolve(replaced)
  if (!username || !identityId.value || username === effectiveUsername.value) return replaced.config
  return { ...replaced.config, identityId: null, keyId: effectiveKeyId.value }
}

/** The settings of the file that a saved host does not have yet, be it from its group, which it should go on following. */
function changesIn(config: ConfigOverrides, resolved: ResolvedHostConfig, staysInGroup: boolean): ConfigOverrides {
  const changes = { ...config }
  // The file may not have the login at the proxy.
  if (config.proxy) changes.proxy = { ...resolved.proxy.value, ...config.proxy }
  for (const field of INHERITABLE_FIELDS)
    if (staysInGroup && isDeepStrictEqual(changes[field], resolved[field].value)) delete changes[field]
  return changes
}

/**
 * Removes references to saved records: an id in an imported file must not make a host log in with one of the person's
 * keys.
 */
function cleanDraftConfig(config: ConfigOverrides): ConfigOverrides {
  const { identityId: _identity, keyId: _key, startupSnippetId: _snippet, hostChain: _chain, ...rest } = config
  return rest
}
