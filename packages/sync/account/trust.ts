import { safetyNumber } from '#crypto/statements/safety-number'
import { publicKeyFingerprint } from '#crypto/member-keys'
import type { AccountPort } from '#services/account'
import type { AccountClient } from './client.ts'

/** What this device knows about the account's teams, and the person's decisions about them. Nothing here is signed. */
export const trustOperations = (client: AccountClient) =>
  ({
    'teams.list': async () => [...(await (await client.requireEngine()).trust.teamList())],
    teamTrust: async () => (await client.requireEngine()).teamTrust(),
    acceptTeam: async (...team) => (await client.requireEngine()).acceptTeam(...team),
    acceptTeamVault: async (vaultId) => (await client.requireEngine()).acceptVault(vaultId),
    acceptOwnerKeyChange: async (...key) => (await client.requireEngine()).acceptOwnerKeyChange(...key),
    keepOwnerKey: async (teamId) => (await client.requireEngine()).keepOwnerKey(teamId),
    compareOwnerKeyAgain: async (...key) => (await client.requireEngine()).compareOwnerKeyAgain(...key),
    verifyTeamMember: async (...key) => (await client.requireEngine()).trust.verifyMember(...key),
    forgetTeam: async (teamId) => {
      const engine = await client.requireEngine()
      // Only an up-to-date list can show that the team no longer exists.
      await engine.teamTrust()
      await engine.removeTeamLocally(teamId, true)
    },
    mySafetyNumber: async () => {
      await client.status()
      const { userKeys } = client.session
      return userKeys ? safetyNumber(publicKeyFingerprint(userKeys.boxPk, userKeys.signPk)) : null
    },
    devicePolicies: () => devicePolicies(client),
    foreground: async () => client.engine()?.trust.sendAttestations('foreground'),
  }) satisfies Partial<AccountPort>

/**
 * The policies that apply according to the data on this device. If a team's policy cannot be determined, it is reported
 * and the team's data is refused.
 */
async function devicePolicies(client: AccountClient): ReturnType<AccountPort['devicePolicies']> {
  const personalOptIn = client.settings['policy.personalOptIn']
  const vaults = await client.store.listVaults()
  const teamIds = vaults.flatMap(({ kind, teamId, held }) =>
    kind === 'team' && teamId !== null && !held ? teamId : [],
  )
  const trust = client.session.userId === undefined ? undefined : client.engine()?.trust
  const teams = (await trust?.policies()) ?? []
  const unavailable = [...new Set(teamIds)].filter((teamId) => !trust?.knowsPolicy(teamId)).toSorted()
  return { teams, personalOptIn, ...(unavailable.length > 0 && { unavailable }) }
}
