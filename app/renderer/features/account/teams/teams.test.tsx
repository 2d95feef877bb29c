/*
 * Plays through the account pages as a person would: it clicks, types and reads the text on the
 * screen, while handlers in each test answer the requests. Many handlers close over variables of
 * their test, so a request that changes them also changes what the next list request returns. A
 * handler that throws `internalError` stands for a refusal, and the test then looks for its
 * explanation on the page. Where the request itself matters, `main.asked` gives the inputs that a
 * channel has received, refused ones included. The steps of a test build on each other, so their
 * order matters.
 */
import { expect, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import type { TeamProposalView } from '#core-model/account/team-views'
import { internalError } from '#core-model/errors'
import { openAccountPage, signedInAs, teamVault } from '../../../../../test/window/account.ts'
import { seriousFindings } from '../../../../../test/window/axe.ts'
import { dialogButton, field } from '../../../../../test/window/records.ts'
import { ADA, BEN, CLEO, TEAM, TEAM_ID, TRUST } from '../../../../../test/window/team.tsx'

/**
 * `exact` makes a string match the whole name, so that 'Remove' does not also find a longer label.
 * It has no effect on a regular expression.
 */
const button = (name: string | RegExp) => page.getByRole('button', { name, exact: true })
/**
 * Retries until the text is visible, which is how the tests wait for a request to finish.
 * `first()` is needed because a locator that matches several elements is an error, and a text may
 * be on the page twice.
 */
const says = (text: string | RegExp) => expect.element(page.getByText(text).first()).toBeVisible()
const heading = (name: string) => page.getByRole('heading', { name, exact: true })
/**
 * Differs from `TEAM` in id and name only. `CLEO` is a user id that serves here as the id of a
 * team.
 */
const otherTeam = { ...TEAM, id: CLEO, name: 'Operations' }

test('a person without a team creates one, or pastes an invite link', async () => {
  // Filled by `teams.create` only; accepting an invite leaves it empty. The list handler returns a
  // copy because `push` changes this array in place, and a query that got the same array again
  // would see no change.
  const teams: (typeof TEAM)[] = []
  const main = await openAccountPage('teams', {
    'teams.list': () => [...teams],
    'teams.trust': () => [],
    'teams.create': ({ name }) => (teams.push(TEAM, { ...otherTeam, name }), teams[1]!),
    'teams.accept': ({ token }) => {
      if (token === 'used') throw internalError('CONFLICT', 'That invite was used.')
      return TEAM
    },
  })
  await says('No teams yet')
  expect(await seriousFindings()).toEqual([])
  await button('Join a team').click()
  // Spaces alone must be stopped in the form. The check of `teams.accept` below proves it: its
  // first request is the one with 'used'.
  await field('Invite link').fill('  ')
  await userEvent.keyboard('{Enter}')
  await says('Paste the invite link.')
  await field('Invite link').fill('used')
  await userEvent.keyboard('{Enter}')
  await says('That invite was used.')
  // The token is the last part of the path without the query, so this link gives 'abc'. Text that
  // is no link, such as 'used' above, is sent as it is.
  await field('Invite link').fill('https://sync.example.com/invite/abc?by=mail')
  await userEvent.keyboard('{Enter}')
  await says('Joined Platform')
  expect(main.asked('teams.accept')).toEqual([{ token: 'used' }, { token: 'abc' }])

  await button('New team').click()
  await field('Team name').fill(' Operations ')
  await userEvent.keyboard('{Enter}')
  // The list now holds `TEAM` first and the new team second, so this heading shows that the page
  // went to the team just created and not to the first one.
  await expect.element(heading('Operations')).toBeVisible()
  expect(main.asked('teams.create')).toEqual([{ name: 'Operations' }])
})

// The removal takes three requests: 'convert' is refused because the owner has priority, 'delete'
// is refused until the password is confirmed, and the repeated 'delete' succeeds.
test('the owner invites several members one after the other, and removes one from the team', async () => {
  let members = TEAM.members
  let isConfirmed = false
  const main = await openAccountPage('teams', {
    'teams.list': () => [{ ...TEAM, members, require2fa: true }],
    'teams.invite': ({ email }) => ({ token: email, link: `https://x/invite/${email}`, expiresAt: 1 }),
    'teams.removeMember': ({ mode, userId }) => {
      // Has to come before the check for the password. Otherwise the first click would ask for the
      // password instead of showing the message about the owner.
      if (mode === 'convert') throw internalError('TEAM_OWNER_PRIORITY', 'refused')
      if (!isConfirmed) throw internalError('STEP_UP_REQUIRED', 'refused')
      members = members.filter((member) => member.userId !== userId)
      // A success in part: one vault has new keys and another was refused. The dialog has to show
      // both.
      return { rotated: 1, errors: [{ code: 'TEAM_ROTATION_LIMIT', message: 'refused' }] }
    },
    'teams.knownCredentials': ({ userId }) =>
      userId === BEN && members.length === TEAM.members.length
        ? [
            { vault: 'Production', name: 'web', isKey: false },
            { vault: 'Production', name: 'deploy', isKey: true },
          ]
        : [],
    'account.stepUp': () => {
      isConfirmed = true
      return { until: 1 }
    },
  })
  await button('Invite a member').click()
  // The dialog stays open between the two invitations. The spaces around the address must be gone
  // from the request, since the link is built from what the handler received.
  for (const email of ['dan@example.com', 'eve@example.com']) {
    await field('Invite by email').fill(` ${email} `)
    await userEvent.keyboard('{Enter}')
    await says(`https://x/invite/${email}`)
    // Exact, because the link ends with the same address and would match too.
    await expect.element(page.getByRole('dialog').getByText(email, { exact: true })).toBeVisible()
  }
  // The first link must still be there after the second invitation.
  await says('https://x/invite/dan@example.com')
  await expect.element(page.getByRole('dialog').getByRole('alert')).not.toBeInTheDocument()
  await userEvent.keyboard('{Escape}')

  await button('Actions for Ben').click()
  await page.getByRole('menuitem', { name: 'Remove' }).click()
  await dialogButton('Remove').click()
  await says('The owner is changing the team right now. Try again in a minute.')
  await field('What happens to their account').click()
  await page.getByRole('option', { name: 'Delete their account' }).click()
  await dialogButton('Remove').click()
  await field('Password').fill('secret')
  await userEvent.keyboard('{Enter}')
  await says('Ben was removed')
  await says('Vault keys rotated')
  await says(/^This vault has had its key rotated three times today/)
  // The handler lists these credentials only while nobody has been removed. Seeing them now shows
  // that they were fetched before the removal and kept.
  await says(/Passwords\s+Production: web\s+Keys\s+Production: deploy/)
  expect(await seriousFindings()).toEqual([])
  await dialogButton('Close').click()
  await expect.element(page.getByRole('dialog')).not.toBeInTheDocument()
  await button('Actions for cleo@example.com').click()
  await page.getByRole('menuitem', { name: 'Remove' }).click()
  // 'Delete' was chosen for Ben, but the dialog for the next member starts with the default again.
  await expect.element(field('What happens to their account')).toHaveTextContent('Convert to individual account')
  // Opening the second dialog has sent no removal, so the last request is still the repeated one
  // for Ben.
  expect(main.asked('teams.removeMember').at(-1)).toEqual({
    teamId: TEAM_ID,
    userId: BEN,
    mode: 'delete',
    rotatesKeys: true,
  })
})

test('open invitations are listed until they are withdrawn, and a refused mail is not called sent', async () => {
  // Replaced by a filtered array on withdrawal, so the next list is empty and the button goes away
  // with its row.
  let invites = [{ email: 'dan@example.com', expiresAt: 1 }]
  await openAccountPage('teams', {
    'teams.invites': () => [...invites],
    'teams.invite': () => ({ token: 'a', link: 'https://x/invite/a', expiresAt: 1, isMailed: false }),
    'teams.withdrawInvite': ({ email }) => void (invites = invites.filter((invite) => invite.email !== email)),
  })
  await says('dan@example.com')
  await button('Withdraw').click()
  await expect.element(button('Withdraw')).not.toBeInTheDocument()
  await button('Invite a member').click()
  await field('Invite by email').fill('eve@example.com')
  await userEvent.keyboard('{Enter}')
  await says(/^The email could not be sent/)
})

test('if the server sends no mail, the owner gets a link to pass on', async () => {
  // Takes `user` out so that one field inside it can be changed while the rest of the status stays
  // as it is.
  const { user, ...status } = signedInAs(ADA)
  await openAccountPage('teams', {
    'account.status': () => ({ ...status, user: { ...user!, canVerifyEmail: false } }),
    'teams.invite': () => ({ token: 'a', link: 'https://x/invite/a', expiresAt: 1 }),
  })
  await button('Invite a member').click()
  // Shown before anything is sent, so it comes from the account status and not from the answer to
  // an invitation.
  await says(/^This server sends no email/)
  await field('Invite by email').fill('dan@example.com')
  await userEvent.keyboard('{Enter}')
  await says('https://x/invite/a')
  // Checked after the link has appeared. Before that, the text would be absent simply because no
  // answer had come.
  await expect.element(page.getByText(/Invite sent/)).not.toBeInTheDocument()
})

test('open questions about teams are shown where the person looks for them', async () => {
  // One proposal from Ben, which gives the tab its count of 1 below.
  const proposal: TeamProposalView = {
    proposalId: '1',
    teamId: TEAM_ID,
    proposer: BEN,
    kind: 'vaults.rotate',
    change: { kind: 'vaults.rotate', op: { vaultId: CLEO } },
    baseEpoch: 7,
    createdAt: 1,
    expiresAt: 2,
    relaxation: false,
    changes: [],
    problem: null,
  }
  await openAccountPage('teams', {
    'teams.trust': () => [{ ...TRUST, pendingVaults: [{ vaultId: CLEO, name: 'Staging' }] }],
    'teams.proposals': () => [proposal],
  })
  await expect.element(page.getByRole('tab', { name: 'Proposals 1' })).toBeVisible()
  await says('Vaults shared with you appear here once you accept them.')
  expect(await seriousFindings()).toEqual([])
})

// Ben is not the owner. With `authz` 2 he does not count as somebody who can only propose, and his
// two permissions decide what he sees.
test('a member sees the tabs that their role allows, and can apply the policy to their own hosts', async () => {
  const main = await openAccountPage('teams', {
    'account.status': () => signedInAs(BEN),
    'teams.trust': () => [{ ...TRUST, mine: false, authz: 2, myPerms: ['reports.view', 'audit.export'] }],
  })
  await says('Admin')
  // `elements()` reads the page once and does not retry, so the line before it has to wait until
  // the team is shown.
  expect(
    page
      .getByRole('tab')
      .elements()
      .map(({ textContent }) => textContent),
  ).toEqual(['Overview', 'Policies', 'Roles and governance', 'Reports'])
  await expect.element(heading('Audit log')).toBeVisible()
  await expect.element(heading('Owner settings')).not.toBeInTheDocument()
  expect(await seriousFindings()).toEqual([])

  // Another team has already opted in. The switch must add this team to the stored list and keep
  // the other; the event tells the open page about the changed setting first.
  main.stored['policy.personalOptIn'] = [CLEO]
  main.emit('settings.changed', { ...main.stored })
  await page.getByRole('switch').click()
  await expect.element(page.getByRole('switch')).toBeChecked()
  expect(main.stored['policy.personalOptIn']).toEqual([CLEO, TEAM_ID])
})

// `teams.update` fails each time, so the switch has to fall back to the value in `TEAM` after the
// click.
test('a failed request can be repeated, and a switch shows the value that the server has kept', async () => {
  let isDown = true
  await openAccountPage('teams', {
    'teams.list': () => {
      if (isDown) throw internalError('OFFLINE', 'The server cannot be reached.')
      return [TEAM]
    },
    'teams.update': () => {
      throw internalError('TEAM_POLICY_SIGNED', 'refused')
    },
  })
  await says('The server cannot be reached.')
  // Must be set before the click, or the repeated request would fail like the first.
  isDown = false
  await button('Try again').click()
  await page.getByRole('switch', { name: 'Require 2FA' }).click()
  await says("This setting comes from the team's signed policy. Change it in the team's policies.")
  await expect.element(page.getByRole('switch', { name: 'Require 2FA' })).not.toBeChecked()
})

test('a vault links to its team', async () => {
  await openAccountPage('vaults', {
    'teams.list': () => [TEAM, otherTeam],
    'vaults.list': () => [teamVault('Staging'), teamVault('Production', { teamId: otherTeam.id })],
  })
  // The filter ignores the space and the case: ' PROD' keeps 'Production' and hides 'Staging'.
  // With one vault left, the pattern for the button below matches a single element.
  await page.getByRole('searchbox', { name: 'Filter vaults' }).fill(' PROD')
  await expect.element(page.getByText('Staging')).not.toBeInTheDocument()
  expect(await seriousFindings()).toEqual([])
  await button(/^Manage/).click()
  // The vault belongs to the second team in the list, so the link has to carry the team's id and
  // cannot just open the page.
  await expect.element(heading('Operations')).toBeVisible()
})
