/*
 * Tests the policy editor against a faked bridge: drafting, saving, refusals, proposals and
 * read-only use. Policies are changed through the same controls a person uses, and the recorded
 * bridge calls show what was really sent. Where a test needs the signed state to move on, it
 * changes main.trust, raises the epoch and lets the window read it again.
 */
import { expect, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { internalError } from '#core-model/errors'
import type { TeamTrustView } from '#core-model/account/team-views'
import { seriousFindings } from '../../../../../../test/window/axe.ts'
import type { Answers } from '../../../../../../test/window/bridge.ts'
import { BEN, TEAM_ID, openTeamPart } from '../../../../../../test/window/team.tsx'
import { refreshTeams } from '../team-queries.ts'
import { TeamPoliciesTab } from './TeamPoliciesTab.tsx'

const button = (name: string) => page.getByRole('button', { name, exact: true })
const says = (text: string | RegExp) => expect.element(page.getByText(text).first()).toBeVisible()
/**
 * Each policy is a group named after it, which keeps the Mode and Reason controls of different
 * policies apart.
 */
const row = (name: string) => page.getByRole('group', { name, exact: true })
/**
 * The value control has the same label as its group, so it is looked up inside the row.
 */
const value = (name: string) => row(name).getByLabelText(name, { exact: true })

const openPolicies = (answers: Answers = {}, view: Partial<TeamTrustView> = {}) =>
  openTeamPart((team, shown) => <TeamPoliciesTab team={team} view={shown} />, answers, view)

/**
 * Opens the mode select within the row, but looks for the option on the whole page and not inside
 * the row.
 */
async function choose(name: string, mode: 'No policy' | 'Suggested' | 'Locked') {
  await row(name).getByRole('combobox', { name: 'Mode' }).click()
  await page.getByRole('option', { name: mode }).click()
}

// Saves two policies of which the second is refused, and checks that its draft outlives a newer
// state and can be sent again.
test('refused changes stay in the editor with the reason after the others have been signed', async () => {
  let isRefused = true
  const main = await openPolicies({
    'teams.policy.set': ({ key, value: signed, mode, reason }) => {
      // Refuses just one key, so the other change in the same save goes through.
      if (isRefused && key === 'lock.maxMinutes') throw internalError('TEAM_OWNER_PRIORITY', 'refused')
      // Acts as the signing side: the epoch goes up and the new policy joins the trust state that
      // the window reads next.
      main.trust.epoch! += 1
      main.trust.policy = [{ key, value: signed!, mode: mode!, reason }, ...(main.trust.policy ?? [])]
    },
  })
  await choose('Require the app lock', 'Locked')
  await choose('Longest time before the app locks', 'Suggested')
  // Zero lies just below the allowed range of 1 to 1440, so saving has to be disabled until 20 is
  // entered.
  await value('Longest time before the app locks').fill('0')
  await says('Enter a whole number from 1 to 1440.')
  await expect.element(button('Save policies')).toBeDisabled()
  await value('Longest time before the app locks').fill('20')
  await row('Longest time before the app locks').getByLabelText('Reason', { exact: true }).fill('Trains')
  expect(await seriousFindings()).toEqual([])
  await button('Save policies').click()
  await says('The owner is changing the team right now. Try again in a minute.')
  // The window has read a newer state, with the first change and somebody else's.
  main.trust.epoch! += 1
  // A policy from somebody else arrives together with another epoch. The refused draft must not be
  // lost when this state is read.
  main.trust.policy = [...main.trust.policy!, { key: 'localShell.allowed', value: false, mode: 'locked' }]
  refreshTeams()
  // Its value control appears once the newer state is shown. Checking the draft before that would
  // prove nothing.
  await expect.element(value('Allow local shells')).toBeVisible()
  await says('The owner is changing the team right now. Try again in a minute.')
  await expect.element(value('Longest time before the app locks')).toHaveValue('20')

  isRefused = false
  await button('Save policies').click()
  // A disabled discard button means that no drafts are left, so the second save has finished.
  await expect.element(button('Discard changes')).toBeDisabled()
  // The app lock is sent once although save was pressed twice, because it was already signed the
  // first time. The refused change is sent twice with the same content. “Suggested” in the
  // interface is the mode called default in the call.
  expect(main.asked('teams.policy.set')).toEqual([
    { teamId: TEAM_ID, key: 'lock.required', value: true, mode: 'locked' },
    ...Array.from({ length: 2 }, () => ({
      teamId: TEAM_ID,
      key: 'lock.maxMinutes',
      value: 20,
      mode: 'default',
      reason: 'Trains',
    })),
  ])
})

// Cancelling the question sends nothing and keeps the draft, so the same save can be repeated and
// confirmed.
test('before a policy closes the vaults on this device, the person is asked', async () => {
  const main = await openPolicies({ 'teams.policy.set': () => {} })
  // A missing PIN is the condition under which closedHereBy returns TEAM_DEVICE_GATED for a locked
  // lock.required, even for the owner.
  main.answers['lock.status'] = () => ({ locked: false, hasPin: false, mode: 'pin', failedAttempts: 0 })
  await choose('Require the app lock', 'Locked')
  await button('Save policies').click()
  await says('The team requires the app lock. Turn it on for this device.')
  await button('Cancel').click()
  expect(main.asked('teams.policy.set')).toEqual([])
  await button('Save policies').click()
  // The dialog's button has the same name as the one in the editor, so the search is limited to
  // the dialog.
  await page.getByRole('dialog').getByRole('button', { name: 'Save policies' }).click()
  await expect.poll(() => main.asked('teams.policy.set')).toHaveLength(1)
})

// A null config with a service provider present stands for a team that has not set up single
// sign-on yet.
test('single sign-on cannot be required before it is set up', async () => {
  const serviceProvider = {
    entityId: 'https://sync/saml',
    acsUrl: 'https://sync/acs',
    metadataUrl: 'https://sync/meta',
  }
  await openPolicies({ 'teams.saml.get': () => ({ serviceProvider, config: null }) })
  await choose('Require single sign-on', 'Locked')
  await says(/^Set up single sign-on for the team first/)
  await expect.element(button('Save policies')).toBeDisabled()
})

// The admin may manage policies, but the direct write is refused, and the editor then has to send
// the same change as a proposal.
test('an admin relaxes a policy through a proposal to the owner, and can edit only what an admin may change', async () => {
  const policy: TeamTrustView['policy'] = [
    { key: 'lock.required', value: true, mode: 'locked' },
    { key: 'retention.sessionLogsMaxDays', value: 365, mode: 'locked' },
  ]
  const main = await openPolicies(
    {
      'teams.policy.set': () => {
        // Refuses every direct write, so the proposal is the one way for the change to get
        // through.
        throw internalError('TEAM_CHANGE_NOT_ALLOWED', 'refused', { rule: 'R-P2' })
      },
      'teams.proposals.propose': () => ({ proposalId: '1' }),
    },
    { mine: false, myPerms: ['policies.manage'], policy },
  )
  await expect.element(row('Record sessions').getByRole('combobox')).toBeDisabled()
  // Lowering the signed 365 to 100 brings up the message. Entering 365 again undoes that edit, so
  // just the app lock is left to save.
  await value('Keep session logs on the server for').fill('100')
  await says('Only the owner can add, lower or remove this value.')
  await value('Keep session logs on the server for').fill('365')
  await choose('Require the app lock', 'No policy')
  await button('Save policies').click()
  await says('Sent to Ada as a proposal. It applies once they accept it.')
  // Proposing does not alter the signed state, so the row goes back to Locked until the owner
  // accepts.
  await expect.element(row('Require the app lock').getByRole('combobox')).toHaveTextContent('Locked')
  expect(main.asked('teams.proposals.propose')).toEqual([
    { teamId: TEAM_ID, op: { kind: 'policies.remove', op: { key: 'lock.required' } } },
  ])
})

// With authz 1 the permission to manage policies is not enough to sign. Unlike in the previous
// test, no direct write may even be attempted.
test('where only the owner signs, an admin proposes every change', async () => {
  const main = await openPolicies(
    { 'teams.proposals.propose': () => ({ proposalId: '1' }) },
    { mine: false, authz: 1, myPerms: ['policies.manage'] },
  )
  await choose('Require the app lock', 'Locked')
  await button('Save policies').click()
  await says(/^Sent to Ada as a proposal/)
  expect(main.asked('teams.policy.set')).toEqual([])
})

// Both actions are sent with the key alone, without the earlier value.
test('the owner cancels a pending relaxation, or reverts it', async () => {
  // The relaxation takes effect 1e6 milliseconds later, about 17 minutes, so it is still pending
  // during the test. It goes from 15 minutes locked to 60 minutes suggested.
  const at = Date.now()
  const main = await openPolicies(
    { 'teams.policy.cancelRelaxation': () => {}, 'teams.policy.revert': () => {} },
    {
      policy: [
        {
          key: 'lock.maxMinutes',
          value: 60,
          mode: 'default',
          effectiveAt: at + 1e6,
          prior: { value: 15, mode: 'locked' },
          relaxedBy: { userId: BEN, epoch: 3, at },
        },
      ],
    },
  )
  await says(/^Relaxed by Ben on/)
  await button('Cancel this change').click()
  await button('Revert').click()
  const asked = { teamId: TEAM_ID, key: 'lock.maxMinutes' }
  // Polls for the later of the two calls. The cancellation was clicked before it, so it can then
  // be checked directly.
  await expect.poll(() => main.asked('teams.policy.revert')).toEqual([asked])
  expect(main.asked('teams.policy.cancelRelaxation')).toEqual([asked])
})

// Checks the page as a whole, so a control added later that stays enabled for members fails this
// test.
test('a member can read every policy and change none', async () => {
  await openPolicies(
    {},
    { mine: false, policy: [{ key: 'lock.required', value: true, mode: 'locked', reason: 'Audit' }] },
  )
  await says('Reason: Audit')
  // One Mode box is expected for each policy, so the number has to be adapted when the list of
  // policies changes.
  expect(page.getByRole('combobox', { name: 'Mode' }).length).toBe(26)
  expect(document.querySelector('[role=combobox]:enabled, [role=switch]:enabled, input:enabled')).toBeNull()
  await expect.element(button('Save policies')).not.toBeInTheDocument()
  expect(await seriousFindings()).toEqual([])
})

// Enters three acceptable addresses, of which two have the same origin, and expects two origins to
// be saved.
test('an address is reduced to its origin, and refused if it is not secure', async () => {
  const main = await openPolicies({ 'teams.policy.set': () => {} })
  await choose('Approved AI providers', 'Locked')
  const field = page.getByRole('textbox', { name: 'Add an address' })
  // The plain http address stays in the field with a message. The next fill replaces it, so it
  // does not reach the saved list.
  await field.fill('http://ai.example.com')
  await userEvent.keyboard('{Enter}')
  await says('Enter an https address, such as https://ai.example.com.')
  for (const address of ['https://ai.example.com/v1', 'https://AI.example.com', 'https://a.example.com']) {
    await field.fill(address)
    await userEvent.keyboard('{Enter}')
    // An emptied field shows that the address was taken, so the loop waits for that before it
    // types the next one.
    await expect.element(field).toHaveValue('')
  }
  await button('Save policies').click()
  // The path is dropped and the host is written in lower case, so the first two addresses become
  // one entry. The expected order is alphabetical, not the order of typing, which would put the
  // address with the “a” host last.
  await expect
    .poll(() => main.asked('teams.policy.set').map(({ value: origins }) => origins))
    .toEqual([['https://a.example.com', 'https://ai.example.com']])
})
