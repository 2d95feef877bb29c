/*
 * Reads the records a connection depends on into a snapshot and resolves hosts against it. A
 * snapshot covers either the whole library or just one host and what it refers to, directly or
 * through other records; both are built by the same function, so resolving works alike on either.
 * `HostService` takes the small kind for each call, then turns the host, its jump hosts and their
 * keys into a connect context. References that lead nowhere are left out while loading and are
 * judged only when a connection is built.
 */
import { errorWithText } from '#core-model/error-text'
import type { EntityType } from '#core-model/base'
import type { Certificate, Identity, PersonalCredential, SshKey } from '#core-model/keys/credentials'
import { validateHostChain } from '#core-model/records/entity-rules'
import { internalError, VelmarchError } from '#core-model/errors'
import type { Group, Host } from '#core-model/hosts/hosts'
import {
  type ConnectContext,
  type ConnectLeg,
  hostResolver,
  type MissingRef,
  type Resolvable,
  type ResolvedHostConfig,
  holderOf,
} from '#core-model/hosts/resolve-host'
import { routeOf } from '#core-model/hosts/route'
import type { Vault } from '#core-model/records/entities'
import { findIn } from '#core-model/records/vault-records'
import type { Snippet } from '#core-model/snippets/snippets'
import { getVault, isPersonalKind, throwIfInvalid } from '../vaults/vault-rules.ts'
import { indexInSlices } from '#store/time-slice'
import type { RecordOf, StoredRecord } from '#store/types'
import type { EntityService } from '../context.ts'
import { getPersonalVault } from '../vaults/personal-vault.ts'

type ById<Item> = ReadonlyMap<string, Item>
type List = <Type extends EntityType>(type: Type) => Promise<RecordOf<Type>[]>

/** All records that connections depend on, read once. Use the same snapshot for resolving several hosts. */
export interface ResolveSnapshot {
  hosts: ById<Host>
  groups: ById<Group>
  identities: ById<Identity>
  keys: ById<SshKey>
  snippets: ById<Snippet>
  /** Without those that another vault has for a key. */
  certificates: readonly Certificate[]
  /** The newest credentials in the personal vault, by host. */
  personalCredentials: ById<PersonalCredential>
  /**
   * Bound to the maps of this snapshot, so a record that was not loaded counts as missing.
   */
  resolve(host: Resolvable): ResolvedHostConfig
}

export async function loadResolveSnapshot(entities: EntityService): Promise<ResolveSnapshot> {
  return snapshotOf(entities, (type) => entities.listAll(type), await personalCredentialsOf(entities))
}

/** Reads only the records that this host refers to, so that connecting takes the same time in a library of any size. */
async function loadSnapshotAround(entities: EntityService, hostId: string): Promise<ResolveSnapshot> {
  const credentials = await personalCredentialsOf(entities)
  const records: StoredRecord[] = []
  // The loop also visits the entries that it adds.
  const ids = new Set([hostId])
  // For a host in group g with key k, the set grows from the host to g and k, then to what g
  // refers to. A set takes each id once, so groups or jump hosts that refer to each other still
  // come to an end.
  for (const id of ids) {
    const record = await entities.get(id)
    // A dangling id is simply absent from the maps; resolving reports it later.
    if (!record) continue
    records.push(record)
    for (const next of [...neededBy(record), ...neededBy(credentials.get(id))]) if (next) ids.add(next)
  }
  // Answers from the records already collected, where the full snapshot would query the store.
  const list: List = async (type) => records.filter((record): record is RecordOf<typeof type> => record.type === type)
  return snapshotOf(entities, list, credentials)
}

/** The records that are needed to resolve this one. */
function neededBy(record: StoredRecord | PersonalCredential | undefined): (string | null | undefined)[] {
  if (record?.type === 'identity') return [record.keyId]
  if (record?.type === 'personal_credential') return [record.identityId, record.keyId]
  if (record?.type !== 'host' && record?.type !== 'group') return []
  const { identityId, keyId, startupSnippetId, hostChain } = record.config
  // Jump hosts are followed like any other reference, so their own groups and logins are loaded
  // too.
  return [record.parentGroupId, identityId, keyId, startupSnippetId, ...(hostChain ?? [])]
}

async function personalCredentialsOf(entities: EntityService): Promise<ById<PersonalCredential>> {
  const personal = await getPersonalVault(entities.context)
  const credentials = await entities.list('personal_credential', personal.id)
  return new Map(
    // If two have the same age, the first one wins, because it is inserted last.
    credentials
      .toReversed()
      .sort((a, b) => a.updatedAt - b.updatedAt)
      .map((credential) => [credential.targetHostId, credential]),
  )
}

async function snapshotOf(
  entities: EntityService,
  list: List,
  personalCredentials: ById<PersonalCredential>,
): Promise<ResolveSnapshot> {
  const keys = await byId(await list('key'))
  // Certificates point to keys and nothing points to them, so following references would not find
  // them. They are read from the whole library in both cases and narrowed to the loaded keys,
  // which is why the keys come first.
  const snapshot = {
    hosts: await byId(await list('host')),
    groups: await byId(await list('group')),
    identities: await byId(await list('identity')),
    keys,
    snippets: await byId(await list('snippet')),
    certificates: (await entities.listAll('certificate')).filter(({ vaultId, keyId }) => findIn(vaultId, keys, keyId)),
    personalCredentials,
  }
  const resolve = hostResolver({
    groupsById: snapshot.groups,
    identitiesById: snapshot.identities,
    keysById: snapshot.keys,
    snippetsById: snapshot.snippets,
    hostsById: snapshot.hosts,
    defaults: entities.context.settings(),
    // Looked up by host id, so a jump host gets its own personal credential and not that of the
    // target.
    personalCredentialFor: (hostId) => snapshot.personalCredentials.get(hostId),
  })
  return { ...snapshot, resolve }
}

