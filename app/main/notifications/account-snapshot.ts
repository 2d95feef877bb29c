/*
 * Gathers the signed-in account's devices, teams and vaults into one object for the notification
 * hub, from the account, vault and sync services and the local store. What was deleted is offered
 * as functions, so those requests are made only when the hub calls them.
 */
import { memberName } from '#core-model/account/member-name'
import type { VelmarchApp } from '#services/app'
import type { AccountSnapshot } from '#sessions/notifications/account'

/** Null while no account is signed in. */
export async function accountSnapshot({
  account,
  vaults,
  sync,
  store,
  accountLink,
}: Pick<VelmarchApp, 'account' | 'vaults' | 'sync' | 'store' | 'accountLink'>): Promise<AccountSnapshot | null> {
  const { mode, user } = await account.status()
  // Returns before any request for devices, teams or passkeys is made.
  if (mode !== 'account' || !user) return null
  // An older server does not support passkeys.
  const passkeys = await sync?.account.passkeys().catch(() => undefined)
  // Without the app lock, a vault is hidden, but the account still has access to it.
  const gated = new Set(
    accountLink.syncState.closedVaults?.flatMap(({ vaultId, code }) => (code === 'TEAM_DEVICE_GATED' ? vaultId : [])),
  )
  // These run side by side, and if one fails the whole snapshot fails. A failure to read passkeys
  // only leaves that field out.
  const [devices, teams, shown] = await Promise.all([account['devices.list'](), account['teams.list'](), vaults.list()])
  return {
    userId: user.id,
    devices,
    teams: teams.map(({ id, name, ownerId, pendingOwnerId, members, declinedProposals }) => ({
      id,
      name,
      role: ownerId === user.id ? 'owner' : 'member',
      offeredOwnership: pendingOwnerId === user.id,
      declinedProposals,
      members: members.flatMap(({ userId }) =>
        userId === user.id ? [] : { id: userId, name: memberName(members, userId) ?? '' },
      ),
    })),
    vaults: [...shown, ...(await store.listVaults()).filter(({ id }) => gated.has(id))],
    ...(passkeys && { passkeys }),
    // The signer's id is reduced to whether it was this user.
    deletedTeams: async () => (await account['teams.deleted']()).teams,
    deletedVaults: async () =>
      (await account.teamTrust()).flatMap(({ deletedVaults = [] }) =>
        deletedVaults.map(({ vaultId, signedBy }) => ({ id: vaultId, byYou: signedBy === user.id })),
      ),
  }
}
