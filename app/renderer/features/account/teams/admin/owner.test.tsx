/*
 * Tests what the owner, an admin and an ordinary member see of a team's notices, proposals and
 * upgrade, in a real browser page with a faked bridge. Each test supplies answers per bridge
 * method, renders one component through openTeamPart, acts on it by role and text, and then reads
 * back which calls were made. Several answers close over variables that change during the test, so
 * a later call gets a different reply, as it would after a real write.
 */
import { expect, test } from 'vitest'
import { page } from 'vitest/browser'
import type { TeamChainStatus } from '#contract/api/team-chain'
import type { TeamProposalView, TeamTrustView, TeamUpgradePreflightView } from '#core-model/account/team-views'
import { internalError } from '#core-model/errors'
import { seriousFindings } from '../../../../../../test/window/axe.ts'
import type { Answers } from '../../../../../../test/window/bridge.ts'
import { dialogButton, field } from '../../../../../../test/window/records.ts'
import { ADA, BEN, CLEO, TEAM_ID, openTeamPart } from '../../../../../../test/window/team.tsx'
import { TeamGates } from '../trust/TeamGates.tsx'
import { TeamProposalsTab } from './TeamProposalsTab.tsx'
import { UpgradeDialog } from './UpgradeDialog.tsx'

/**
 * Matches the full name, because the default also accepts a part of it.
 */
const button = (name: string) => page.getByRole('button', { name, exact: true })
/**
 * The same text may occur more than once, so the first match is taken. The assertion retries,
 * which also makes it the way to wait for loaded data.
 */
const says = (text: string | RegExp) => expect.element(page.getByText(text).first()).toBeVisible()

/**
 * Lacks the number of statements, which chainWith adds. The list counts as full when that number
 * reaches maxStatements, so 64 fills it.
 */
const TAIL = { patchBytes: 0, rebuiltBytes: 0, maxStatements: 64, maxPatchBytes: 9, maxRebuiltBytes: 9 }
const signer = (userId: string, tailStatements: number) => ({
  userId,
  tailStatements,
  bandStatements: 0,
  grownBytes: 0,
})
/**
 * Builds a chain status in which tail and band have the same number of statements. The signers
 * stay fixed at 4, 0 and 60, which add up to the full 64, and they are deliberately not sorted, so
 * that a test can check the order in which they are displayed.
 */
const chainWith = (statements: number): TeamChainStatus => ({
  statementVersion: 3,
  latestEpoch: 70,
  anchorEpoch: 6,
  bodyBytes: 1,
  signingCap: 9,
  reserveBytes: 1,
  decoderCap: 9,
  tail: { ...TAIL, statements },
  band: { ...TAIL, statements },
  shareApplies: true,
  signers: [signer(ADA, 4), signer(CLEO, 0), signer(BEN, 60)],
  today: [],
  ownerPriorityUntil: null,
  server: { knownAuthz: [1, 2], knownCatalogues: [1], knownAppVersion: '1.0.0', delegatedSigning: true },
})

/**
 * The one vault has the team's id as its own. Any other vault id in a view, such as CLEO,
 * therefore has no name to show and appears as “Unnamed vault”.
 */
const openGates = (answers: Answers, view: Partial<TeamTrustView>) =>
  openTeamPart(
    (team, shown) => <TeamGates team={team} view={shown} vaults={[{ id: TEAM_ID, name: 'Production' }]} />,
    answers,
    view,
  )

