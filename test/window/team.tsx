/*
 * Provides a team of three with matching trust data, and opens any part of the team's page on it.
 * The data passes through the simulated main process and the app's own queries before it reaches
 * the drawn part, so a test covers that path, too.
 */
import type { ReactNode } from 'react'
import type { TeamView } from '#contract/api/teams'
import type { TeamTrustMemberView, TeamTrustView } from '#core-model/account/team-views'
import { useTeamTrust } from '../../app/renderer/features/account/teams/team-queries.ts'
import { registerNav } from '../../app/renderer/frame/registry.ts'
import { PageFrame } from '../../app/renderer/kit/screens/PageFrame.tsx'
import { useTeams } from '../../app/renderer/state/queries.ts'
import type { Answers } from './bridge.ts'
import { destination, forThisTest, openWindow } from './frame.tsx'

/**
 * The ids differ in their last digit only; `last` has to be one hexadecimal digit to keep the form
 * of a UUID.
 */
const id = (last: string) => `01a2b475-1412-7673-9430-b2f6338edff${last}`
export const TEAM_ID = id('0')
export const ADA = id('a')
export const BEN = id('b')
export const CLEO = id('c')

const person = (userId: string, name: string): TeamView['members'][number] => ({
  userId,
  name,
  email: `${name.toLowerCase() || 'cleo'}@example.com`,
  role: userId === ADA ? 'owner' : 'member',
  totpEnabled: true,
})

/** Ada is the owner, Ben an admin, and Cleo an unverified member without a name. */
export const TEAM: TeamView = {
  id: TEAM_ID,
  name: 'Platform',
  ownerId: ADA,
  pendingOwnerId: null,
  require2fa: false,
  statementVersion: 3,
  members: [person(ADA, 'Ada'), person(BEN, 'Ben'), person(CLEO, '')],
}

const signed = (userId: string, role: TeamTrustMemberView['role']): TeamTrustMemberView => ({
  userId,
  role,
  confirmed: true,
  fingerprint: null,
  safetyNumber: null,
  verified: userId === CLEO ? 'no' : 'yes',
})

/** The trust state of the team on Ada's device. */
export const TRUST: TeamTrustView = {
  teamId: TEAM_ID,
  state: 'trusted',
  secured: true,
  migrated: false,
  epoch: 7,
  name: 'Platform',
  version: 3,
  ownerId: ADA,
  owner: null,
  members: [signed(ADA, 'owner'), signed(BEN, 'admin'), signed(CLEO, 'member')],
  pendingVaults: [],
  problem: null,
  keyChange: null,
  ownerChanged: null,
  mine: true,
  signer: true,
}

/** Opens one part of the team's page. `trust` and the answers can be changed during the test. */
export async function openTeamPart(
  draw: (team: TeamView, view: TeamTrustView) => ReactNode,
  answers: Answers = {},
  view: Partial<TeamTrustView> = {},
) {
  // A shallow copy: assigning a field stays within this test, but `members` is still the array of
  // TRUST, so replace it instead of changing it in place. A change shows once the query asks
  // again.
  const trust: TeamTrustView = { ...TRUST, ...view }
  function Part() {
    const team = useTeams().data?.[0]
    const shown = useTeamTrust().data?.[0]
    // Until both queries have answered, only the frame with its title is drawn, so `draw` never
    // gets undefined.
    return <PageFrame title="Platform">{team && shown && draw(team, shown)}</PageFrame>
  }
  // The part takes the place of the hosts screen; `component` has to follow the spread to replace
  // the default one.
  forThisTest(registerNav({ ...destination('hosts', 1), component: Part }))
  const main = await openWindow({
    'teams.list': () => [TEAM],
    'teams.knownCredentials': () => [],
    'teams.invites': () => [],
    'teams.trust': () => [trust],
    'vaults.list': () => [],
    'account.status': () => ({ mode: 'local', locked: false }),
    ...answers,
  })
  return { ...main, trust }
}
