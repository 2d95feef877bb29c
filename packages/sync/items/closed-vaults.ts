import { isDeepStrictEqual } from 'node:util'
import { z } from 'zod'
import { ClosedVault } from '#core-model/account/sync-records'
import type { Vault } from '#core-model/records/entities'
import { isHeld } from '#services/vaults/vault-rules'
import type { Store } from '#store/store'
import type { EngineContext } from './context.ts'
import { keepRejectedEdits } from './rejected-edits.ts'

// A closed vault is one that this device may not use now. It takes no part in sync, and the code says why. Its records
// stay in use, unless it is hidden too. The reason is stored, so that windows can also show it after a restart without a
// connection.

export const CLOSED_VAULTS = 'sync.closedVaults'

type Session = Pick<EngineContext, 'session'>

export function closeVault({ session }: Session, vaultId: string, code: string): void {
  session.closedVaults.set(vaultId, code)
}

/** Closes a vault that the person has not accepted yet. Its items may be read all the same, but stay hidden. */
export function closeUntilAccepted(context: Session, vaultId: string, mayBeRead: boolean): void {
  closeVault(context, vaultId, 'TEAM_NOT_ACCEPTED')
  if (mayBeRead) context.session.pullOnly.add(vaultId)
}

/** Called each time that the list of vaults is read, before the decision about a vault, which may close it again. */
export function reopenVault({ session }: Session, vaultId: string): void {
  session.closedVaults.delete(vaultId)
  session.pullOnly.delete(vaultId)
}

export function isRead({ session }: Session, vaultId: string): boolean {
  return !session.closedVaults.has(vaultId) || session.pullOnly.has(vaultId)
}

/** Keeps the vault's records on this device, but neither shows nor uses them. A vault that opens is stored anew. */
export async function hideVault(
  { write, mayCopyOut }: Pick<EngineContext, 'write' | 'mayCopyOut'>,
  vault: Vault,
  held: NonNullable<Vault['held']>,
): Promise<void> {
  if (vault.held === held) return
  await write(async (store) => {
    if (held === 'deleted' && vault.teamId !== null) await keepRejectedEdits(store, vault, mayCopyOut(vault.teamId))
    await store.upsertVault({ ...vault, held })
  })
}

/** Called when the vault was removed from this device. */
export function forgetVault({ session }: Session, vaultId: string): void {
  session.forgetVault(vaultId)
  session.closedVaults.delete(vaultId)
}

export async function closedVaults({ meta }: Pick<Store, 'meta'>): Promise<ClosedVault[]> {
  return z
    .array(ClosedVault)
    .catch([])
    .parse((await meta.get(CLOSED_VAULTS)) ?? [])
}

/**
 * Stores the reasons of all closed vaults, except for deleted ones, which the owner finds among the team's. `teams` has
 * the teams of vaults that were never open on this device. Their names cannot be read, so the team's stands for them.
 */
export async function noteClosedVaults(
  { store, session, write }: Pick<EngineContext, 'store' | 'session' | 'write'>,
  teams: ReadonlyMap<string, string | null> = new Map(),
  teamName: (teamId: string | null) => string | undefined = () => undefined,
): Promise<void> {
  const before = await closedVaults(store)
  const known = await store.listVaults()
  const reasons = [...session.closedVaults].filter(([, code]) => code !== 'TEAM_VAULT_DELETED')
  const closed = reasons.map(([vaultId, code]): ClosedVault => {
    const vault = known.find(({ id }) => id === vaultId)
    const last = before.find((row) => row.vaultId === vaultId)
    const teamId = vault?.teamId ?? teams.get(vaultId) ?? last?.teamId ?? null
    const name = vault?.name ?? last?.name ?? teamName(teamId) ?? null
    return { vaultId, teamId, name, code, isHidden: !vault || isHeld(vault) }
  })
  if (!isDeepStrictEqual(closed, before)) await write((inner) => inner.meta.set(CLOSED_VAULTS, closed))
}
