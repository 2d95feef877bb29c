/*
 * Answers what this device knows about the account's teams and records the person's decisions
 * about them. Decisions go through the engine's decide, which hands them the trust state, while
 * lists and policies are read from the client, its store and its engine. Policies can be reported
 * without an engine, but then the teams count as unavailable.
 */
import { safetyNumber } from '#crypto/statements/safety-number'
import { publicKeyFingerprint } from '#crypto/member-keys'
import type { AccountPort } from '#services/account/account'
import { sendAttestations } from '../team-trust/attest.ts'
import {
  acceptOwnerKeyChange,
  acceptTeam,
  acceptVault,
  compareOwnerKeyAgain,
  keepOwnerKey,
  verifyMember,
} from '../team-trust/decisions.ts'
import { knowsPolicy, policiesOfTeams } from '../team-trust/device-policy.ts'
import type { TrustState } from '../team-trust/state.ts'
import type { AccountClient } from './client.ts'

/** What this device knows about the account's teams, and the person's decisions about them. Nothing here is signed. */
export const trustOperations = (client: AccountClient) => {
  const decide = async (decision: (trust: TrustState) => Promise<void>) =>
    (await client.requireEngine()).decide(decision)

  return {
    'teams.list': async () => [...(await (await client.trust()).teams.read())],
    teamTrust: async () => (await client.requireEngine()).teamTrust(),

    acceptTeam: async (...team) => {
      await (await client.requireEngine()).refreshVaults()
      // Runs after the refresh, so the decision is made on current vaults.
      await decide((trust) => acceptTeam(trust, ...team))
    },
    acceptTeamVault: (vaultId) => decide((trust) => acceptVault(trust, vaultId)),
    acceptOwnerKeyChange: (...key) => decide((trust) => acceptOwnerKeyChange(trust, ...key)),
    keepOwnerKey: (teamId) => decide((trust) => keepOwnerKey(trust, teamId)),
    compareOwnerKeyAgain: (...key) => decide((trust) => compareOwnerKeyAgain(trust, ...key)),
    // Uses the trust state directly and not decide, unlike the decisions above.
    verifyTeamMember: async (...key) => verifyMember(await client.trust(), ...key),

    forgetTeam: async (teamId) => {
      const engine = await client.requireEngine()
      // Only an up-to-date list can show that the team no longer exists.
      await engine.teamTrust()
      await engine.removeTeamLocally(teamId, true)
    },
    mySafetyNumber: async () => {
      await client.status()
      const { userKeys } = client.session
      // The keys are read after the status call has finished. Without user keys there is no number
      // to show, and the result is null.
      return userKeys ? safetyNumber(publicKeyFingerprint(userKeys.boxPk, userKeys.signPk)) : null
    },
    devicePolicies: () => devicePolicies(client),
    foreground: async () => {
      // Without an engine there is nothing to attest, and the call ends quietly.
      const engine = client.engine()
      if (engine) await sendAttestations(engine.trust, 'foreground')
    },
  } satisfies Partial<AccountPort>
}

/**
 * The policies that apply according to the data on this device. If a team's policy cannot be determined, it is reported
 * and the team's data is refused.
 */
async function devicePolicies(client: AccountClient): ReturnType<AccountPort['devicePolicies']> {
  const personalOptIn = client.settings['policy.personalOptIn']
  const vaults = await client.store.listVaults()
  // Personal vaults, vaults without a team id and held vaults do not count here.
  const teamIds = vaults.flatMap(({ kind, teamId, held }) =>
    kind === 'team' && teamId !== null && !held ? teamId : [],
  )
  // Without a signed-in user the engine is not even asked, so trust is undefined.
  const trust = client.session.userId === undefined ? undefined : client.engine()?.trust
  const teams = trust ? await policiesOfTeams(trust) : []
  // Several vaults of one team give one entry. With vaults of teams a, a and b, and a policy known
  // only for a, the result is ['b']. Without trust both are listed.
  const unavailable = [...new Set(teamIds)].filter((teamId) => !trust || !knowsPolicy(trust, teamId)).toSorted()
  // The unavailable field is left out when there is nothing to report, so its presence alone
  // signals a problem.
  return { teams, personalOptIn, ...(unavailable.length > 0 && { unavailable }) }
}
