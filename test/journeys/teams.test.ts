/*
 * Takes two people, each with their own application, through the life of a team: invitation,
 * shared vault, loss of access, policies, proposals and a new owner. The steps switch between the
 * windows and rely on what the other person has just done, so they cannot be reordered. The small
 * helpers at the end find controls by role and name, and press takes the last match so that the
 * same call can open a dialog and confirm it.
 */
import type { Page } from 'playwright'
import { expect, onTestFinished, test } from 'vitest'
import { invokeIn, startApplication } from '../application/application.ts'
import { showHosts, shows, skipConnectScreen } from '../application/window-steps.ts'
import { hostRecords } from '../core/sessions.ts'
import { hostIn } from '../profile/records.ts'
import { startAccountServer } from '../servers/account-server.ts'
import { startSshServer } from '../servers/sshd.ts'

const PASSWORD = 'correct horse battery'

test('two people work in a team: they share a host, manage it together, and transfer the ownership', async () => {
  const [server, sshd, first, second] = await Promise.all([
    startAccountServer(),
    startSshServer(),
    startApplication(),
    startApplication(),
  ])
  onTestFinished(() => Promise.all([first.end(), second.end(), sshd.stop()]).then(() => {}))
  const [ada, ben] = [first.page, second.page]
  const signUp = (page: Page, name: string) =>
    invokeIn(page, 'account.signup', {
      serverUrl: server.url,
      email: `${name}@example.com`,
      name,
      password: PASSWORD,
    })
  await Promise.all([signUp(ada, 'Ada'), signUp(ben, 'Ben')])
  await Promise.all([openTeams(ada), openTeams(ben)])

  await press(ada, 'New team')
  await fill(ada, 'Team name', 'Operations')
  await press(ada, 'Invite a member')
  await fill(ada, 'Invite by email', 'ben@example.com')
  // The text is matched by its beginning, and innerText then returns the whole link.
  const link = await ada.getByText(`${server.url}/invite/`).innerText()
  await ada.keyboard.press('Escape')
  await press(ben, 'Join a team')
  await fill(ben, 'Invite link', link)
  await press(ben, 'Accept team')
  await ben.getByText('Accepted Operations on this device').waitFor()
  // Ben's acceptance is not enough: Ada confirms him on her side before he counts as verified.
  await press(ada, 'Confirm')
  await ada.getByRole('dialog').getByText('Confirm Ben?').waitFor()
  const { safetyNumber } = await invokeIn(ben, 'account.safetyNumber')
  // The number is read from Ben's application and looked for in Ada's dialog, so the test passes
  // only if both sides arrive at the same one.
  await ada.getByRole('dialog').getByText(safetyNumber!).waitFor()
  await press(ada, 'Confirm')
  await ada.getByText('Verified', { exact: true }).waitFor()

  // A shared vault lets the member open a terminal, and shows a notice on any screen.
  const vault = (await invokeIn(ada, 'vaults.list')).find(({ kind }) => kind === 'team')!
  const records = hostRecords(sshd, vault)
  // Both the key and the host go into the team's vault, since Ben needs them to connect.
  for (const entity of Object.values(records)) await invokeIn(ada, 'entities.save', { entity })
  // Ben leaves the teams page first, so the notice has to reach him on another screen.
  await showHosts(ben)
  await press(ada, 'Give access')
  // The first press opens the dialog, and this one confirms it.
  await press(ada, 'Give access')
  await press(ben, '1 team needs your attention')
  await press(ben, 'Teams')
  await press(ben, 'Accept vault')
  await showHosts(ben)
  await ben.getByRole('option', { name: records.host.label }).dblclick()
  await press(ben, 'Trust & Continue')
  await shows(ben, /\$/)
  await skipConnectScreen(ben)

  // After losing access, a member cannot read later changes.
  await choose(ada, 'Ben', 'Remove access')
  await press(ada, 'Rotate keys')
  await press(ada, 'Rotate keys')
  await ada.getByText('Vault keys rotated').waitFor()
  await invokeIn(ada, 'entities.save', { entity: hostIn(vault, { label: 'later' }) })
  // The later host was saved after the rotation was reported. Ben has no hosts of his own, so an
  // empty list means that he has lost the shared one and did not receive the new one.
  await expect.poll(() => invokeIn(ben, 'entities.list', { type: 'host' })).toEqual([])

  // A policy applies to the member, and an admin's change to relax it waits for the owner.
  await press(ada, 'Turn on team policies…')
  await press(ada, 'Turn on team policies')
  await ada.getByRole('tab', { name: 'Roles and governance' }).click()
  await ada.getByRole('switch', { name: /^Relaxing a policy needs/ }).click()
  await press(ada, 'Save')
  // The rule must be saved before Ben becomes an admin, or his change below might not need
  // approval.
  await ada.getByRole('button', { name: 'Discard changes', disabled: true }).waitFor()
  await ada.getByRole('tab', { name: 'Overview' }).click()
  await choose(ada, 'Role of Ben', 'Admin')
  await ada.getByRole('tab', { name: 'Policies' }).click()
  await choose(lockPolicy(ada), 'Mode', 'Locked')
  await press(ada, 'Save policies')
  await ada.getByRole('button', { name: 'Discard changes', disabled: true }).waitFor()
  await openSettings(ben, 'Security')
  await ben.getByText('Managed by Operations').first().waitFor()
  await openTeams(ben)
  // This button shows that the new role has arrived in Ben's window, so he can edit the policy
  // next.
  await ben.getByRole('button', { name: 'Invite a member' }).waitFor()
  await ben.getByRole('tab', { name: 'Policies' }).click()
  // Going from Locked to No policy is a relaxation, so saving it makes a proposal and leaves the
  // policy in force.
  await choose(lockPolicy(ben), 'Mode', 'No policy')
  await press(ben, 'Save policies')
  await ben.getByText(/^Sent to Ada as a proposal/).waitFor()
  await ada.getByRole('tab', { name: 'Proposals' }).click()
  await press(ada, 'Accept the relaxation')
  // Accepting asks for the password again, and the Enter key in fill submits it.
  await fill(ada, 'Password', PASSWORD)
  await ada.getByText('No proposals').waitFor()
  // The accepted change still has to reach Ben's device, so his locks are polled until none is
  // left.
  await expect.poll(() => invokeIn(ben, 'policy.locks')).toEqual([])

  await ada.getByRole('tab', { name: 'Reports' }).click()
  await choose(ada, 'Report', 'Signed change history')
  await ada.getByRole('cell', { name: 'relaxation' }).waitFor()
  await ada.getByRole('tab', { name: 'Overview' }).click()
  await press(ada, `Actions for ${vault.name}`)
  await ada.getByRole('menuitem', { name: 'Delete vault' }).click()
  await press(ada, 'Delete vault')
  await ada.getByText('“Operations”, deleted by Ada').waitFor()
  await press(ada, 'Restore')
  await ada.getByText('2 members · 1 vault').waitFor()
  // The restored vault holds the host of the SSH server and the one labelled "later", which makes
  // two.
  expect(await invokeIn(ada, 'entities.list', { type: 'host' })).toHaveLength(2)

  await press(ada, 'Leave team')
  await choose(ada.getByRole('dialog'), 'New owner', 'Ben')
  // Ada's request alone does not complete the transfer. Once Ben accepts, he owns the team as its
  // one member, and Ada has no team.
  await press(ada, 'Ask to take over')
  await press(ben, 'Accept ownership')
  await ben.getByText('You now own Operations').waitFor()
  await ben.getByText('1 member · 1 vault').waitFor()
  await ada.getByText('No teams yet').waitFor()
})

