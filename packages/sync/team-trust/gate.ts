import type { VaultWire } from '#contract/api/vaults'
import { signedVaultPolicy } from '#crypto/checker/vault-trust'
import { PURGE_AFTER_MS } from '#crypto/checker/vaults'
import type { TeamStatement } from '#crypto/statements/codec'
import { isPurged } from '#crypto/statements/statement-v3'
import { deviceGates } from './device-policy.ts'
import type { TeamRecord } from './records.ts'
import type { TrustState } from './state.ts'
import { type Findings, noFindings, type VaultGate } from './team-vaults.ts'

const NOT_SIGNED = 'TEAM_VAULT_NOT_SIGNED'
export const OWN_KEY_REPLACED = 'TEAM_OWN_KEY_REPLACED'

const closed = (code: string): VaultGate => ({ kind: 'closed', code })

export const hasAccess = (statement: TeamStatement, vaultId: string, userId: string, now: number): boolean =>
  signedVaultPolicy(statement, vaultId, userId, now) !== null

/** Decides about all vaults of teams, after every team was read. */
export function decideGates(
  state: TrustState,
  vaults: readonly VaultWire[],
  found: Pick<Findings, 'withheld' | 'unsigned'>,
): Findings {
  const awaitingAccess = new Map<string, string[]>()
  const findings = { ...noFindings(), ...found, awaitingAccess }
  for (const [teamId, own] of Map.groupBy(vaults, (vault) => vault.teamId)) {
    if (teamId === null) continue
    const facts = factsOf(state, teamId, found.withheld)
    const accepted: string[] = []
    for (const { id } of own) {
      const { gate, isAccepted } = decideGate(facts, id)
      findings.gates.set(id, gate)
      if (isAccepted) accepted.push(id)
    }
    const notSigned = own.filter(({ id }) => isClosedWith(findings.gates.get(id), NOT_SIGNED)).map(({ id }) => id)
    if (notSigned.length > 0) awaitingAccess.set(teamId, notSigned)
    if (accepted.length > 0)
      state.note(teamId, ({ acceptedVaults }) => ({
        acceptedVaults: [...new Set([...acceptedVaults, ...accepted])],
      }))
  }
  return findings
}

interface Facts {
  record: TeamRecord | undefined
  statement: TeamStatement | undefined
  userId: string
  now: number
  /** Another device has seen a signed statement, or the server withholds it. */
  mustBeSigned: boolean
  isDeviceGated: boolean
  isOwnKeyReplaced: boolean
}

function factsOf(state: TrustState, teamId: string, withheld: ReadonlySet<string>): Facts {
  return {
    record: state.find(teamId),
    statement: state.heads.get(teamId)?.statement,
    userId: state.userId,
    now: state.now,
    mustBeSigned: teamId in state.recordedHeads || withheld.has(teamId),
    isDeviceGated: Object.values(deviceGates(state, teamId)).includes(false),
    isOwnKeyReplaced: state.status(teamId).isOwnKeyReplaced,
  }
}

/** `isAccepted` means that the person need not be asked about the vault. */
function decideGate(facts: Facts, vaultId: string): { gate: VaultGate; isAccepted?: boolean } {
  const { record, statement, userId, now, mustBeSigned, isDeviceGated } = facts
  if (!record?.accepted) return { gate: { kind: 'pending' } }
  if (record.keyChange) return { gate: closed('MEMBER_KEY_CHANGED') }
  if (facts.isOwnKeyReplaced) return { gate: closed(OWN_KEY_REPLACED) }
  const isKnown = record.acceptedVaults.includes(vaultId)
  if (!statement) {
    const { legacyOwnerId: ownerId } = record
    if (mustBeSigned) return { gate: closed('TEAM_STATEMENTS_WITHHELD') }
    if (ownerId === null) return { gate: closed('TEAM_NOT_ACCEPTED') }
    if (!isKnown && ownerId !== userId) return { gate: { kind: 'pending' } }
    return { gate: { kind: 'open', mode: 'legacy', ownerId }, isAccepted: !isKnown }
  }

  const isDeleted = statement.v === 3 && statement.deletedVaults.some((row) => row.vaultId === vaultId)
  if (isDeleted) return { gate: closed('TEAM_VAULT_DELETED') }
  if (!hasAccess(statement, vaultId, userId, now)) return { gate: closed(NOT_SIGNED) }
  if (isDeviceGated) return { gate: closed('TEAM_DEVICE_GATED') }
  const maker = record.vaultMakers[vaultId]
  const isOwn = maker === userId || record.createdVaults.includes(vaultId)
  if (!isKnown && !isOwn) {
    if (statement.ownerId !== userId) return { gate: { kind: 'pending' } }
    if (statement.v === 3 && maker !== undefined) return { gate: { kind: 'pending', statement } }
  }
  return { gate: { kind: 'open', mode: 'signed', statement }, isAccepted: !isKnown }
}

