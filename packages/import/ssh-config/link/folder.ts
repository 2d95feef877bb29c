// Transfers the hosts of the ssh_config file to the group of linked hosts.
import { isDeepStrictEqual } from 'node:util'
import { isVelmarchError } from '#core-model/errors'
import type { Group, Host } from '#core-model/hosts/hosts'
import { FILE_KEYS } from '#core-model/hosts/ssh-config'
import { newId, newRecord } from '#core-model/ids'
import { createLogger } from '#core-model/logger'
import { cutText } from '#core-model/text/cut-text'
import type { EntityService } from '#services/context'
import { undoDeletion } from '#services/records/deletion'
import { getPersonalVault } from '#services/vaults/personal-vault'
import { filterInSlices, indexInSlices, yieldIfOverdue } from '#store/time-slice'
import type { StoredRecord } from '#store/types'
import { forwardLabel } from '../../addresses.ts'
import { forwardKey } from '../edit.ts'
import type { ParsedConfig } from '../linked.ts'
import { entriesFor, type LinkedFolder, type LinkEntry } from './entries.ts'

const LINK_GROUP_NAME = 'SSH config'

/** Stores the group's id, so that it is found after the person has renamed it. */
const GROUP_META = 'device.sshConfigGroup'
/** Stores the `Memory`. */
const MEMORY_META = 'device.sshConfigMemory'
/** The hosts of a large file. Older ones are forgotten, with their passwords. */
const MOST_GONE = 5000
const LOCAL_ONLY = { localOnly: true }

const logger = createLogger('ssh-config-link')

/**
 * What the group lacks of hosts that may come back to the file, also after the next start: the folder with a file that
 * names them is often not mounted yet when the computer is turned on, or no longer when it is turned off.
 */
interface Memory {
  /** The records of hosts that have left the file, latest last. */
  gone: StoredRecord[]
  /** Each host's ProxyCommand, by id: no record holds it. */
  commands: Record<string, string>
}

/** Updates the group to the hosts of the file. Writes only the records that differ. */
export async function reconcile(
  entities: EntityService,
  config: Pick<ParsedConfig, 'hosts' | 'jumpHosts'>,
  previous: LinkedFolder | undefined,
): Promise<LinkedFolder> {
  const group = (await findGroup(entities)) ?? (await createGroup(entities))
  const all = await entities.list('host', group.vaultId)
  const rows = await filterInSlices(
    all,
    ({ id, parentGroupId }) => parentGroupId === group.id || Boolean(previous?.entries.has(id)),
  )
  const { meta } = entities.context.store
  const memory = { gone: [], commands: {}, ...((await meta.get(MEMORY_META)) as Memory | null) }
  const present = new Set(all.map(({ id }) => id))
  const gone = memory.gone.filter((record) => !present.has(hostIdOf(record)))
  const { wanted, entries, returned } = await identify(config, { ...memory, gone }, rows, previous)
  const returnedIds = new Set(returned.map(({ id }) => id))
  const back = gone.filter((record) => returnedIds.has(hostIdOf(record)))
  if (back.length > 0)
    await undoDeletion(entities, { deleted: back, whole: new Map(), changed: [], secrets: new Map() })
  const stored = await indexInSlices<Host, string>([...rows, ...returned], ({ id }) => id)
  const staleIds = new Set<string>()

  const put = async (entry: LinkEntry) => {
    const saved = await putHost(entities, group, stored.get(entry.hostId), entry)
    if (saved) return void stored.set(saved.id, saved)
    entries.delete(entry.hostId)
    if (stored.has(entry.hostId)) staleIds.add(entry.hostId)
  }
  // All records must exist before a list of jump hosts refers to them.
  for (const entry of wanted) if (!stored.has(entry.hostId)) await put(withoutChain(entry))
  for (const entry of entries.values()) await put(entry)

  const unwanted = await filterInSlices(stored.keys(), (id) => !entries.has(id) && !staleIds.has(id))
  const { deleted } = await entities.delete(unwanted)
  await reconcileRules(entities, group, entries)
  const stillGone = gone.filter((record) => !entries.has(hostIdOf(record)))
  const next: Memory = { gone: [...stillGone, ...deleted].slice(-MOST_GONE), commands: {} }
  for (const { id } of next.gone) if (memory.commands[id]) next.commands[id] = memory.commands[id]
  for (const { hostId, host } of entries.values()) if (host?.proxyCommand) next.commands[hostId] = host.proxyCommand
  if (!isDeepStrictEqual(next, memory)) await meta.set(MEMORY_META, next)
  return { groupId: group.id, entries, staleIds }
}

const hostIdOf = (record: StoredRecord) => (record.type === 'port_forward_rule' ? record.hostId : record.id)

/**
 * Another branch of one's dotfiles, or a folder that is not mounted, may take a host out of the file for a while. It comes
 * back with its password and notes, unless the name now leads to another machine, or through one.
 */