/** Presses the last button with that name, since a dialog's button is often named like the one that opened it. */
const press = (page: Page, name: string) => page.getByRole('button', { name, exact: true }).last().click()

/**
 * Narrows the search to one policy, so that choose can look for "Mode" without meeting another
 * policy's field.
 */
const lockPolicy = (page: Page) => page.getByRole('group', { name: 'Longest time before the app locks' })

/** Also submits the form. */
async function fill(page: Page, label: string, text: string): Promise<void> {
  await page.getByRole('dialog').getByLabel(label, { exact: true }).fill(text)
  await page.keyboard.press('Enter')
}

/**
 * Takes a page or any part of it, such as a dialog or a policy's group. The option is looked for
 * on the whole page, because an open list need not lie inside the part that holds its field.
 */
async function choose(within: Pick<Page, 'getByRole'>, name: string, option: string): Promise<void> {
  const choice = within.getByRole('combobox', { name, exact: true })
  await choice.click()
  await choice.page().getByRole('option', { name: option, exact: true }).click()
}

/**
 * The pattern needs at least one more character after "Teams ", so a button named just "Teams"
 * does not match.
 */
async function openTeams(page: Page): Promise<void> {
  await openSettings(page, 'Account & Sync')
  await page.getByRole('button', { name: /^Teams ./ }).click()
}

async function openSettings(page: Page, category: string): Promise<void> {
  await page.getByTestId('sidebar').getByRole('button', { name: 'Settings' }).click()
  await page.getByRole('navigation', { name: 'Settings categories' }).getByText(category).click()
}
