/*
 * Browser tests of what the teams page shows and sends while a person decides which keys, members
 * and vaults of a team to accept. openTeams opens the page with canned answers to its requests and
 * returns a handle: `asked` gives the arguments of the requests made under a name, and `answers`
 * can be changed while a test is running. A test builds a trust state with viewWith or foreign,
 * clicks through the page and its dialogs, then compares the requests with what was on the screen.
 * The fingerprints in them matter, because a request has to name the very key that the person was
 * shown.
 */
import { expect, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import type { TeamTrustMemberView, TeamTrustView } from '#core-model/account/team-views'
import { internalError } from '#core-model/errors'
import { NO_POLICIES } from '#core-model/policy/policy-catalogue'
import { openAccountPage, signedInAs, teamVault } from '../../../../../../test/window/account.ts'
import { seriousFindings } from '../../../../../../test/window/axe.ts'
import type { Answers } from '../../../../../../test/window/bridge.ts'
import { dialogButton, field } from '../../../../../../test/window/records.ts'
import { ADA, BEN, CLEO, TEAM_ID, TRUST } from '../../../../../../test/window/team.tsx'
import { refreshTeams } from '../team-queries.ts'
import { deletedRows } from './deleted-rows.ts'

/**
 * Two fingerprints of 64 equal characters. `key` takes the first character for the safety number,
 * so OLD reads "number a" and NEW reads "number b" in the texts that the tests look for.
 */
const [OLD, NEW] = ['a'.repeat(64), 'b'.repeat(64)]
const key = (fingerprint: string) => ({ fingerprint, safetyNumber: `number ${fingerprint[0]}` })
/**
 * The changes are spread last and win over the defaults. `keyChanged: key(NEW)` adds a second key
 * beside the member's own one, which stays OLD, whereas spreading `key(NEW)` itself would replace
 * it.
 */
const member = (userId: string, changes: Partial<TeamTrustMemberView> = {}): TeamTrustMemberView => ({
  userId,
  role: userId === ADA ? 'owner' : 'member',
  confirmed: true,
  verified: 'no',
  ...key(OLD),
  ...changes,
})
/**
 * The version is 2 unless a test passes another one; the tests of proposals, repairs and restored
 * vaults ask for 3.
 */
const viewWith = (changes: Partial<TeamTrustView> = {}): TeamTrustView => ({ ...TRUST, version: 2, ...changes })
/** Ben's view of Ada's team. */
const foreign = (changes: Partial<TeamTrustView> = {}) => viewWith({ mine: false, owner: member(ADA), ...changes })
/**
 * The previous number has to equal the one that `key(OLD)` yields, since a notice is expected to
 * print both: "Before: number a. Now: number b."
 */
const keyChange = { userId: ADA, ...key(NEW), previousSafetyNumber: 'number a' }
const production = teamVault('Production')

/**
 * The exact match is needed where one label begins another: "Restore" would otherwise also find
 * "Restore as a new vault", and a click needs a single match.
 */
const button = (name: string) => page.getByRole('button', { name, exact: true })
/**
 * A text may occur more than once, for example in a list and in the dialog above it, so the first
 * match is enough. The assertion retries until the text appears, which lets the tests use it to
 * wait for an answer.
 */
const says = (text: string | RegExp) => expect.element(page.getByText(text).first()).toBeVisible()
const isClosed = () => expect.element(page.getByRole('dialog')).not.toBeInTheDocument()
/**
 * Returns a function, so the rejected promise comes into being when the page makes the request. A
 * promise rejected during the setup would count as an unhandled rejection.
 */
const refuse = (code: string) => () => Promise.reject(internalError(code, `Refused: ${code}`))

/** Opens the teams page. The test can change the trust state that it shows. */
async function openTeams(view: TeamTrustView, answers: Answers = {}) {
  // The view sits in an object so that the answers below read its current value at every request,
  // not the one the test started with.
  const trust = { view }
  // The account follows the view: Ada is signed in if the team is hers, otherwise Ben. The test's
  // own answers are spread last, so they can replace a default such as `vaults.list`.
  const main = await openAccountPage('teams', {
    'account.status': () => signedInAs(trust.view.mine ? ADA : BEN),
    'teams.trust': () => [trust.view],
    'vaults.list': () => [production],
    'policy.device': () => NO_POLICIES,
    ...answers,
  })
  // The new view has to be in place before the refresh, or the page could fetch the old one again.
  const show = (next: TeamTrustView) => {
    trust.view = next
    refreshTeams()
  }
  return { ...main, show }
}

/**
 * One row per notice: the test's name, the state that causes it, its title, a text inside it, and
 * the labels of its buttons in their order. An empty list of buttons claims that the notice offers
 * none. Texts with a date are matched up to "missing since", so that they do not depend on the
 * time zone or the date format.
 */
const NOTICES: [name: string, view: TeamTrustView, title: string, text: string | RegExp, buttons: string[]][] = [
  [
    'a new team',
    foreign({ state: 'pending' }),
    'Accept the team Platform on this device?',
    /^Its owner is Ada \(ada@example.com\)/,
    ['Accept team'],
  ],
  [
    'a new team without a signed list',
    foreign({ state: 'pending', secured: false }),
    'Accept the team Platform on this device?',
    /^The owner's app has not signed/,
    ['Accept team'],
  ],
  [
    'a team whose owner has another key than the one that was verified',
    foreign({ state: 'pending', owner: member(ADA, { verified: 'changed' }) }),
    'Accept the team Platform on this device?',
    /^This is not the safety number you verified for Ada/,
    ['Accept team'],
  ],
  [
    'a team that somebody unknown has handed over',
    foreign({ state: 'pending', ownerChanged: { previousOwnerId: TEAM_ID } }),
    'Accept the team Platform on this device?',
    /^This device knew someone else as the team's owner/,
    ['Accept team'],
  ],
  [
    'a team with a new key of its owner',
    foreign({ state: 'pending', keyChange }),
    'Accept the team Platform on this device?',
    /Before: number a\. Now: number b\./,
    ['Keep the old key', 'Verify and accept'],
  ],
  [
    'a shared vault',
    foreign({ pendingVaults: [{ vaultId: production.id, name: 'Production' }] }),
    'The vault “Production” was shared with you',
    /^It belongs to the team Platform/,
    ['Accept vault'],
  ],
  [
    'an accepted team with a new key of its owner',
    foreign({ state: 'blocked', keyChange }),
    'The safety number of Ada changed',
    /^This team is suspended on this device/,
    ['Keep the old key', 'Verify and continue'],
  ],
  [
    'a refused change',
    foreign({ problem: { code: 'TEAM_STATEMENT_INVALID', at: 1 } }),
    "The team's member list could not be verified",
    /^A change from the server was rejected/,
    [],
  ],
  [
    'a withheld list',
    foreign({ state: 'blocked', problem: { code: 'TEAM_STATEMENTS_WITHHELD', at: 1 } }),
    "The team's member list could not be verified",
    /^The server no longer provides/,
    [],
  ],
  [
    'a refused key',
    foreign({ problem: { code: 'MEMBER_KEY_CHANGED', at: 1 }, keptOldKey: key(NEW) }),
    "The team's member list could not be verified",
    /^You kept the owner's old safety number/,
    ['Compare again'],
  ],
  [
    'a team without signatures',
    foreign({ state: 'legacy', secured: false }),
    'Not secured by its owner yet',
    /^The owner's app has not signed/,
    [],
  ],
  [
    'an owner not compared with yet',
    foreign(),
    'Owner not verified',
    /^Compare safety numbers with the owner/,
    ['Verify…'],
  ],
  [
    'vaults without access',
    foreign({ awaitingAccess: [{ vaultId: production.id, name: null }] }),
    'Vaults waiting for the owner',
    'Unnamed vault',
    [],
  ],
  [
    'a vault that the server slipped in',
    viewWith({ unsignedVaults: [{ vaultId: production.id, name: 'Slipped in' }] }),
    'Vaults missing from the signed member list',
    'Slipped in',
    ['Add to the list'],
  ],
  [
    'a lost vault',
    viewWith({ missingVaults: [{ vaultId: production.id, since: 1.75e12 }] }),
    'Vaults the server no longer lists',
    /^Production · missing since/,
    ['Remove from the list'],
  ],
  [
    'a lost member',
    viewWith({ missingMembers: [{ ...member(CLEO), since: 1.75e12, name: 'Cleo' }] }),
    'Members the server no longer lists',
    /^Cleo · number a · missing since/,
    ['Remove from the list'],
  ],
]

// The first column fills in the %s of the test's name, which is why the callback ignores it.
test.each(NOTICES)('for %s, a notice explains it and offers the next steps', async (_, view, title, text, buttons) => {
  await openTeams(view)
  // Some notices are alerts and others are notes, and the table does not say which. The title
  // singles out the right one if the page shows several.
  const notice = page.getByRole('alert').or(page.getByRole('note')).filter({ hasText: title })
  await expect.element(notice).toBeVisible()
  await expect.element(notice.getByText(text)).toBeVisible()
  // `elements()` reads the page at once, without retrying, so it has to come after the visible
  // notice has been awaited.
  const offered = notice.getByRole('button').elements()
  // Compares the whole list, so an extra button, a missing one or a changed order fails the test.
  expect(offered.map(({ textContent }) => textContent)).toEqual(buttons)
  expect(await seriousFindings()).toEqual([])
})

// Covers two ways to accept: with a changed key of the owner, where the key has to be accepted
// before the team, and without one.
test('a team is accepted together with the owner whose safety number was shown', async () => {
  const main = await openTeams(foreign({ state: 'pending', keyChange }), {
    'teams.acceptOwnerKey': refuse('MEMBER_KEY_CHANGED'),
    'teams.acceptTeam': () => {},
    'teams.acceptVault': () => {},
  })
  await button('Verify and accept').click()
  await says(/^Their safety number has changed/)
  // The key was refused, so the request for the team must not have followed.
  expect(main.asked('teams.acceptTeam')).toEqual([])
  // From here on the same request succeeds, and the second click repeats the attempt from the
  // start.
  main.answers['teams.acceptOwnerKey'] = () => {}
  await button('Verify and accept').click()
  await says('Accepted Platform on this device')
  // The refused attempt is in the list as well, so the last entry is the one that counts.
  expect(main.asked('teams.acceptOwnerKey').at(-1)).toEqual({ teamId: TEAM_ID, fingerprint: NEW })

  // The same team without a changed key. Its owner now carries the fingerprint OLD, so the next
  // request has to differ from the first.
  main.show(foreign({ state: 'pending' }))
  await button('Accept team').click()
  const shown = (fingerprint: string) => ({ teamId: TEAM_ID, shown: { ownerId: ADA, fingerprint } })
  // Polls because the click can return before the request has been made. NEW comes from "Verify
  // and accept", OLD from the plain "Accept team"; both name the owner and the key that were on
  // the screen.
  await expect.poll(() => main.asked('teams.acceptTeam')).toEqual([shown(NEW), shown(OLD)])
})

// The three attempts to save go from a password of 7 characters, one below the minimum of 8, to a
// confirmation with two letters swapped, to a valid pair.
test('data that the server may have lost is deleted after a confirmation, and can be saved first', async () => {
  const main = await openTeams(foreign({ gone: true, savableVaults: [production.id] }), {
    'teams.list': () => [],
    'dialog.saveFile': () => ({ canceled: false, path: '/home/ben/kept' }),
    'export.backup': () => {},
    'teams.forget': () => {},
  })
  // The page and the dialog have a button with the same label. This one opens the dialog;
  // dialogButton below picks the one that deletes.
  await button('Remove from this device').click()
  await says(/this may be the last copy/)
  expect(await seriousFindings()).toEqual([])
  await field('Backup password').fill('7 chars')
  await userEvent.keyboard('{Enter}')
  await says('Use at least 8 characters.')
  await field('Backup password').fill('long enough')
  await field('Confirm password').fill('long enouhg')
  await userEvent.keyboard('{Enter}')
  await says("The passwords don't match.")
  await field('Confirm password').fill('long enough')
  await userEvent.keyboard('{Enter}')
  await says('Saved to /home/ben/kept')
  // A single entry shows that neither of the two rejected inputs led to a backup.
  expect(main.asked('export.backup')).toEqual([
    { path: '/home/ben/kept', password: 'long enough', vaultIds: [production.id] },
  ])
  // Saving alone deletes nothing: the data goes after the separate click on the dialog's own
  // button.
  expect(main.asked('teams.forget')).toEqual([])
  await dialogButton('Remove from this device').click()
  await isClosed()
  expect(main.asked('teams.forget')).toEqual([{ teamId: TEAM_ID }])
})

test('a vault that the server still has is removed after the owner has confirmed their identity', async () => {
  // The first request is refused until the identity is confirmed. Answering `account.stepUp` swaps
  // in a success, so the repeated request goes through without another click on "Remove from the
  // list".
  const main = await openTeams(viewWith({ missingVaults: [{ vaultId: production.id, since: 1.75e12 }] }), {
    'teams.signVaultOut': refuse('STEP_UP_REQUIRED'),
    'account.stepUp': () => {
      main.answers['teams.signVaultOut'] = () => {}
      return { until: 9e12 }
    },
  })
  await button('Remove from the list').click()
  await says(/^The vault is deleted for every member/)
  await dialogButton('Remove from the list').click()
  await field('Password').fill('secret')
  await userEvent.keyboard('{Enter}')
  await says('Vault removed from the signed member list')
  await isClosed()
  // Two equal entries: the refused request and its repetition after the password.
  expect(main.asked('teams.signVaultOut')).toEqual([{ vaultId: production.id }, { vaultId: production.id }])
})

// The problem is reported on a team of the signed-in owner, unlike in the table of notices, where
// the refused changes belong to someone else's team. That is what makes the repair available here.
test('a change that the device of the owner refuses is replaced by a repair', async () => {
  const problem = { code: 'CRYPTO_BAD_SIGNATURE', at: 1 }
  const main = await openTeams(viewWith({ version: 3, problem }), { 'teams.supersede': () => {} })
  await button('Repair list').click()
  await says(/^The list goes back/)
  await dialogButton('Repair list').click()
  await says('Member list repaired')
  expect(main.asked('teams.supersede')).toEqual([{ teamId: TEAM_ID }])
})

test('no backup is offered if none of the vaults may be saved', async () => {
  await openTeams(foreign({ gone: true, lost: true, savableVaults: [] }), { 'teams.list': () => [] })
  await says(/^Nobody has removed you/)
  await button('Remove from this device').click()
  // Waiting for the dialog's button comes first: before the dialog is open, the missing password
  // field below would prove nothing. The button is enabled without any backup.
  await expect.element(dialogButton('Remove from this device')).toBeEnabled()
  await expect.element(field('Backup password')).not.toBeInTheDocument()
})

// Ben has a new key beside the accepted one, and Cleo is unconfirmed with a key that differs from
// the verified one. Ada, the owner, needs nothing, so each button label below belongs to one
// person.
test('safety numbers of members are compared, and a key that has changed again is not accepted', async () => {
  const members = [
    member(ADA),
    member(BEN, { keyChanged: key(NEW) }),
    member(CLEO, { confirmed: false, verified: 'changed' }),
  ]
  const main = await openTeams(viewWith({ members }), {
    'account.safetyNumber': () => ({ safetyNumber: 'my number' }),
    'teams.acceptMemberKey': refuse('MEMBER_KEY_CHANGED'),
    'teams.verifyMember': () => {},
    'teams.confirmMember': () => {},
  })
  await button('Verify and continue').click()
  // The dialog puts both numbers side by side: Ben's new one and the one of the signed-in person.
  await says('number b')
  await says('my number')
  await dialogButton('Verify and continue').click()
  await says(/^Their safety number has changed/)
  await dialogButton('Cancel').click()
  // The request carries NEW, the key that was compared. If it has changed once more in the
  // meantime, the refusal is shown and the person can leave the dialog.
  expect(main.asked('teams.acceptMemberKey')).toEqual([{ teamId: TEAM_ID, userId: BEN, fingerprint: NEW }])

  await button('Verify…').click()
  await dialogButton('Mark as verified').click()
  await isClosed()
  expect(main.asked('teams.verifyMember')).toEqual([{ userId: CLEO, fingerprint: OLD }])
  // The canned view still says that Cleo's number is not verified, so confirming her asks for the
  // comparison in a dialog. It then sends a second `teams.verifyMember`, which the length of 2 at
  // the end counts.
  await button('Confirm').click()
  await says('Confirm cleo@example.com?')
  await dialogButton('Confirm').click()
  await says('cleo@example.com was added to the signed member list')
  // Whoever has confirmed a number need not compare it again.
  expect(main.asked('teams.verifyMember')).toHaveLength(2)
})

// The view is foreign, so Ben is the one signed in, here with the role of an admin. Cleo is
// already verified, which lets "Confirm" send its request without a dialog.
test('where only the owner signs, an admin invites people and proposes to confirm them', async () => {
  const members = [member(ADA), member(BEN, { role: 'admin' }), member(CLEO, { confirmed: false, verified: 'yes' })]
  // `satisfies` checks the names and types of these fields here, before they are spread into a
  // view.
  const rights = { version: 3, authz: 1, myPerms: ['members.invite'] } satisfies Partial<TeamTrustView>
  const main = await openTeams(foreign({ ...rights, members }), {
    'teams.confirmMember': () => {},
  })
  await expect.element(button('Invite a member')).toBeVisible()
  // The number was compared before, and is not asked about again.
  await button('Confirm').click()
  await says(/^Sent to Ada as a proposal/)
  // A proposal also names the fingerprint, so it stands for one particular key of Cleo.
  expect(main.asked('teams.confirmMember')).toEqual([{ teamId: TEAM_ID, userId: CLEO, fingerprint: OLD }])
})

test('a key is not rotated while a safety number has changed, and numbers are fetched at every opening', async () => {
  // The answer below reads this variable at every request, so the test can change what the next
  // opening of the dialog receives.
  let keyChanged = true
  const main = await openTeams(viewWith({ members: [member(BEN, { confirmedBy: CLEO })] }), {
    'vaults.list': () => [{ ...production, rotationRequired: true }],
    'teams.rotationRecipients': () => [{ userId: BEN, safetyNumber: 'number b', signed: true, keyChanged }],
    'teams.rotate': refuse('TEAM_ROTATION_LIMIT'),
  })
  await button('Rotate keys').click()
  await says('Key confirmed by cleo@example.com (not verified by you)')
  await says(/^The safety number of a recipient changed/)
  await expect.element(dialogButton('Rotate keys')).toBeDisabled()
  await dialogButton('Cancel').click()

  // Had the dialog kept the recipients from its first opening, its button would still be disabled.
  keyChanged = false
  await button('Rotate keys').click()
  await dialogButton('Rotate keys').click()
  // The refusal leaves the dialog open, so the next click can try again in place.
  await says(/^This vault has had its key rotated three times today/)
  main.answers['teams.rotate'] = () => {}
  await dialogButton('Rotate keys').click()
  await isClosed()
  expect(main.asked('teams.rotate').at(-1)).toEqual({ vaultId: production.id })
})

test('access is restored to the verified members exactly as shown', async () => {
  const vaults = [{ vaultId: production.id, name: 'Production', permission: 'edit' as const, expiresAt: 9e12 }]
  // Reassigned by the answer to `teams.restoreAccess`, so that the next fetch returns whoever is
  // left.
  let candidates = [
    { userId: BEN, confirmed: false, verified: 'yes' as const, vaults, ...key(OLD) },
    { userId: CLEO, confirmed: false, verified: 'no' as const, vaults: [], ...key(NEW) },
  ]
  const main = await openTeams(viewWith({ restorable: 2 }), {
    'teams.restoreCandidates': () => candidates,
    'teams.restoreAccess': ({ members }) => {
      // Keeps a candidate if none of the restored members has the same id. Restoring Ben leaves
      // Cleo, and restoring her leaves an empty list.
      candidates = candidates.filter(({ userId }) => members.every((restored) => restored.userId !== userId))
    },
  })
  await button('Restore access…').click()
  await says('Gets back: Production (Can edit)')
  // Cleo is not verified, so her button stays disabled until the checkbox is ticked. Ben needs no
  // checkbox, which is why the page has a single one.
  await expect.element(dialogButton('Restore cleo@example.com')).toBeDisabled()
  await page.getByRole('checkbox').click()
  expect(await seriousFindings()).toEqual([])
  // A tick does not count as verified: Cleo's box is ticked, yet this restores Ben alone, hence "1
  // member".
  await dialogButton('Restore all verified').click()
  await says('Access restored for 1 member')
  // The tick is gone after the restore and has to be given again for Cleo.
  await expect.element(page.getByRole('checkbox')).not.toBeChecked()
  await page.getByRole('checkbox').click()
  await dialogButton('Restore cleo@example.com').click()
  await says('Nobody is left to restore.')
  // The vaults are sent with their id and permission alone; the name and the end date from the
  // candidate are left out.
  expect(main.asked('teams.restoreAccess').map(({ members }) => members)).toEqual([
    [{ userId: BEN, fingerprint: OLD, vaults: [{ vaultId: production.id, permission: 'edit' }] }],
    [{ userId: CLEO, fingerprint: NEW, vaults: [] }],
  ])
})

// The first half calls deletedRows directly for the cases without a row or with a copy alone; the
// second half goes through the page with a record and a copy of the same vault.
test('a deleted vault is restored from the server or from the copy on this device', async () => {
  const deleted = { vaultId: production.id, epoch: 1, signedBy: BEN }
  const copy = { vaultId: production.id, name: 'Production', deletedBy: BEN, at: 1.75e12, purgeAfter: 1.76e12 }
  const purged = { ...deleted, purgedAt: 1 }
  const backAgain = { vaultId: production.id, keyVersion: 1, commitments: 1, access: [], logging: false }
  // Reduces a row to its two sources, so that these checks do not depend on its other fields.
  const rowsOf = (changes: Partial<TeamTrustView>) =>
    deletedRows(viewWith(changes)).map(({ hasRecord, hasCopy }) => ({ hasRecord, hasCopy }))
  // A purged record cannot be restored and makes no row by itself. A copy still does, then without
  // a record, and a vault that is back in the team's list makes none even if a copy exists.
  expect(rowsOf({ deletedVaults: [purged] })).toEqual([])
  expect(rowsOf({ deletedVaults: [purged], deletedCopies: [copy] })).toEqual([{ hasRecord: false, hasCopy: true }])
  expect(rowsOf({ deletedCopies: [copy], vaults: [backAgain] })).toEqual([])

  const main = await openTeams(
    viewWith({ version: 3, deletedVaults: [{ ...deleted, purgeAfter: 1.76e12 }], deletedCopies: [copy] }),
    {
      'teams.vaults.restore': refuse('TEAM_OWNER_PRIORITY'),
      'teams.vaults.restoreFromCopy': () => production.id,
    },
  )
  await says(/^“Production” was deleted by Ben on/)
  // The server's refusal leaves the other way open: the copy can still be restored as a new vault.
  await button('Restore').click()
  await says(/^The owner is changing the team right now/)
  await button('Restore as a new vault').click()
  await field('Name of the new vault').fill(' ')
  await userEvent.keyboard('{Enter}')
  await says('Enter a name for the vault.')
  // The spaces are trimmed: " Again " is sent as "Again", while the single space above was
  // rejected as empty and sent nothing.
  await field('Name of the new vault').fill(' Again ')
  await userEvent.keyboard('{Enter}')
  await says("“Again” was recreated from this device's copy")
  expect(main.asked('teams.vaults.restoreFromCopy')).toEqual([
    { teamId: TEAM_ID, vaultId: production.id, name: 'Again' },
  ])
})
