import type { Group, Host } from '#core-model/hosts/hosts'
import { addressOf, isInItsGroup, isInPlace, type Machine, machineOf, pairMachines } from '#core-model/hosts/machine'
import { hostResolver } from '#core-model/hosts/resolve-host'
import { routeOf } from '#core-model/hosts/route'
import type { Identity } from '#core-model/keys/credentials'
import type { ImportDraft, ImportPreview } from '#core-model/records/import-records'
import type { Settings } from '#core-model/settings/settings'
import { filterInSlices, groupInSlices, indexInSlices, mapInSlices } from '#store/time-slice'
import type { EntityService } from '../context.ts'
import { loadResolveSnapshot, type ResolveSnapshot } from '../hosts/hosts.ts'

type Conflict = ImportPreview['conflicts'][number]
type DraftHost = ImportDraft['hosts'][number]

/** Finds the hosts of the draft that a vault has already. */
export async function findConflicts(entities: EntityService, draft: ImportDraft): Promise<Conflict[]> {
  const drafts = await groupInSlices(
    draft.hosts.filter(({ isOnlyHop }) => !isOnlyHop),
    nameOf,
  )
  const snapshot = await loadResolveSnapshot(entities)
  const inFile = await readerOf(draft, entities.context.settings(), snapshot)
  const saved = await filterInSlices(await entities.listAll('host'), (host) => drafts.has(nameOf(host)))
  const namesakes = await groupInSlices(saved, (host) => host.vaultId + nameOf(host))

  const candidates = await mapInSlices(namesakes.values(), (hosts) => {
    const ones = drafts.get(nameOf(hosts[0]!))!.map((host) => ({ ...inFile(host), draftId: host.draftId }))
    const others = hosts.map((host) => {
      const machine = machineOf(host, snapshot)
      const { hops } = routeOf(host, snapshot.resolve(host), snapshot.hosts)
      return {
        ...machine,
        // That of a linked host stands in the person's ssh_config file.
        way: host.localOnly ? null : machine.way,
        isWayInFile: hops.some((hop) => hop && drafts.has(nameOf(hop))),
        host,
      }
    })
    return { ones, others, pairs: pairMachines(ones, others) }
  })

  // If several customers have these names, a list without groups is that of the one whose passwords it has.
  const customer = commonGroups(
    candidates.flatMap(({ pairs }) =>
      [...pairs].flatMap(([one, other]) => (one.password && one.password === other.password ? other : [])),
    ),
  )
  const isOfCustomer = ({ groups }: Machine) => customer.isSubsetOf(new Set(groups))
  let areSeveral = false
  for (const { ones, others, pairs } of candidates) {
    if (pairs.size === ones.length || customer.size === 0) continue
    const taken = new Set(pairs.values())
    const open = ones.filter((one) => one.groups.length === 0 && !pairs.has(one))
    const found = pairMachines(
      open,
      others.filter((other) => !taken.has(other) && isOfCustomer(other)),
    )
    for (const [one, other] of found) pairs.set(one, other)
    areSeveral ||= found.size > 0
  }

  // Part of the list lies where it says, and nobody else has its names: the rest was moved since.
  const isOwnList =
    candidates.every(({ others }) => others.length === 1) &&
    candidates.some(({ pairs }) => [...pairs].some(([one, other]) => isInItsGroup(one, other)))

  return candidates.flatMap(({ pairs }) =>
    Array.from(pairs, ([one, other]): Conflict => {
      const { id: existingId, vaultId, localOnly: isLinked } = other.host
      const isElsewhere = !isInPlace(one, other) || (areSeveral && !isOfCustomer(other))
      return {
        draftId: one.draftId,
        existingId,
        vaultId,
        groups: other.groups.toReversed(),
        ...(isElsewhere && { isElsewhere }),
        ...(isElsewhere && isOwnList && !one.isGate && { isMoved: true }),
        ...(isLinked && { isLinked }),
      }
    }),
  )
}

/** The draft as a person sees it: without jump hosts that may be saved ones. */
export async function withoutSavedHops(entities: EntityService, draft: ImportDraft): Promise<ImportDraft> {
  if (!draft.hosts.some(({ isOnlyHop }) => isOnlyHop)) return draft
  const names = new Set((await entities.listAll('host')).flatMap((host) => [host.label, addressOf(host)]))
  const hosts = draft.hosts.filter((host) => !host.isOnlyHop || !(names.has(host.label) || names.has(addressOf(host))))
  return { ...draft, hosts, stats: { ...draft.stats, hosts: hosts.length } }
}

/** The names of the groups that all of these are in. */
const commonGroups = (machines: readonly Machine[]): Set<string> =>
  machines
    .map(({ groups }) => new Set(groups))
    .reduce((common, groups) => common.intersection(groups), new Set(machines[0]?.groups))

const nameOf = (host: Pick<Host, 'label' | 'address'>): string => JSON.stringify([host.label, addressOf(host)])

/** Returns what the file says about each of its hosts. */
async function readerOf(
  draft: ImportDraft,
  defaults: Settings,
  saved: ResolveSnapshot,
): Promise<(host: DraftHost) => Machine> {
  const base = { vaultId: '', createdAt: 0, updatedAt: 0 }
  const toHost = (host: DraftHost): Host => {
    const { draftId: id, parentDraftId: parentGroupId, label, address, notes, chainDraftIds: hostChain } = host
    const config = { ...host.config, identityId: host.identityDraftId, hostChain }
    return { ...base, id, type: 'host', label, address, notes, parentGroupId, tagIds: [], config }
  }
  const hosts = await indexInSlices(await mapInSlices(draft.hosts, toHost), ({ id }) => id)
  const onlyHops = draft.hosts.filter(({ isOnlyHop }) => isOnlyHop)
  const named = await groupInSlices(onlyHops.length > 0 ? saved.hosts.values() : [], ({ label }) => label)
  for (const { draftId, label } of onlyHops) {
    const [hop, ...others] = named.get(label) ?? []
    const place = hop && { address: hop.address, config: { sshPort: saved.resolve(hop).sshPort.value ?? undefined } }
    // Of several, nobody knows yet which one is meant.
    if (others.length > 0) hosts.delete(draftId)
    else if (place) hosts.set(draftId, { ...hosts.get(draftId)!, ...place })
  }
  const groups = new Map(
    draft.groups.map(({ draftId: id, parentDraftId: parentGroupId, name, config }): [string, Group] => [
      id,
      { ...base, id, type: 'group', name, parentGroupId, config },
    ]),
  )
  const identities = new Map(
    draft.identities.map(({ draftId: id, label, username, password }): [string, Identity] => [
      id,
      { ...base, id, type: 'identity', label, username, password, keyId: null },
    ]),
  )
  const resolve = hostResolver({ groupsById: groups, identitiesById: identities, keysById: new Map(), defaults })
  const gates = new Set(draft.hosts.flatMap(({ chainDraftIds }) => chainDraftIds))
  return (host) => {
    const machine = machineOf(hosts.get(host.draftId)!, { hosts, groups, resolve })
    return {
      ...machine,
      // A list without jump hosts does not say that there are none: those of a group have them from there.
      way: machine.way || null,
      isGate: gates.has(host.draftId),
      // They all get the same group, of which the file says nothing.
      ...(draft.source === 'ssh_config' && { groups: [] }),
    }
  }
}
