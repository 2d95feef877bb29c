import { z } from 'zod'
import type { VelmarchApp } from '#services/app'
import type { AccountSnapshot } from '#sessions/notifications/account'

const DeletedTeams = z.object({ teams: z.array(z.object({ id: z.string(), byYou: z.boolean() })) })

/** Null while no account is signed in. */
export async function accountSnapshot({
  account,
  vaults,
}: Pick<VelmarchApp, 'account' | 'vaults'>): Promise<AccountSnapshot | null> {
  const { mode, user } = await account.status()
  if (mode !== 'account' || !user) return null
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
    deletedTeams: async () => DeletedTeams.parse(await account['teams.deleted']()).teams,
  }
}
