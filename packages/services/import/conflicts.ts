import type { Group, Host } from '#core-model/hosts/hosts'
import { addressOf, isPublic, type Machine, machineOf, pairMachines } from '#core-model/hosts/machine'
import { hostResolver } from '#core-model/hosts/resolve-host'
import { routeOf } from '#core-model/hosts/route'
import type { Identity } from '#core-model/keys/credentials'
import type { ImportDraft, ImportPreview } from '#core-model/records/import-records'
import type { Settings } from '#core-model/settings/settings'
import { filterInSlices, groupInSlices, indexInSlices, mapInSlices } from '#store/time-slice'
import type { EntityService } from '../context.ts'
import { loadResolveSnapshot } from '../hosts/hosts.ts'

type Conflict = ImportPreview['conflicts'][number]
type DraftHost = ImportDraft['hosts'][number]

/** Finds the hosts of the draft that a vault has already. */
export async function findConflicts(entities: EntityService, draft: ImportDraft): Promise<Conflict[]> {
  const drafts = await groupInSlices(draft.hosts, nameOf)
  const inFile = await readerOf(draft, entities.context.settings())
  const snapshot = await loadResolveSnapshot(entities)
  const saved = await filterInSlices(await entities.listAll('host'), (host) => drafts.has(nameOf(host)))
  const namesakes = await groupInSlices(saved, (host) => host.vaultId + nameOf(host))

  const conflicts = await mapInSlices(namesakes.values(), (hosts) => {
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
    return Array.from(pairMachines(ones, others), ([{ draftId, way }, other]): Conflict => {
      const { id: existingId, vaultId, localOnly: isLinked } = other.host
      const isRerouted = Boolean(way) && way !== other.way
      return {
        draftId,
        existingId,
        vaultId,
        groups: other.groups.toReversed(),
        ...(isRerouted && { isRerouted }),
        ...(isLinked && { isLinked }),
      }
    })
  })
  return conflicts.flat()
}

const nameOf = (host: Pick<Host, 'label' | 'address'>): string => JSON.stringify([host.label, addressOf(host)])

/** Returns what the file says about each of its hosts. */
async function readerOf(draft: ImportDraft, defaults: Settings): Promise<(host: DraftHost) => Machine> {
  const base = { vaultId: '', createdAt: 0, updatedAt: 0 }
  const toHost = (host: DraftHost): Host => {
    const { draftId: id, parentDraftId: parentGroupId, label, address, notes, chainDraftIds: hostChain } = host
    const config = { ...host.config, identityId: host.identityDraftId, hostChain }
    return { ...base, id, type: 'host', label, address, notes, parentGroupId, tagIds: [], config }
  }
  const hosts = await indexInSlices(await mapInSlices(draft.hosts, toHost), ({ id }) => id)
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
      isDoubtfulGate: gates.has(host.draftId) && !isPublic(host),
      // They all get the same group, of which the file says nothing.
      ...(draft.source === 'ssh_config' && { groups: [] }),
    }
  }
}
