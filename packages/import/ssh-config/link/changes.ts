// Transfers the person's changes in the group of linked hosts to the ssh_config file.
import { isDeepStrictEqual } from 'node:util'
import { errorWithText } from '#core-model/error-text'
import { isVelmarchError } from '#core-model/errors'
import type { ConfigOverrides } from '#core-model/hosts/host-config'
import type { Host } from '#core-model/hosts/hosts'
import type { EntityService } from '#services/context'
import { filterInSlices, indexInSlices, yieldIfOverdue } from '#store/time-slice'
import type { ForwardSpec } from '../../addresses.ts'
import { type Change, forwardKey, type HostEdit, REFUSED } from '../edit.ts'
import { isPlainName, jumpHop, MISSING_HOP } from '../lines.ts'
import { isWritableEntry, type LinkedFolder, type LinkEntry } from './entries.ts'

/** The differences from the state in which the link last left the group. */
export async function findChanges(entities: EntityService, folder: LinkedFolder): Promise<Change[]> {
  // Entries hold the values last stored by the link, and stale records have no entry, so edits to
  // stale records yield no change here.
  const { groupId, entries, staleIds } = folder
  const { vaultId } = await entities.require(groupId)
  // Covers the whole vault, because a linked host may have been moved out of the group and a jump
  // host may never have been in it.
  const hosts = await indexInSlices(await entities.list('host', vaultId), ({ id }) => id)
  const rules = Map.groupBy(await entities.list('port_forward_rule', vaultId), ({ hostId }) => hostId)
  // An undefined `hostChain` stays undefined and leaves the jump setting alone, whereas an empty
  // list is truthy and reaches `jumpSpec`, which turns it into null.
  const fileEdit = ({ hostChain, ...edit }: RecordEdit, newAlias?: string): HostEdit => {
    // The editor only knows the aliases of the main file.
    const isIncluded = ({ host }: LinkEntry) => host?.readOnly && host.alias === newAlias
    if (newAlias && entries.values().some(isIncluded)) throw errorWithText('SSH_CONFIG_taken', { alias: newAlias })
    return { ...edit, proxyJump: hostChain && jumpSpec(hostChain, hosts, entries) }
  }
  // For an edit, `newAlias` is undefined unless the label changed, which skips the check for a
  // taken alias. An addition passes its label explicitly, since `editOf` sees no rename there.
  const changeOf = (kind: 'edit' | 'add', alias: string, edit: RecordEdit, newAlias = edit.alias): Change => {
    try {
      return { kind, alias, edit: fileEdit(edit, newAlias) }
    } catch (error) {
      // A refusal becomes an undo that carries its reason, so one unwritable host does not stop
      // the others. Unexpected errors still end the whole search.
      if (!isVelmarchError(error, REFUSED)) throw error
      return { kind: 'undo', refusal: error.toJSON() }
    }
  }

  const removals: Change[] = []
  const edits: Change[] = []
  const renames: Change[] = []
  for (const entry of entries.values()) {
    await yieldIfOverdue()
    const alias = entry.snapshot.label
    const record = hosts.get(entry.hostId)
    // Undefined when the record was deleted. A host without rules has no group in the map, hence
    // the empty list.
    const edit = record && editOf(entry, record, rules.get(record.id) ?? [])
    const isEdited = !edit || Object.values(edit).some((value) => value !== undefined)
    // An unchanged record that was moved elsewhere does not stop here: the next line answers it
    // with an undo.
    if (!isEdited && record?.parentGroupId === groupId) continue
    // Derived hosts and those from included files cannot be written either, so even their deletion
    // is undone.
    if (!isEdited || !isWritableEntry(entry)) edits.push({ kind: 'undo' })
    else if (!edit) removals.push({ kind: 'remove', alias })
    else (edit.alias ? renames : edits).push(changeOf('edit', alias, edit))
  }

  // Stale records are in the group without an entry, so without the last check they would be added
  // to the file a second time.
  const isNew = ({ id, parentGroupId }: Host) => parentGroupId === groupId && !entries.has(id) && !staleIds.has(id)
  const additions = (await filterInSlices(hosts.values(), isNew)).map((record): Change => {
    const { label, config } = record
    // The values that a bare Host block already implies. With port 22 on both sides no port is
    // written, while 2222 is compared with undefined and ends up in the edit.
    const blank = { label, address: label, config: config.sshPort === 22 ? { sshPort: 22 } : {} }
    const edit = editOf({ snapshot: blank }, record, rules.get(record.id) ?? [])
    return changeOf('add', label, edit, label)
  })
  // Renames come last, because they also change the ProxyJump lines that the other changes have added.
  return [...removals, ...edits, ...additions, ...renames]
}

