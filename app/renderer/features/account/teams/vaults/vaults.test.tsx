/*
 * Drives the vault part of the account's teams page in a browser, with handlers keyed by request
 * name standing in for the answers to the page's calls. A test opens the page with its handlers,
 * works it by role and visible text, and checks what the user reads. All but the last test also
 * read the recorded arguments through asked. Handlers that must change their answer during a test
 * do so through a local variable that they close over.
 */
import { expect, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import type { VaultMemberView } from '#contract/api/vaults'
import { DAY_MS } from '#core-model/expiry'
import { internalError } from '#core-model/errors'
import { openAccountPage, signedInAs, teamVault } from '../../../../../../test/window/account.ts'
import { dialogButton, field } from '../../../../../../test/window/records.ts'
import { BEN, CLEO, TRUST } from '../../../../../../test/window/team.tsx'

const button = (name: string | RegExp) => page.getByRole('button', { name, exact: true })
/**
 * Takes the first match, since a locator that fits several elements would fail the assertion when
 * a text occurs twice on the page.
 */
const says = (text: string | RegExp) => expect.element(page.getByText(text).first()).toBeVisible()
/**
 * Counts options across the whole page, so a count is only right while a single list is open.
 */
const options = () => page.getByRole('option')
const choose = async (control: ReturnType<typeof field>, name: string) => {
  await control.click()
  await options().filter({ hasText: name }).click()
}

const vault = teamVault('Production')

test('changing an access keeps its end date, and an expired one is given again with a new date', async () => {
  // The handlers below read and replace this list, so an accepted change shows up when the page
  // asks for the members again. Ben's access ends a day from now and Cleo's ended a day ago.
  let members: VaultMemberView[] = [
    {
      userId: BEN,
      email: 'ben@example.com',
      name: 'Ben',
      permission: 'view',
      expiresAt: Date.now() + DAY_MS,
      lacksKey: true,
    },
    { userId: CLEO, email: 'cleo@example.com', name: '', permission: 'edit', expiresAt: Date.now() - DAY_MS },
  ]
  const main = await openAccountPage('teams', {
    'vaults.list': () => [vault],
    'teams.trust': () => [{ ...TRUST, version: undefined, rotationDue: [vault.id], endsSigned: false }],
    'teams.vaultMembers': () => members,
    'teams.setVaultMember': ({ userId, permission }) => {
      // Refuses only a grant to Cleo. Her removal has a null permission, so it gets past this
      // line.
      if (userId === CLEO && permission) throw internalError('TEAM_GRANT_TOO_LONG', 'refused')
      // A null permission leaves the list as it was, so Cleo's ended access is still listed after
      // her removal.
      members = members.map((member) => (member.userId === userId && permission ? { ...member, permission } : member))
    },
  })
  await says(/^An access to this vault has ended/)
  await says('Cannot open it yet')
  const access = (name: string) => page.getByRole('combobox', { name })
  await choose(access('Ben'), 'Can edit')
  await expect.element(access('Ben')).toHaveTextContent('Can edit')
  await access('cleo@example.com').click()
  // An ended access can only be removed here, so one option stays enabled. It polls because the
  // list may not have been drawn yet right after the click.
  await expect
    .poll(
      () =>
        options()
          .elements()
          .filter((one) => !one.ariaDisabled).length,
    )
    .toBe(1)
  await options().filter({ hasText: 'Remove access' }).click()

  await button('Give access').click()
  // The dialog starts on Cleo although she is still listed, as her access has ended, while Ben's
  // has not.
  await expect.element(field('Member')).toHaveTextContent('cleo@example.com')
  await choose(field('Access ends'), 'In 7 days')
  await says(/^This is the first access with an end/)
  await dialogButton('Give access').click()
  await says("That access lasts longer than the team's policy allows.")
  // The calls come in the order they were made, and the refused grant is among them because it was
  // sent before the handler threw.
  const [edited, removed, given] = main.asked('teams.setVaultMember')
  // Changing the permission sends the word 'keep' instead of a date, so the end date is not set
  // anew.
  expect(edited).toEqual({ vaultId: vault.id, userId: BEN, permission: 'edit', expiresAt: 'keep' })
  expect(removed).toEqual({ vaultId: vault.id, userId: CLEO, permission: null })
  expect(given).toMatchObject({ userId: CLEO, permission: 'view' })
  // Seven days were chosen, and some time has passed since the click, so the rest is slightly
  // under 7 * DAY_MS. Comparing with six days leaves room for a slow run.
  expect(Number(given?.expiresAt) - Date.now()).toBeGreaterThan(6 * DAY_MS)
})

test('a member whose role allows it shares a vault for a limited time, with at most their own access', async () => {
  const main = await openAccountPage('teams', {
    'account.status': () => signedInAs(BEN),
    'vaults.list': () => [{ ...vault, permission: 'view' }],
    'teams.trust': () => [{ ...TRUST, mine: false, authz: 2, myPerms: ['vaults.share', 'vaults.rotate'] }],
    'teams.vaultMembers': () => [{ userId: BEN, email: 'ben@example.com', name: 'Ben', permission: 'view' }],
    'teams.setVaultMember': () => undefined,
  })
  await button('Give access').click()
  await expect.element(field('Member')).toHaveTextContent('cleo@example.com')
  await field('Vault access').click()
  // Ben can only view this vault, so view is all that he can pass on and the list has a single
  // entry.
  expect(options().elements()).toHaveLength(1)
  // Closes the open list first, so that the next click reaches the dialog's button.
  await userEvent.keyboard('{Escape}')
  await dialogButton('Give access').click()
  await expect.element(page.getByRole('dialog')).not.toBeInTheDocument()
  // The end was never touched in this test, so the number shows that the dialog sets one by
  // itself. Matching against an array of one also proves that a single call was made.
  expect(main.asked('teams.setVaultMember')).toMatchObject([{ userId: CLEO, expiresAt: expect.any(Number) }])
  // Only the owner may do the rest.
  for (const name of ['Invite a member', 'New team vault', 'Actions for Production'])
    expect(button(name).elements()).toEqual([])
  // With the dialog closed, no combobox may be left, so Ben's own row offers no way to change its
  // access.
  expect(page.getByRole('combobox').elements()).toEqual([])
})

// Unlike the test before, authz is 1 here, and the same button must lead to a proposal instead of
// a direct teams.setVaultMember call.
test('where only the owner signs, an admin proposes access, and no longer than the team allows', async () => {
  const main = await openAccountPage('teams', {
    'account.status': () => signedInAs(BEN),
    'vaults.list': () => [vault],
    'teams.trust': () => [
      {
        ...TRUST,
        mine: false,
        authz: 1,
        myPerms: ['vaults.share'],
        policy: [{ key: 'grants.maxDays', value: 10, mode: 'locked' }],
      },
    ],
    'teams.vaultMembers': () => [],
    'teams.proposals.propose': () => ({ proposalId: '1' }),
  })
  await button('Give access').click()
  await field('Access ends').click()
  // The locked limit of 10 days cuts the choices for the end down to two.
  expect(options().elements()).toHaveLength(2)
  await userEvent.keyboard('{Escape}')
  await dialogButton('Give access').click()
  await says(/^Sent to Ada as a proposal/)
  expect(main.asked('teams.proposals.propose')).toMatchObject([{ op: { kind: 'vaults.share', op: { userId: CLEO } } }])
})

test('a signer deletes a vault after confirming their identity, or proposes it to the owner', async () => {
  const governance = { adminsMayDeleteVaults: true, deleteApproval: true, relaxApproval: false, relaxDelayMinutes: 0 }
  // Shared by two handlers: deleting is refused until account.stepUp has set it, which lets the
  // same request fail first and succeed later.
  let isConfirmed = false
  await openAccountPage('teams', {
    'account.status': () => signedInAs(BEN),
    'vaults.list': () => [vault],
    'teams.trust': () => [{ ...TRUST, mine: false, myPerms: ['vaults.delete'], governance }],
    'teams.vaults.delete': () => {
      if (!isConfirmed) throw internalError('STEP_UP_REQUIRED', 'refused')
      return { proposed: true }
    },
    'account.stepUp': () => ((isConfirmed = true), { until: 1 }),
  })
  await button('Actions for Production').click()
  await page.getByRole('menuitem', { name: 'Delete vault' }).click()
  await dialogButton('Delete vault').click()
  // Cancels the identity check, not the deletion: the delete dialog stays open with the reason,
  // and its button can be pressed again below.
  await dialogButton('Cancel').click()
  await says("This change needs you to confirm it's you.")
  // The second try is refused as well, since nothing was confirmed. Once the password is accepted
  // the request is repeated without another press, and its answer of proposed: true leads to the
  // text about approval.
  await dialogButton('Delete vault').click()
  await field('Password').fill('secret')
  await dialogButton('Confirm').click()
  await says('Sent to Ada for approval. The vault stays until they accept.')
})