async function identify(
  config: Parameters<typeof reconcile>[1],
  { gone, commands }: Memory,
  rows: Host[],
  previous: LinkedFolder | undefined,
) {
  let returned = gone.filter((record) => record.type === 'host')
  for (;;) {
    const wanted = await entriesFor(config, await idAllocator([...returned, ...rows], previous))
    const entries = await indexInSlices(wanted, ({ hostId }) => hostId)
    const named = returned.filter(({ id }) => entries.has(id))
    const others = new Set(named.filter((host) => !leadsAsBefore(host, commands[host.id], entries.get(host.id)!)))
    if (others.size === 0) return { wanted, entries, returned: named }
    // They get new ids, by which those behind them are recognised next.
    returned = returned.filter((host) => !others.has(host))
  }
}

function leadsAsBefore({ address, config }: Host, command: string | undefined, { host, snapshot }: LinkEntry): boolean {
  if (snapshot.address !== address || host?.proxyCommand !== command) return false
  return (['username', 'sshPort', 'hostChain'] as const).every((key) =>
    isDeepStrictEqual(snapshot.config[key], config[key]),
  )
}

/** Deletes the group with its content, and the linked hosts that were moved out of it. */
export async function removeFolder(entities: EntityService, folder: LinkedFolder | undefined): Promise<void> {
  const group = await findGroup(entities)
  const hostIds = folder ? [...folder.entries.keys(), ...folder.staleIds] : []
  await entities.delete(group ? [group.id, ...hostIds] : hostIds, { cascade: true })
  await entities.context.store.meta.set(MEMORY_META, null)
}

export async function findGroup(entities: EntityService): Promise<Group | undefined> {
  const groupId = await entities.context.store.meta.get(GROUP_META)
  const groups = await entities.listAll('group')
  return (
    groups.find(({ id }) => id === groupId) ??
    groups.find(({ localOnly, parentGroupId, name }) => localOnly && parentGroupId === null && name === LINK_GROUP_NAME)
  )
}

async function createGroup(entities: EntityService): Promise<Group> {
  const { context } = entities
  const record = newRecord((await getPersonalVault(context)).id, context.clock())
  await context.store.meta.set(GROUP_META, record.id)
  return entities.save({ ...record, type: 'group', name: LINK_GROUP_NAME, parentGroupId: null, config: {} }, LOCAL_ONLY)
}

/**
 * A label keeps its previous record, or gets one that the person has created or renamed accordingly. No record is used
 * twice.
 */
async function idAllocator(rows: Host[], previous: LinkedFolder | undefined): Promise<(label: string) => string> {
  const free = await indexInSlices(rows, ({ id }) => id)
  const byLabel = await indexInSlices(rows, ({ label }) => label)
  const linked = await indexInSlices(previous?.entries.values() ?? [], ({ snapshot }) => snapshot.label)
  return (label) => [linked.get(label)?.hostId, byLabel.get(label)?.id].find((id) => id && free.delete(id)) ?? newId()
}

function withoutChain(entry: LinkEntry): LinkEntry {
  const { hostChain: _hostChain, ...config } = entry.snapshot.config
  return { ...entry, snapshot: { ...entry.snapshot, config } }
}

/** Undefined if the record cannot store the file's values. */
async function putHost(
  entities: EntityService,
  group: Group,
  row: Host | undefined,
  { hostId, snapshot }: LinkEntry,
): Promise<Host | undefined> {
  await yieldIfOverdue()
  const own = { ...row?.config }
  for (const key of FILE_KEYS) delete own[key]
  const base = row ?? { ...newRecord(group.vaultId, entities.context.clock()), id: hostId, tagIds: [], notes: '' }
  const config = { ...own, ...snapshot.config }
  const host: Host = { ...base, ...snapshot, type: 'host', parentGroupId: group.id, config }
  try {
    return isDeepStrictEqual(host, row) ? row : await entities.save(host, LOCAL_ONLY)
  } catch (error) {
    if (!isVelmarchError(error, 'VALIDATION')) throw error
    logger.warn('a host of ~/.ssh/config could not be shown', { host: host.label, error: error.message })
    return undefined
  }
}

async function reconcileRules(entities: EntityService, { vaultId }: Group, entries: LinkedFolder['entries']) {
  const rules = Map.groupBy(await entities.list('port_forward_rule', vaultId), ({ hostId }) => hostId)
  const unwanted = []
  for (const { hostId, host } of entries.values()) {
    await yieldIfOverdue()
    const missing = new Map(host?.forwards.map((forward) => [forwardKey(forward), forward]))
    for (const rule of rules.get(hostId) ?? []) if (!missing.delete(forwardKey(rule))) unwanted.push(rule.id)
    for (const forward of missing.values()) {
      const label = cutText(forwardLabel(forward), 256)
      await entities.save(
        {
          ...newRecord(vaultId, entities.context.clock()),
          ...forward,
          hostId,
          type: 'port_forward_rule',
          label,
          autoStart: 'none',
        },
        LOCAL_ONLY,
      )
    }
  }
  await entities.delete(unwanted)
}
