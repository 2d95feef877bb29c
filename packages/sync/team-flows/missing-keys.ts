import { fromB64U } from '#core-model/bytes'
import { createLogger } from '#core-model/logger'
import type { VaultWire } from '#contract/api/vaults'
import { isLive } from '#crypto/checker/compare'
import type { TeamStatement } from '#crypto/statements/codec'
import { concernsAccount, toVelmarchError } from '../client/errors.ts'
import { checkKeys } from '../team-trust/checked-keys.ts'
import { noteSealed } from '../team-trust/notes.ts'
import type { TrustState } from '../team-trust/state.ts'
import { sealRing } from './sealing.ts'

// A person keeps their signed access when they reset their account, or leave the team and return. But what was sealed
// for them before is lost, and only somebody with the vault's keys can seal these again.

const logger = createLogger('core-sync')

/**
 * On the owner's device, seals the vaults' keys for everybody who has access and cannot open them. `vaults` is the
 * server's current list. Returns whether the owner was among them.
 */
export async function sealMissingKeys(state: TrustState, vaults: readonly VaultWire[]): Promise<boolean> {
  let isOwn = false
  for (const vault of vaults) {
    const { id, teamId, awaitingKeys = [] } = vault
    const statement = teamId === null ? undefined : state.heads.get(teamId)?.statement
    if (!state.me || statement?.ownerId !== state.userId) continue
    const isOwnLost = await areOwnKeysLost(state, vault)
    for (const userId of new Set([...awaitingKeys, ...(isOwnLost ? [state.userId] : [])]))
      await sealAgain(state, statement, id, userId)
    isOwn ||= isOwnLost
  }
  return isOwn
}

/** Seals the keys of all vaults that a member has access to, after their new key was accepted. */
export async function sealVaultsFor(state: TrustState, teamId: string, userId: string): Promise<void> {
  const statement = state.heads.get(teamId)?.statement
  for (const { vaultId } of statement?.vaults ?? []) if (statement) await sealAgain(state, statement, vaultId, userId)
}

async function sealAgain(state: TrustState, statement: TeamStatement, vaultId: string, userId: string): Promise<void> {
  const { api } = state.ports
  const access = statement.vaults
    .find((vault) => vault.vaultId === vaultId)
    ?.access.find((row) => row.userId === userId && isLive(row, state.now))
  if (!access && userId !== statement.ownerId) return
  const { permission, expiresAt } = access ?? { permission: 'edit' }
  try {
    const { keys: recipient } = await checkKeys(state, statement, userId, await state.keys.fresh(userId))
    const keys = await sealRing(state, vaultId, { userId, ...recipient })
    if (keys.length === 0) return
    const body = { permission, keys, ...(expiresAt !== undefined && { expiresAt }) }
    await api['vaults.members.grant']({ params: { id: vaultId, userId }, body })
    if (userId !== state.userId) await noteSealed(state, statement.teamId, [userId])
  } catch (error) {
    const failure = toVelmarchError(error)
    if (concernsAccount(failure)) throw failure
    // For example, the owner has not compared the member's new safety number yet.
    logger.warn('vault keys not sealed again', { vaultId, userId, code: failure.code })
  }
}

/** Checked once per run: whether the server's keys for this account were sealed before it was reset. */
async function areOwnKeysLost({ me, ports, vaults }: TrustState, { id, keys }: VaultWire): Promise<boolean> {
  if (!me || vaults.sealsChecked.has(id)) return false
  vaults.sealsChecked.add(id)
  const ring = await ports.session.ring(id)
  return keys.some(({ keyVersion, wrapped }) => {
    if (!ring.has(keyVersion)) return false
    try {
      ports.crypto.boxSealOpen(fromB64U(wrapped), me.keys.boxPk, me.keys.boxSk).fill(0)
      return false
    } catch {
      return true
    }
  })
}
