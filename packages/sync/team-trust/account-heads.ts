/*
 * Keeps the account's shared notes as synced_settings items in its personal vault: the newest
 * known statement of each team, the rules version that the owner's devices sign with, and the
 * proposals that are already closed. Both writers first merge the stored notes through readNotes,
 * then hand the result and their change to writeNote, which puts a whole item back. Without a
 * personal vault, the notes read as empty and nothing is written.
 */
import { newId } from '#core-model/ids'
import { DAY_MS, MINUTE_MS } from '#core-model/expiry'
import type { OwnerDeviceRevs, ResolvedProposals, SyncedSettings } from '#core-model/settings/synced-settings'
import type { TrustedStatement } from '#crypto/checker/accept'
import { verifierRev } from '#crypto/checker/drafts'
import { isSigner } from '#crypto/checker/permissions'
import type { RecordedHeads, TrustState } from './state.ts'

// The account's devices share the newest statement of each team through the personal vault, so that no server can show
// one of them an older list.

/** Proposals expire after a week. */
const RESOLVED_KEPT_MS = 7 * DAY_MS + 5 * MINUTE_MS

type Note = Pick<SyncedSettings, 'id' | 'createdAt' | 'updatedAt' | 'teamHeads' | 'ownerDevices' | 'resolvedProposals'>
interface Notes {
  /** Two devices may each have created a note. Changes are written to the newest. */
  newest: Note | undefined
  heads: Record<string, RecordedHeads[string]>
  devices: OwnerDeviceRevs
  resolved: ResolvedProposals
}

export async function readNotes({ ports: { store } }: Pick<TrustState, 'ports'>): Promise<Notes> {
  const notes: Notes = { newest: undefined, heads: {}, devices: {}, resolved: {} }
  const vaultId = await personalVaultOf(store)
  if (vaultId === undefined) return notes
  const items = await store.listItems({ type: 'synced_settings', vaultId })
  // Oldest first, so that newest ends up as the item with the highest updatedAt. Items without
  // teamHeads are skipped, which is why writeNote puts teamHeads into whatever it writes.
  for (const item of items.filter(({ teamHeads }) => teamHeads).toSorted((a, b) => a.updatedAt - b.updatedAt)) {
    notes.newest = item
    // The higher epoch wins, whichever note holds it: with epoch 7 in the older note and 5 in the
    // newer one, 7 stays.
    for (const [teamId, head] of Object.entries(item.teamHeads ?? {}))
      if (head.epoch > (notes.heads[teamId]?.epoch ?? 0)) notes.heads[teamId] = head
    for (const [deviceId, device] of Object.entries(item.ownerDevices ?? {}))
      if (device.at > (notes.devices[deviceId]?.at ?? -1)) notes.devices[deviceId] = device
    Object.assign(notes.resolved, item.resolvedProposals)
  }
  return notes
}

/**
 * Signers tell their other devices about a team's newest statement, and owners also which version of the rules they
 * sign with.
 */
export async function recordHead(state: TrustState, teamId: string, { statement, hash }: TrustedStatement) {
  const { userId, now, ports } = state
  const isOwner = statement.ownerId === userId
  if (!isOwner && !(statement.v === 3 && isSigner(statement, userId))) return
  const known = state.recordedHeads[teamId]
  const isKnown = known !== undefined && known.epoch >= statement.epoch
  const notes = await readNotes(state)
  const { appVersion } = ports
  const deviceId = isOwner ? await ports.deviceId?.() : undefined
  const device = deviceId === undefined ? undefined : notes.devices[deviceId]
  const isDeviceKnown = device?.verifierRev === verifierRev && device.appVersion === appVersion
  // A signer who is not the owner has no deviceId here, so a known head ends the call. An owner's
  // device goes on until its own entry shows the current rules and app version.
  if (isKnown && (deviceId === undefined || isDeviceKnown)) return

  // The known head may be ahead of this statement: with epoch 9 recorded and 8 passed in, 9 is
  // written again.
  const head = isKnown ? known : { epoch: statement.epoch, hash }
  const own = { verifierRev, ...(appVersion !== undefined && { appVersion }), at: now }
  const isWritten = await writeNote(state, notes, {
    teamHeads: { ...notes.heads, [teamId]: head },
    ...(deviceId !== undefined && { ownerDevices: { ...notes.devices, [deviceId]: own } }),
  })
  if (isWritten) state.takeRecordedHeads({ ...state.recordedHeads, [teamId]: head })
}

/** Records a closed proposal, so that no other device of the account carries it out again. */
export async function noteResolvedProposal(state: TrustState, proposalId: string, createdAt: number): Promise<void> {
  const notes = await readNotes(state)
  // An entry made on day 0 is dropped once the clock reaches seven days and five minutes. The new
  // entry is added after this filter, so it is kept whatever its age.
  const kept = Object.entries(notes.resolved).filter(([, made]) => made + RESOLVED_KEPT_MS > state.now)
  await writeNote(state, notes, { resolvedProposals: { ...Object.fromEntries(kept), [proposalId]: createdAt } })
}

async function writeNote(
  { ports: { store }, now }: TrustState,
  { newest, heads }: Notes,
  change: Partial<Note>,
): Promise<boolean> {
  const vaultId = await personalVaultOf(store)
  if (vaultId === undefined) return false
  // The item is replaced as a whole, so fields that are not in the change are carried over, and
  // the change is spread last to win. The new updatedAt exceeds the old one even if this clock is
  // behind: with 1000 stored and a clock at 900 it becomes 1001, so readNotes still takes this
  // item as the newest.
  await store.putItem({
    id: newest?.id ?? newId(),
    vaultId,
    type: 'synced_settings',
    createdAt: newest?.createdAt ?? now,
    updatedAt: Math.max(now, newest ? newest.updatedAt + 1 : 0),
    values: {},
    teamHeads: heads,
    ...(newest?.ownerDevices && { ownerDevices: newest.ownerDevices }),
    ...(newest?.resolvedProposals && { resolvedProposals: newest.resolvedProposals }),
    ...change,
  })
  return true
}

async function personalVaultOf(store: TrustState['ports']['store']): Promise<string | undefined> {
  return (await store.listVaults()).find(({ kind }) => kind === 'personal')?.id
}