// Puts all the warnings on screen together to check their order, then clears the full list with a
// checkpoint that fails once before it succeeds.
test('the owner sees why the team waits, and can clear its full list of changes', async () => {
  // Read again on each request for the chain, so setting it to 0 empties the list for the next
  // fetch.
  let statements = 64
  const main = await openGates(
    {
      'teams.chain': () => chainWith(statements),
      'teams.checkpoint': () => {
        // The call being answered is already counted, so the first request gets false and the
        // second gets true.
        const isSigned = main.asked('teams.checkpoint').length > 1
        if (isSigned) statements = 0
        return isSigned
      },
    },
    {
      splitView: true,
      behind: true,
      sizeWarning: { percent: 93, bytes: 366_000, cause: 'deletedVaults' },
      badEnvelopes: [TEAM_ID, CLEO].map((vaultId) => ({ vaultId, k: 2, senderId: BEN })),
      keyMissing: [{ vaultId: TEAM_ID, k: 2 }],
    },
  )
  // Waits until the chain has loaded. The reads below look at the page once without retrying, so
  // they would fail if they ran earlier.
  await says('Ben signed 60 of the last 64 changes.')
  const titles = page.getByRole('alert').elements()
  // Compares the whole list, so a missing, additional or reordered notice fails the test.
  expect(titles.map((notice) => notice.querySelector('p')!.textContent)).toEqual([
    "Split view of the team's history",
    'This device is behind',
    'A vault key does not match',
    'The member list is nearly full',
    'Waiting for the vault key',
    "The team's list of changes is full",
  ])
  await says('The key that Ben sealed for “Unnamed vault” does not match the signed key.')
  // Two envelopes do not match, yet a single button to rotate is expected.
  expect(page.getByRole('button', { name: 'Rotate now' }).length).toBe(1)
  // Ben comes before Ada although the signers list Ada first, so the largest share leads. Cleo
  // signed nothing and is left out.
  expect(
    page
      .getByText(/signed \d+ of the last/)
      .elements()
      .map(({ textContent }) => textContent),
  ).toEqual(['Ben signed 60 of the last 64 changes.', 'Ada signed 4 of the last 64 changes.'])
  expect(await seriousFindings()).toEqual([])
  // The first click gets false, which has to produce a message and leave the notice in place for
  // the second click.
  await button('Make a checkpoint now').click()
  await says(/^The checkpoint was not signed/)
  await button('Make a checkpoint now').click()
  await says('Checkpoint signed. Admins can make changes again.')
  await expect.element(page.getByText("The team's list of changes is full")).not.toBeInTheDocument()
})

/**
 * Stays at 64 however often it is asked, for the tests in which nobody can clear the list.
 */
const full: Answers = { 'teams.chain': () => chainWith(64) }

// The view also carries a size warning, but the admin is to see a single notice: the one about
// waiting for the owner.
test('an admin has to wait for the next checkpoint by the owner', async () => {
  await openGates(full, { mine: false, signer: true, sizeWarning: { percent: 93, bytes: 1, cause: null } })
  await says('Waiting for Ada')
  expect(page.getByRole('alert').length).toBe(1)
})

// The behind notice is awaited first. That shows the component has rendered, so the empty list of
// chain requests is not just the result of looking too early.
test('a member who signs nothing is not told about the list of changes', async () => {
  const main = await openGates(full, { mine: false, signer: false, behind: true })
  await says('This device is behind')
  expect(main.asked('teams.chain')).toEqual([])
})

/**
 * Builds an ordinary open proposal by Ben. The given parts are spread last and replace whole
 * properties, so a test that passes another kind has to pass the fitting change as well.
 */
const proposal = (proposalId: string, parts: Partial<TeamProposalView>): TeamProposalView => ({
  proposalId,
  teamId: TEAM_ID,
  proposer: BEN,
  kind: 'policies.set',
  change: { kind: 'policies.set', op: { key: 'lock.required', value: false, mode: 'locked', reason: 'Kiosks' } },
  baseEpoch: 7,
  createdAt: 1,
  expiresAt: 2,
  relaxation: false,
  changes: [],
  problem: null,
  ...parts,
})

