import { isSharedVault } from '#core-model/records/approvals'
import type { Vault } from '#core-model/records/entities'
import { refsOf } from '#core-model/records/entity-rules'
import type { StoredRecord } from '#store/types'
import type { EntityService, SaveOptions } from '../context.ts'
import { HostService } from '../hosts/hosts.ts'
import { getVault, visibleVaults } from '../vaults/vault-rules.ts'
import {
  APPROVED_TYPES,
  approvalOf,
  approve,
  deviceMeta,
  MADE_HERE,
  noteOwnEdits,
  originOf,
  type OwnEdits,
  ownEditsOf,
  versionOf,
} from './approvals.ts'
import { approveForward, type ForwardPorts, groupsAbove, mayStartByItself, pendingForward } from './forwards.ts'

interface Edit extends SaveOptions {
  stored: StoredRecord | undefined
  vault: Vault
}

/** Called within the transaction that has saved the record for the person or for this device. */
export async function noteOwnEdit(entities: EntityService, saved: StoredRecord, edit: Edit): Promise<void> {
  const { stored, vault, copyOf, verbatim } = edit
  if (!APPROVED_TYPES.has(saved.type)) return
  const { context } = entities
  const meta = deviceMeta(context.store)
  const version = versionOf(saved)
  if (copyOf !== undefined) {
    const source = await entities.get(copyOf)
    // What is in a vault of their own, the person can vouch for.
    const isForeign = source && isSharedVault(await getVault(context, source.vaultId))
    const own = isForeign ? await ownEditsOf(meta, source) : { origin: MADE_HERE }
    if (source) await noteOwnEdits(meta, saved.id, { ...own, version })
    return
  }
  if (stored) {
    // Also after a change of notes: from now on, the record names the person as its author.
    const own = await ownEditsOf(meta, stored)
    const left = { ...own.left, ...(isSharedVault(vault) && (await leftBy(entities, stored, saved))) }
    const chosen = { ...own.chosen, ...(await chosenIn(entities, stored, saved, Object.keys(left))) }
    await noteOwnEdits(meta, saved.id, { ...own, version, chosen, left })
  } else {
    // Nobody knows who has written what is restored.
    if (verbatim) return
    await noteOwnEdits(meta, saved.id, { origin: MADE_HERE, version })
  }
  // In a shared vault, an edit approves nothing that another member has changed before it.
  if (saved.type === 'port_forward_rule' && !(stored && isSharedVault(vault)))
    await approveForward(forwardPorts(entities), saved, { isExposureSeen: false })
}

/** The groups from which the record no longer inherits, as others have left them. */
async function leftBy(entities: EntityService, before: StoredRecord, after: StoredRecord): Promise<OwnEdits['left']> {
  if (!('config' in before && 'config' in after) || before.parentGroupId === after.parentGroupId) return {}
  const remaining = new Set((await groupsAbove(entities, after)).map(({ id }) => id))
  const left: OwnEdits['left'] = {}
  for (const group of await groupsAbove(entities, before)) {
    if (remaining.has(group.id)) continue
    const { origin, writing, left: further } = await ownEditsOf(deviceMeta(entities.context.store), group)
    Object.assign(left, further, writing && { [group.id]: { origin, writing } })
  }
  return left
}

/**
 * The person has seen what they choose: a jump host, for example, and what that host in turn refers to. Whoever returns
 * to a group that they had left, as by an undo, chooses nothing.
 */
async function chosenIn(
  entities: EntityService,
  before: StoredRecord,
  after: StoredRecord,
  left: readonly string[],
): Promise<Record<string, string>> {
  const idsIn = (record: StoredRecord) => refsOf(record).flatMap(({ id }) => id ?? [])
  const known = new Set([...idsIn(before), ...left])
  const origins: Record<string, string> = {}
  const ids = new Set(idsIn(after).filter((id) => !known.has(id)))
  // The loop also visits the entries that it adds.
  for (const id of ids) {
    const record = await entities.get(id)
    if (!record || !APPROVED_TYPES.has(record.type)) continue
    origins[id] = await originOf(deviceMeta(entities.context.store), record)
    for (const next of idsIn(record)) if (!known.has(next)) ids.add(next)
  }
  return origins
}

/** For records that the person moves, before the originals are deleted. */
export async function passOnApprovals(entities: EntityService, newIds: ReadonlyMap<string, string>): Promise<void> {
  const ports = forwardPorts(entities)
  for (const [from, to] of newIds) {
    const [original, copy] = [await entities.get(from), await entities.get(to)]
    if (original?.type === 'snippet') {
      const approval = await approvalOf(ports.meta, from)
      if (approval) await approve(ports.meta, to, approval)
    }
    if (original?.type !== 'port_forward_rule' || copy?.type !== 'port_forward_rule') continue
    if (!(await pendingForward(ports, original)) && (await mayStartByItself(ports, original)))
      await approveForward(ports, copy)
  }
}

export function forwardPorts(entities: EntityService): ForwardPorts {
  const { context } = entities
  const hosts = new HostService(entities)
  return {
    entities,
    meta: deviceMeta(context.store),
    vaults: () => visibleVaults(context),
    connectContext: (hostId) => hosts.buildConnectContext(hostId),
  }
}
