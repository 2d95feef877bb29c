/*
 * Drives the ownership rows and dialogs in a browser page against faked answers, and checks both
 * what is shown and which requests were sent. The handlers given to openAccountPage play the
 * server, main.asked returns the recorded requests, and main.answers replaces a handler in the
 * middle of a test. Where a handler changes the local team object, the next fetch of the list
 * shows the change, as it would after a real request.
 */
import { expect, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { internalError } from '#core-model/errors'
import { openAccountPage, signedInAs, teamVault } from '../../../../../../test/window/account.ts'
import { seriousFindings } from '../../../../../../test/window/axe.ts'
import { dialogButton, field } from '../../../../../../test/window/records.ts'
import { ADA, BEN, CLEO, TEAM, TEAM_ID } from '../../../../../../test/window/team.tsx'

/**
 * The match is exact because "Transfer" would otherwise also find "Cancel transfer".
 */
const button = (name: string) => page.getByRole('button', { name, exact: true })
/**
 * Takes the first match, so a text that occurs more than once does not fail the check.
 */
const says = (text: string | RegExp) => expect.element(page.getByText(text).first()).toBeVisible()
const isClosed = () => expect.element(page.getByRole('dialog')).not.toBeInTheDocument()

/**
 * Expected both as the hint in the owner's row and as the error in the dialog for leaving.
 */
const NOT_VERIFIED =
  "Verify cleo@example.com's safety number on their member row first: ownership goes to whoever holds that key."

async function choose(list: string, name: string) {
  await page.getByRole('combobox', { name: list }).click()
  await page.getByRole('option', { name }).click()
}

test('a team is deleted after its name was typed, and Enter in the backup password only saves the backup', async () => {
  const vault = teamVault('Production')
  // The slash and the space in the team's name put the cleaning of the suggested file name to the
  // test.
  const main = await openAccountPage('teams', {
    'teams.list': () => [{ ...TEAM, name: 'Ops/Prod 2' }],
    'vaults.list': () => [vault],
    'dialog.saveFile': () => ({ canceled: false, path: '/home/ada/ops' }),
    'export.backup': () => {},
    'teams.delete': () => {
      // The first attempt to delete is refused, to show that the dialog survives a failure.
      throw internalError('TEAM_OWNER_PRIORITY', 'refused')
    },
  })
  await button('Delete team').click()
  // One differs only in case, the other only by a trailing space.
  for (const almost of ['ops/prod 2', 'Ops/Prod 2 ']) {
    await field('Team name, to confirm').fill(almost)
    await expect.element(dialogButton('Delete team')).toBeDisabled()
  }
  await field('Team name, to confirm').fill('Ops/Prod 2')
  await expect.element(dialogButton('Delete team')).toBeEnabled()
  await field('Backup password').fill('long enough')
  await field('Confirm password').fill('long enough')
  // The focus is in the backup form while the typed team name is already correct. An Enter that
  // reached the outer form would delete the team, which the empty list of delete requests below
  // rules out.
  await userEvent.keyboard('{Enter}')
  await says('Saved to /home/ada/ops')
  expect(await seriousFindings()).toEqual([])
  expect(main.asked('dialog.saveFile')[0]).toMatchObject({ defaultPath: 'Ops-Prod-2.velmarchbackup' })
  expect(main.asked('export.backup')[0]).toMatchObject({ vaultIds: [vault.id] })
  expect(main.asked('teams.delete')).toEqual([])

  await dialogButton('Delete team').click()
  await says(/^The owner is changing the team right now/)
  // The retry uses the same open dialog, without typing the name again.
  main.answers['teams.delete'] = () => {}
  await dialogButton('Delete team').click()
  await isClosed()
  // The refused attempt was recorded too, so only the last request is compared.
  expect(main.asked('teams.delete').at(-1)).toEqual({ teamId: TEAM_ID, name: 'Ops/Prod 2' })
})

test('the team can be offered only to a member with a verified key, until the owner withdraws the offer', async () => {
  // Stands for the server's state. The list answers with a copy, so later changes to this object
  // do not alter an answer already given.
  const team = { ...TEAM }
  const main = await openAccountPage('teams', {
    'teams.list': () => [{ ...team }],
    'teams.transfer': ({ toUserId }) => void (team.pendingOwnerId = toUserId),
    'teams.transfer.cancel': () => Object.assign(team, { pendingOwnerId: null }),
  })
  await choose('New owner', 'cleo@example.com')
  await says(NOT_VERIFIED)
  await expect.element(button('Transfer')).toBeDisabled()
  await choose('New owner', 'Ben')
  await button('Transfer').click()
  await dialogButton('Transfer').click()
  await says('Waiting for Ben to accept ownership.')
  await button('Cancel transfer').click()
  await expect.element(button('Transfer')).toBeVisible()
  // The single entry proves that choosing the unverified member sent nothing, and that an offer
  // from this row does not ask to leave.
  expect(main.asked('teams.transfer')).toEqual([{ teamId: TEAM_ID, toUserId: BEN }])
})

test('an owner leaves by offering the team to a verified member, or as the only member by deleting it', async () => {
  // The pending offer to Cleo should fill the field in advance, and her unverified key should then
  // stop the submit.
  const team = { ...TEAM, pendingOwnerId: CLEO }
  const main = await openAccountPage('teams', {
    'teams.list': () => [{ ...team }],
    'teams.transfer': () => {},
  })
  await button('Leave team').click()
  await expect.element(field('New owner')).toHaveTextContent('cleo@example.com')
  await dialogButton('Ask to take over').click()
  await expect.element(page.getByRole('dialog').getByRole('alert')).toHaveTextContent(NOT_VERIFIED)
  await choose('New owner', 'Ben')
  await dialogButton('Ask to take over').click()
  await isClosed()
  // The refused attempt for Cleo left no request, and this offer carries the wish to leave.
  expect(main.asked('teams.transfer')).toEqual([{ teamId: TEAM_ID, toUserId: BEN, leaveAfterTransfer: true }])

  // Keeps only the first member, so the owner is alone once the list is fetched again.
  team.members = team.members.slice(0, 1)
  await button('Leave team').click()
  await says(/^You are the only member of Platform/)
  await dialogButton('Delete team').click()
  await expect.element(field('Team name, to confirm')).toBeVisible()
  // With no vaults to save, the delete dialog has no backup section.
  await expect.element(field('Backup password')).not.toBeInTheDocument()
})

test('a member can leave without anybody else', async () => {
  const main = await openAccountPage('teams', {
    'account.status': () => signedInAs(BEN),
    'teams.removeMember': () => {
      throw internalError('OFFLINE', 'The server cannot be reached.')
    },
  })
  await button('Leave team').click()
  // The page and the dialog each have a button of this name, so the second click has to be limited
  // to the dialog.
  await dialogButton('Leave team').click()
  await says('The server cannot be reached.')
  main.answers['teams.removeMember'] = () => {}
  await dialogButton('Leave team').click()
  await isClosed()
  expect(main.asked('teams.removeMember').at(-1)).toEqual({ teamId: TEAM_ID, userId: BEN, mode: 'convert' })
})

test('the chosen new owner accepts, or learns that the offer was withdrawn', async () => {
  const team = { ...TEAM, pendingOwnerId: BEN as string | null, pendingOwnerLeaves: true }
  const main = await openAccountPage('teams', {
    'account.status': () => signedInAs(BEN),
    'teams.list': () => [{ ...team }],
    'teams.transfer.accept': () => Object.assign(team, { ownerId: BEN, pendingOwnerId: null }),
    'teams.transfer.decline': () => {
      throw internalError('FORBIDDEN', 'refused')
    },
  })
  // The section counts as a region because it is labelled by its title. The label points at the
  // inner text only, which keeps the info tip out of the name.
  const offer = page.getByRole('region', { name: 'Take over Platform?' })
  await expect.element(offer.getByText('Ada leaves the team when you accept.')).toBeVisible()
  expect(await seriousFindings()).toEqual([])
  await button('Accept ownership').click()
  await says('You now own Platform')
  await expect.element(offer).not.toBeInTheDocument()
  // Puts the offer back on the fake server; the sync event that follows makes the page pick it up,
  // so the banner returns for the second answer.
  Object.assign(team, { ownerId: ADA, pendingOwnerId: BEN })
  main.emit('sync.state', { status: 'idle', pending: 0, lastSyncAt: 1 })
  await button('Decline').click()
  await says('No ownership transfer is waiting for you. Ask Ada to start one.')
  // The note replaces the raw error, whose text must not show up in a toast either.
  await expect.element(page.getByText('refused')).not.toBeInTheDocument()
})
