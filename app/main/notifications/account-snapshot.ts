import type { VelmarchApp } from '#services/app'
import type { AccountSnapshot } from '#sessions/notifications/account'

/** Null while no account is signed in. */
export async function accountSnapshot({
  account,
  vaults,
  sync,
}: Pick<VelmarchApp, 'account' | 'vaults' | 'sync'>): Promise<AccountSnapshot | null> {
  const { mode, user } = await account.status()
  if (mode !== 'account' || !user) return null
  // An older server does not support passkeys.
  const passkeys = await sync?.account.passkeys().catch(() => undefined)
  const [devices, teams, allVaults] = await Promise.all([
    account['devices.list'](),
    account['teams.list'](),
    vaults.list(),
  ])
  return {
    userId: user.id,
    devices,
    teams: teams.map(({ id, name, ownerId, pendingOwnerId }) => ({
      id,
      name,
      role: ownerId === user.id ? 'owner' : 'member',
      offeredOwnership: pendingOwnerId === user.id,
    })),
    vaults: allVaults,
    ...(passkeys && { passkeys }),
    deletedTeams: async () => (await account['teams.deleted']()).teams,
  }
}
