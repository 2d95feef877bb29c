/*
 * Runs two applications against one account server and passes control of a shared terminal between
 * them. The host shares a local shell and gets an invite link, with which the guest asks to join,
 * watches, types and is shut out again. The steps alternate between the windows and wait for the
 * text that the other side's action causes, so their order matters.
 */
import { expect, onTestFinished, test } from 'vitest'
import { type Application, invokeIn, startApplication } from '../application/application.ts'
import { openLocalShell, rowsOf, shows, typeInTerminal } from '../application/window-steps.ts'
import { startAccountServer } from '../servers/account-server.ts'

test('a guest is admitted to a running terminal, watches, types with control, and is removed', async () => {
  const [server, host, guest] = await Promise.all([startAccountServer(), startApplication(), startApplication()])
  // Ends both applications together; the last step drops the array of results, so the hook returns
  // nothing.
  onTestFinished(() => Promise.all([host.end(), guest.end()]).then(() => {}))
  for (const [{ page }, name] of [
    [host, 'Ada'],
    [guest, 'Bob'],
  ] as const)
    await invokeIn(page, 'account.signup', {
      serverUrl: server.url,
      email: `${name.toLowerCase()}@example.com`,
      name,
      password: 'correct horse battery',
    })
  const button = ({ page }: Application, name: string) => page.getByRole('button', { name, exact: true })

  await openLocalShell(host.page)
  await button(host, 'Session menu for Local').click()
  await host.page.getByRole('menuitem', { name: 'Share session…' }).click()
  await host.page.getByRole('combobox', { name: 'Guests can' }).click()
  await host.page.getByRole('option', { name: /ask you for control/ }).click()
  await button(host, 'Start sharing').click()
  // The link is read while the dialog that shows it is still open.
  const link = await host.page.getByRole('textbox', { name: 'Invite link' }).inputValue()
  await button(host, 'Close').click()

  await guest.page.getByTestId('sidebar').getByRole('button', { name: 'Sessions' }).click()
  await button(guest, 'Join a shared session').click()
  await guest.page.getByRole('textbox', { name: 'Invite link' }).fill(link)
  await guest.page.keyboard.press('Enter')
  await guest.page.getByText('Waiting for the host to let you in…').waitFor()
  await host.page.getByText('Bob (bob@example.com) wants to join').waitFor()
  await button(host, 'Let in').click()
  await guest.page.getByText('View only').waitFor()

  await host.page.locator('[data-tab-layer=shown] .xterm').click()
  // The shell joins af''ter into "after". The typed command never contains that word, so a row
  // that starts with it proves that echo ran, which happens only once top has ended.
  await typeInTerminal(host.page, "top; echo af''ter\n")
  await shows(guest.page, /load average/)
  const lines = async ({ page }: Application) => (await rowsOf(page).locator('> div').allInnerTexts()).length
  // The guest's terminal has to take on the host's height. The host's count is read once, and the
  // guest's is polled until it matches.
  await expect.poll(() => lines(guest)).toBe(await lines(host))

  await button(guest, 'Request control').click()
  await button(host, 'Give control').click()
  await guest.page.getByText('You have control').waitFor()
  // Ending top with this key shows that the guest's typing reaches the host's shell.
  await typeInTerminal(guest.page, 'q')
  // While it ends, top discards what is typed.
  await shows(guest.page, /^after/)
  // The quotes disappear in the output, so the host can only match what echo printed, not the
  // command.
  await typeInTerminal(guest.page, 'echo by"the"guest\n')
  await shows(host.page, /bytheguest/)

  await host.page.getByTitle('This session is shared').click()
  await button(host, 'Take back control').click()
  await guest.page.getByText('View only').waitFor()
  await button(host, 'End sharing').click()
  // The button is looked for inside the dialog because the one that opened it has the same name.
  await host.page.getByRole('dialog', { name: 'End sharing?' }).getByRole('button', { name: 'End sharing' }).click()
  await guest.page.getByText('The host ended this shared session').waitFor()
})