export class HostService {
  readonly #entities: EntityService

  constructor(entities: EntityService) {
    this.#entities = entities
  }

  async resolve(hostId: string): Promise<ResolvedHostConfig> {
    const snapshot = await loadSnapshotAround(this.#entities, hostId)
    return snapshot.resolve(hostOf(snapshot, hostId))
  }

  /** Everything that a connection to the host needs, including secrets in plain text. */
  async buildConnectContext(hostId: string): Promise<ConnectContext> {
    const snapshot = await loadSnapshotAround(this.#entities, hostId)
    const host = hostOf(snapshot, hostId)
    const resolved = snapshot.resolve(host)
    const chain = resolved.hostChain.value ?? []
    // The chain's own ids stand in for the hosts here; a jump host that cannot be found is
    // reported by the loop below, with its reason.
    throwIfInvalid(
      validateHostChain(
        host,
        chain,
        chain.map((id) => ({ id })),
      ),
    )
    const hops: ConnectContext['hops'] = []
    // The position of a hop is also its position in `chain`, which gives the id of one that was
    // not found.
    for (const [index, hop] of routeOf(host, resolved, snapshot.hosts).hops.entries()) {
      if (!hop) throw missingJump(host, whyNoHop(host, chain[index], snapshot))
      hops.push({ host: hop, ...(await this.#leg(hop, snapshot.resolve(hop))) })
    }
    // A set, because hops often share a key: a target with k1 and hops with k1 and k2 need two
    // keys, not three.
    const keyIds = new Set(
      [resolved, ...hops.map((hop) => hop.resolved)].map(({ effectiveKeyId }) => effectiveKeyId.value),
    )
    return {
      ...(await this.#leg(host, resolved)),
      hops,
      keys: [...keyIds].flatMap((id) => snapshot.keys.get(id ?? '') ?? []),
      certificates: snapshot.certificates.filter(({ keyId }) => keyIds.has(keyId)),
      personalCredential: (resolved.credentialsFromPersonal.value && snapshot.personalCredentials.get(hostId)) || null,
    }
  }

  /**
   * One login on the way, for the target or a hop. Only the first missing identity or key that is
   * really gone is reported.
   */
  async #leg({ vaultId }: Host, resolved: ResolvedHostConfig): Promise<ConnectLeg> {
    const { context } = this.#entities
    const loginVault = resolved.credentialsFromPersonal.value
      ? await getPersonalVault(context)
      : await getVault(context, vaultId)
    for (const ref of resolved.missingRefs) {
      const type = LOGIN_TYPES[ref.field]
      // Missing references of other kinds, such as a snippet, do not affect the login and are
      // passed over.
      if (!type || !(await this.#isGone(ref.id, type, loginVault))) continue
      const { kind, name } = holderOf(resolved, ref)
      return { resolved, missingLogin: { type, holder: kind === 'host' ? undefined : name } }
    }
    return { resolved }
  }

  /** The identities and keys of a personal vault may also be on another device only. */
  async #isGone(id: string, type: 'identity' | 'key', vault: Vault): Promise<boolean> {
    const { store } = this.#entities.context
    // Outside a personal vault, a missing reference is enough. In a personal one, it counts as
    // gone only if the store still has the item or a tombstone shows that it was deleted;
    // otherwise it may just not be on this device.
    if (!isPersonalKind(vault) || (await store.getItem(id))) return true
    return (await store.listTombstones(type)).some((deleted) => deleted.id === id)
  }
}

const LOGIN_TYPES: { readonly [Field in MissingRef['field']]?: 'identity' | 'key' } = {
  identityId: 'identity',
  keyId: 'key',
  'identity.keyId': 'key',
}

function whyNoHop({ label }: Host, id: string | undefined, { hosts }: ResolveSnapshot): string {
  // The route has a hop here, but the chain has no id for it.
  if (id === undefined) return `The group of ${label} no longer exists`
  const elsewhere = hosts.get(id)
  return elsewhere
    ? `The jump host ${elsewhere.label} is in another vault than ${label}`
    : `A jump host of ${label} no longer exists`
}

function missingJump({ label, id: hostId }: Host, reason: string): VelmarchError {
  return internalError('CHAIN_MISSING', `${reason}. Choose the jump hosts of ${label} again.`, { hostId })
}

export function hostOf({ hosts }: ResolveSnapshot, id: string): Host {
  const host = hosts.get(id)
  if (!host) throw errorWithText('NOT_FOUND_record', { id })
  return host
}

/**
 * The ids of the group and of all groups below it. With B in A and C in B, A gives A, B and C. The
 * loop also visits the ids it adds, and a cycle ends because the set ignores repeats.
 */
export function subtreeOf(groupId: string, groups: readonly Group[]): Set<string | null> {
  const children = Map.groupBy(groups, ({ parentGroupId }) => parentGroupId)
  const ids = new Set<string | null>([groupId])
  for (const id of ids) for (const child of children.get(id) ?? []) ids.add(child.id)
  return ids
}

const byId = <Item extends { id: string }>(items: readonly Item[]) => indexInSlices(items, ({ id }) => id)
