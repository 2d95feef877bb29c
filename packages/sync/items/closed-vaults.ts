import type { Vault } from '#core-model/records/entities'
import type { EngineContext } from './context.ts'

// A closed vault is one that this device may not use now. It takes no part in sync, and the code says why. Its records
// stay in use, unless it is hidden too.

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
  { write }: Pick<EngineContext, 'write'>,
  vault: Vault,
  held: NonNullable<Vault['held']>,
): Promise<void> {
  if (vault.held === held) return
  await write((store) => store.upsertVault({ ...vault, held }))
}

/** Called when the vault was removed from this device. */
export function forgetVault({ session }: Session, vaultId: string): void {
  session.forgetVault(vaultId)
  session.closedVaults.delete(vaultId)
}
