import type { Group, Host } from '#core-model/hosts/hosts'
import { type Machine, machineKey, machineOf, pairMachines } from '#core-model/hosts/machine'
import { hostResolver } from '#core-model/hosts/resolve-host'
import type { Identity } from '#core-model/keys/credentials'
import type { ImportDraft, ImportPreview } from '#core-model/records/import-records'
import type { Settings } from '#core-model/settings/settings'
import { filterInSlices, groupInSlices, indexInSlices, mapInSlices } from '#store/time-slice'
import type { EntityService } from '../context.ts'
import { loadResolveSnapshot } from '../hosts.ts'

type Conflict = ImportPreview['conflicts'][number]
type DraftHost = ImportDraft['hosts'][number]

/** Finds the hosts of the draft that a vault has already, wherever they have been sorted since. */
export async function findConflicts(entities: EntityService, draft: ImportDraft): Promise<Conflict[]> {
  const drafts = await groupInSlices(draft.hosts, machineKey)
  const inFile = await readerOf(draft, entities.context.settings())
  const snapshot = await loadResolveSnapshot(entities)
  const saved = await filterInSlices(await entities.listAll('host'), (host) => drafts.has(machineKey(host)))
  const savedByKey = await groupInSlices(saved, machineKey)

  const conflicts = await mapInSlices(savedByKey, ([key, known]) => {
    const ones = new Map(drafts.get(key)!.map((host) => [inFile(host), host.draftId]))
    return [...Map.groupBy(known, ({ vaultId }) => vaultId)].flatMap(([vaultId, namesakes]) => {
      const others = new Map(
        namesakes.map((host) => {
          const machine = machineOf(host, snapshot)
          // The way of a linked host stands in the person's ssh_config file.
          return [host.localOnly ? { ...machine, way: UNSAID } : machine, host]
        }),
      )
      return Array.from(pairMachines([...ones.keys()], [...others.keys()]), ([one, other]): Conflict => {
        const { id: existingId, localOnly: isLinked } = others.get(other)!
        const groups = other.groups.toReversed()
        return { draftId: ones.get(one)!, existingId, vaultId, groups, ...(isLinked && { isLinked }) }
      })
    })
  })
  return conflicts.flat()
}

const UNSAID = { value: undefined, isInherited: true }

/** Returns what the file says about each of its hosts. */
async function readerOf(draft: ImportDraft, defaults: Settings): Promise<(host: DraftHost) => Machine> {
  const base = { vaultId: '', createdAt: 0, updatedAt: 0 }
  const toHost = (host: DraftHost): Host => {
    const { draftId: id, parentDraftId: parentGroupId, label, address, notes, chainDraftIds: hostChain } = host
    const config = {
      ...host.config,
      identityId: host.identityDraftId,
      hostChain: hostChain.length > 0 ? hostChain : undefined,
    }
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
  // Most lists have no column for jump hosts and proxies. In the files of a program, a host without any is reached directly.
  const isList = draft.source === 'csv' || draft.source === 'json'
  const hasWays = !isList || draft.hosts.some(({ chainDraftIds, config }) => chainDraftIds.length > 0 || config.proxy)
  return ({ draftId }) => {
    const machine = machineOf(hosts.get(draftId)!, { hosts, groups, resolve })
    return {
      ...machine,
      ...(!hasWays && { way: UNSAID }),
      // They all get the same group, of which the file says nothing.
      ...(draft.source === 'ssh_config' && { groups: [] }),
    }
  }
}
