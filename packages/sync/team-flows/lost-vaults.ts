import { createLogger } from '#core-model/logger'
import type { VaultWire } from '#contract/api/vaults'
import { holds } from '#crypto/checker/permissions'
import type { TeamStatement } from '#crypto/statements/codec'
import { concernsAccount, toVelmarchError } from '../client/errors.ts'
import { sealVaultName } from '../client/vault-name.ts'
import { hasAccess } from '../team-trust/gate.ts'
import type { TrustState } from '../team-trust/state.ts'
import { FIRST_VERSION, sealFirstKey } from './sealing.ts'

const logger = createLogger('core-sync')

/**
 * Creates vaults again that a server has lost because it was restored from a backup, on the device of anybody who has
 * access and may create vaults. They keep their ids and keys, so what the team has signed about them goes on to apply,
 * and devices send their items again. `vaults` is the server's current list. Returns whether there were any.
 */
export async function recreateLostVaults(state: TrustState, vaults: readonly VaultWire[]): Promise<boolean> {
  const { api, crypto, session, store } = state.ports
  const { me } = state
  if (!me) return false
  const listed = new Set(vaults.map(({ id }) => id))
  let isAny = false
  for (const { id, teamId, name, rotationRequired } of await store.listVaults()) {
    const statement = teamId === null || listed.has(id) ? undefined : state.heads.get(teamId)?.statement
    if (!teamId || !statement || !hasAccess(statement, id, me.userId, state.now) || !mayCreate(statement, me.userId))
      continue
    // An older server, or one that lacks the statement, would take the vault for a new one.
    if (!state.teams.find(teamId)?.newestStatement || state.status(teamId).isLost) continue
    const vaultKey = (await session.ring(id)).get(FIRST_VERSION)
    if (!vaultKey) continue
    try {
      const keys = await sealFirstKey(state, statement, id, vaultKey)
      const encName = sealVaultName(crypto, vaultKey, FIRST_VERSION, id, name)
      await api['vaults.create']({ body: { id, teamId, encName, keys, rotationRequired } })
      isAny = true
    } catch (error) {
      const failure = toVelmarchError(error)
      if (concernsAccount(failure)) throw failure
      // The vault exists, or was deleted, and only the person can decide about the copy.
      logger.warn('a lost vault was not created again', { vaultId: id, code: failure.code })
    }
  }
  return isAny
}

const mayCreate = (statement: TeamStatement, userId: string): boolean =>
  statement.ownerId === userId || (statement.v === 3 && holds(statement, userId, 'vaults.create'))