/**
 * Holds the jump hosts as record ids, which `fileEdit` later turns into the text for the file.
 */
type RecordEdit = Omit<HostEdit, 'proxyJump'> & { hostChain?: string[] }

/**
 * In the result, undefined means unchanged, and null means that the record no longer has a value
 * of its own.
 */
function editOf({ snapshot: before, host }: Omit<LinkEntry, 'hostId'>, record: Host, rules: ForwardSpec[]): RecordEdit {
  // Both sides pass through the same conversion before they are compared, so an empty user name
  // and a missing one count as equal.
  const changed = <Value>(valueOf: (config: ConfigOverrides) => Value) =>
    isDeepStrictEqual(valueOf(before.config), valueOf(record.config)) ? undefined : valueOf(record.config)
  // Sets of keys ignore order and duplicates. Rules are compared with the file's forwards, as the
  // snapshot has none, and one difference puts the full list of rules in the edit.
  const keysOf = (list: ForwardSpec[]) => new Set(list.map(forwardKey))
  return {
    alias: record.label === before.label ? undefined : record.label,
    hostName: hostNameEdit(before, record, host?.hasFixedAddress),
    user: changed(({ username }) => username || null),
    port: changed(({ sshPort }) => sshPort ?? null),
    hostChain: changed(({ hostChain }) => hostChain ?? []),
    forwardAgent: changed(({ agentForwarding }) => (agentForwarding ? agentForwarding !== 'off' : null)),
    serverAliveInterval: changed(({ keepaliveIntervalSec }) => keepaliveIntervalSec ?? null),
    forwards: keysOf(host?.forwards ?? []).symmetricDifference(keysOf(rules)).size > 0 ? rules : undefined,
  }
}

/**
 * If "db" with address "db" is renamed to "web", the result is "db". If its address becomes "web"
 * too, the result is null, because the alias alone then leads there.
 */
function hostNameEdit(before: LinkEntry['snapshot'], { label, address }: Host, isFixed = false): HostEdit['hostName'] {
  if (address !== before.address) return address === label ? null : address
  // An address that was derived from the old alias must be written explicitly, or the new alias would lead to another
  // machine.
  return !isFixed && label !== before.label && address !== label ? address : undefined
}

/**
 * Gives the hops in the order of the chain, separated by commas.
 */
function jumpSpec(chain: string[], hosts: ReadonlyMap<string, Host>, entries: LinkedFolder['entries']): string | null {
  const hops = chain.map((id) => {
    const entry = entries.get(id)
    // Uses the label from the snapshot, not the current one: a jump host renamed in the same pass
    // still has its old alias in the file when this is written. A derived host's label is the hop
    // as the file spells it, such as "bob@gate:2200".
    if (entry && (!entry.host || isPlainName(entry.host.alias))) return entry.snapshot.label
    const host = hosts.get(id)
    if (!host) return MISSING_HOP
    const { username: user, sshPort: port } = host.config
    const hop = jumpHop({ user: user ?? undefined, host: host.address, port })
    if (!hop) throw errorWithText('SSH_CONFIG_value', { value: user ?? '' })
    return hop
  })
  // An empty chain joins to an empty string, which becomes null.
  return hops.join() || null
}