// The first proposal relaxes a policy and needs a confirmed identity; the second is outdated, so
// it can be declined but not accepted.
test('the owner signs a proposed change after confirming their identity, and declines an outdated one', async () => {
  let proposals = [
    proposal('1', { relaxation: true, changes: [{ path: 'policy[lock.required]', before: 'true', after: 'false' }] }),
    proposal('2', {
      kind: 'vaults.paint',
      change: { kind: 'vaults.share', op: { vaultId: TEAM_ID, userId: BEN, permission: 'edit', expiresAt: 1 } },
      proposer: CLEO,
      problem: 'TEAM_PROPOSAL_STALE',
    }),
  ]
  // Set by the faked step-up call and checked by the faked resolve call, so accepting works only
  // in that order.
  let isConfirmed = false
  const main = await openTeamPart((team) => <TeamProposalsTab team={team} />, {
    'teams.proposals': () => proposals,
    'account.stepUp': () => {
      isConfirmed = true
      return { until: 1 }
    },
    'teams.proposals.resolve': ({ proposalId }) => {
      // Throwing here leaves the proposals untouched, so a refused attempt keeps the proposal on
      // the page.
      if (!isConfirmed) throw internalError('STEP_UP_REQUIRED', 'refused')
      proposals = proposals.filter((open) => open.proposalId !== proposalId)
    },
  })
  // Cleo has no display name, so her address stands in for it. The outer kind differs from the one
  // inside the change: the article's name shows the outer kind as it is, while the sentence
  // checked below describes the change itself.
  const stale = page.getByRole('article', { name: 'cleo@example.com: vaults.paint' })
  await expect
    .element(stale.getByText('The team has changed since then, so this change no longer applies.'))
    .toBeVisible()
  await expect.element(stale.getByRole('button', { name: 'Accept and sign' })).toBeDisabled()
  await says(/^Ben \(ben@example.com\) can edit Unnamed vault until ./)
  await says('The policy “Require the app lock” is set to “off” (Locked).')
  await says('Reason: Kiosks')
  await button('Changes').click()
  await expect
    .element(page.getByRole('list', { name: 'Changes' }))
    .toHaveTextContent('policy[lock.required]: true → false')
  expect(await seriousFindings()).toEqual([])

  // Cancels the identity check first, to prove that the refusal is explained and that the proposal
  // can be accepted again afterwards.
  await button('Accept the relaxation').click()
  await dialogButton('Cancel').click()
  await says("This change needs you to confirm it's you.")
  await button('Accept the relaxation').click()
  await field('Password').fill('secret')
  await dialogButton('Confirm').click()
  // Waits for the first proposal to go. After that a single Decline button is left, so the next
  // click has one clear target.
  await expect.element(button('Accept the relaxation')).not.toBeInTheDocument()
  await button('Decline').click()
  await says('No proposals')
  // Looks at the last call alone, because the attempts to accept are recorded before it.
  expect(main.asked('teams.proposals.resolve').at(-1)).toEqual({ teamId: TEAM_ID, proposalId: '2', accept: false })
})

// The credentials are requested for the removed member, Cleo, and not for Ben, who proposed the
// removal.
test('after accepting a removal, the owner sees which passwords to change', async () => {
  const removal = { kind: 'members.remove', op: { userId: CLEO } } as const
  const main = await openTeamPart((team) => <TeamProposalsTab team={team} />, {
    'teams.proposals': () => [proposal('1', { kind: removal.kind, change: removal })],
    'teams.knownCredentials': () => [{ vault: 'Production', name: 'root@web', isKey: false }],
    'teams.proposals.resolve': () => {},
  })
  await says('cleo@example.com is removed from the team and loses access to all its vaults.')
  await button('Accept and sign').click()
  await says(/Production: root@web/)
  expect(main.asked('teams.knownCredentials')).toEqual([{ teamId: TEAM_ID, userId: CLEO }])
})

/**
 * By default one lost key version and one old device are reported, so the upgrade starts out
 * blocked by the lost version. The given parts replace whole top-level fields.
 */
const openUpgrade = (preflight: Partial<TeamUpgradePreflightView>) =>
  openTeamPart((team) => <UpgradeDialog team={team} onClose={() => {}} />, {
    'teams.upgrade': () => {},
    'teams.upgrade.preflight': () => ({
      lostVersions: [{ vaultId: TEAM_ID, k: 1 }],
      bytes: 1,
      withinCap: true,
      require2fa: false,
      catalogue: 1,
      devicesNotReportingE1: [{ deviceId: '1', name: 'Old laptop', appVersion: '0.8.0' }],
      authz: [1, 2],
      server: { v3: true },
      ...preflight,
    }),
  })
const upgrade = () => dialogButton('Turn on team policies')

// The old laptop is listed from the start but does not hold the button back. Ticking the box for
// lost versions enables it, and choosing “Only the owner” has to arrive as authz 1.
test('a team can be upgraded after giving up its lost keys, whatever versions its devices run', async () => {
  const main = await openUpgrade({})
  await says('Old laptop (0.8.0)')
  await expect.element(upgrade()).toBeDisabled()
  await page.getByRole('checkbox', { name: 'Close the lost versions' }).click()
  await page.getByRole('radio', { name: 'Only the owner' }).click()
  expect(await seriousFindings()).toEqual([])
  await upgrade().click()
  // The click does not wait for the form to submit, so the recorded calls are polled.
  await expect
    .poll(() => main.asked('teams.upgrade'))
    .toEqual([{ teamId: TEAM_ID, authz: 1, closeLost: true, policy: [] }])
})

// The lost versions are emptied so that the server is the one reason left for the disabled button.
test('a team cannot be upgraded if its server does not support that', async () => {
  await openUpgrade({ server: { v3: false }, lostVersions: [] })
  await says(/^The account server cannot keep member lists/)
  await expect.element(upgrade()).toBeDisabled()
})