/**
 * Opens vaults with an expiry time that no refresh has decided about yet, so that `closeEnded` can close them in time.
 * Access may expire while the application is closed, or while the server does not list the vault.
 */
export async function openFromDevice(state: TrustState): Promise<void> {
  await state.load()
  const { userId } = state.ports.session
  const vaults = await state.ports.store.listVaults()
  for (const { id, teamId, held } of vaults) {
    const statement = teamId === null || held || state.vaults.gate(id) ? undefined : state.heads.get(teamId)?.statement
    const access = statement?.vaults.find(({ vaultId }) => vaultId === id)?.access
    const hasEnd = access?.some((row) => row.userId === userId && row.expiresAt !== undefined)
    if (statement && hasEnd) state.vaults.setGate(id, { kind: 'open', mode: 'signed', statement })
  }
}

/** When the next access of this account expires. An owner's access never does. */
export function nextEnd({ vaults, now, ports }: TrustState): number | null {
  const { userId } = ports.session
  const ends = [...vaults.findings.gates].flatMap(([vaultId, gate]) => {
    if (gate.kind !== 'open' || gate.mode !== 'signed' || gate.statement.ownerId === userId) return []
    const vault = gate.statement.vaults.find((row) => row.vaultId === vaultId)
    return vault?.access.find((row) => row.userId === userId)?.expiresAt ?? []
  })
  const ahead = ends.filter((end) => end > now)
  return ahead.length > 0 ? Math.min(...ahead) : null
}

/** Works offline, because it uses the stored statements. Returns the ids of the vaults that it closed. */
export function closeEnded({ vaults, now, ports }: TrustState): string[] {
  const { userId } = ports.session
  if (userId === undefined) return []
  const ended = [...vaults.findings.gates].flatMap(([vaultId, gate]) => {
    const isOver = gate.kind === 'open' && gate.mode === 'signed' && !hasAccess(gate.statement, vaultId, userId, now)
    return isOver ? vaultId : []
  })
  for (const vaultId of ended) vaults.setGate(vaultId, closed(NOT_SIGNED))
  return ended
}

/** Whether to keep a vault that the server no longer lists: only the signed statement can remove it. */
export function keepsWithheldVault(state: TrustState, teamId: string, vaultId: string): boolean {
  const { userId } = state.ports.session
  if (userId === undefined) return false
  const record = state.find(teamId)
  if (record?.leaving && !state.teams.find(teamId)) return false
  const head = state.heads.get(teamId)
  return head ? hasAccess(head.statement, vaultId, userId, state.now) : record?.accepted === true
}

/**
 * Whether the owner's device keeps a copy of a vault that another signer deleted. It does so for a month after it first
 * saw the deletion, whatever the date in the statement.
 */
export async function keepsDeletedCopy(
  state: TrustState,
  teamId: string,
  vaultId: string,
  name: string,
): Promise<boolean> {
  const { now, ports } = state
  const { userId } = ports.session
  const statement = state.headV3(teamId)?.statement
  if (!statement || userId === undefined || statement.ownerId !== userId) return false
  const copy = state.record(teamId).deletedCopies.find((row) => row.vaultId === vaultId)
  const isRestored = statement.vaults.some((row) => row.vaultId === vaultId)
  const deletion = statement.deletedVaults.find((row) => row.vaultId === vaultId)

  let kept = copy && { ...copy, name: copy.name ?? name }
  if (isRestored || (copy && (await state.settledTime()) >= copy.purgeAfter)) kept = undefined
  else if (!copy && deletion && !isPurged(deletion) && deletion.signedBy !== userId) {
    const purgeAfter = Math.max(deletion.purgeAfter, now + PURGE_AFTER_MS)
    kept = { vaultId, deletedBy: deletion.signedBy, at: now, purgeAfter, name }
  }
  if (copy || kept)
    await state.update(teamId, ({ deletedCopies }) => ({
      deletedCopies: [...deletedCopies.filter((row) => row.vaultId !== vaultId), ...(kept ? [kept] : [])],
    }))
  return kept !== undefined
}

const isClosedWith = (gate: VaultGate | undefined, code: string): boolean =>
  gate?.kind === 'closed' && gate.code === code
