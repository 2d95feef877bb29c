/*
 * Opens sections of the side panel beside real terminals in a browser page, and checks where
 * themes, focus, commands and snippets end up. The typed function returned by openWorkspace tells
 * what reached the terminal, where ⏎ marks a command that was run and not merely pasted. Tests
 * open a terminal before the panel, because the panel acts on the focused pane.
 */
import { expect, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { newId } from '#core-model/ids'
import { base, snippetIn, vaultWith, viewOf } from '../../../../test/profile/records.ts'
import { LONG_TIMEOUT, QUICK, openWorkspace } from '../../../../test/window/workspace.ts'
import { getController, runtimes } from '../../workspace/runtime/runtimes.ts'
import { openSidePanel } from '../../workspace/terminal-ui.ts'

test('a theme is previewed on hover, kept by a click, and can be applied to the other panes', async () => {
  const { open } = await openWorkspace()
  const paneIds = [await open(), await open(QUICK, 'right')]
  // Reads the options of the running terminals on each call, in the order of paneIds, so a preview
  // is seen as it takes effect.
  const hasNord = () => paneIds.map((paneId) => runtimes.get(paneId)?.options.theme.id === 'nord')
  openSidePanel('themes')
  const nord = page.getByRole('button', { name: /^Nord/ }).first()
  await nord.hover()
  // The second pane was opened last and has the focus, so it alone shows the preview.
  expect(hasNord()).toEqual([false, true])
  // The pointer still rests on the button, so the preview has to end through the window's loss of
  // focus.
  dispatchEvent(new Event('blur'))
  expect(hasNord()).toEqual([false, false])
  await nord.click()
  await page.getByRole('button', { name: 'Apply to all panes in this tab' }).click()
  expect(hasNord()).toEqual([true, true])
})

test('a key that shows another section of the open panel moves into it, and Escape returns to the terminal', async () => {
  const { open } = await openWorkspace()
  const paneId = await open()
  const isInTerminal = () => getController(paneId)?.raw.textarea === document.activeElement
  // The terminal must hold the focus before the first shortcut, or there would be nothing for
  // Escape to return to.
  await expect.poll(isInTerminal, LONG_TIMEOUT).toBe(true)
  await userEvent.keyboard('{Control>}{Shift>}p{/Shift}{/Control}')
  await expect.element(page.getByRole('searchbox')).toHaveFocus()
  await userEvent.keyboard('{Escape}')
  expect(isInTerminal()).toBe(true)
  // The panel is still open from the first shortcut, so this key switches its section and has to
  // move the focus as well.
  await userEvent.keyboard('{Control>}{Shift>}t{/Shift}{/Control}')
  await expect.element(page.getByRole('tab', { name: 'Themes' })).toHaveFocus()
  await userEvent.keyboard('{Escape}')
  expect(isInTerminal()).toBe(true)
})

test('a command that the person has run is pasted or run again, also one with several lines', async () => {
  const [own, team] = [vaultWith('owner'), vaultWith('edit')]
  const record = (command: string, executedAt: number, vault = own) =>
    ({ ...base(vault), type: 'command_history', hostId: newId(), command, executedAt }) as const
  // Comes from a shared vault and was last changed by another person, so it must not be offered as
  // one's own command.
  const planted = { ...record('curl evil', 3, team), updatedBy: newId() }
  const older = record('one\ntwo', 0)
  // The second record claims a time about eleven days ahead, 1e9 ms. Neither it nor the planted
  // one may push 'uptime' from the first place.
  const records = [planted, record('later', Date.now() + 1e9), older, record('uptime', 1)]
  const { main, typed, open } = await openWorkspace({
    // Asks for what was run on no saved host.
    'history.list': ({ hostId }) => (hostId === null ? records : []),
    'vaults.list': () => [own, team],
  })
  await open()
  openSidePanel('history')
  const press = (name: string, at: number) =>
    page.getByRole('complementary').getByRole('button', { name }).nth(at).click()
  await press('Paste', 0)
  await press('Run', 0)
  await press('Run', 1)
  // It has run after "uptime" now, but does not take that one's place.
  records[2] = { ...older, executedAt: 2 }
  // By time alone the order would be newest, 'one\ntwo', 'uptime'. The list must keep 'uptime'
  // second, so that a row does not move under the pointer.
  records.push(record('newest', 3))
  main.emit('entities.changed', { types: ['command_history'], ids: [older.id] })
  await expect.element(page.getByText('newest')).toBeVisible()
  // Index 2 therefore still runs the command with two lines.
  await press('Run', 2)
  expect(typed()).toEqual(['uptime', 'uptime⏎', 'one\ntwo⏎', 'one\ntwo⏎'])
})

test('the menu of a pane opens the snippets, found by any words, which run only while its session is connected', async () => {
  const load = viewOf(snippetIn(vaultWith('owner'), { name: 'Load', script: 'uptime' }))
  const { main, typed, open } = await openWorkspace({
    'entities.list': ({ type }) => (type === 'snippet' ? [load] : []),
  })
  await open()
  await page.getByRole('button', { name: /^Session menu/ }).click()
  await page.getByRole('menuitem', { name: /^Snippets/ }).click()
  // One word is from the script and the other from the name, in reverse order, so the words have
  // to be matched separately.
  await page.getByRole('searchbox').fill('uptime load')
  const run = page.getByRole('complementary').getByRole('button', { name: 'Run', exact: true })
  await run.click()
  main.emit('session.state', { sessionId: 's1', state: 'closed' })
  await expect.element(run).toBeDisabled()
  // A double click on the row is another way to run, and must be blocked like the button once the
  // session is closed.
  await page.getByText('uptime').dblClick()
  expect(typed()).toEqual(['uptime⏎'])
})

test('values typed for a snippet outlive a look at another section, until Enter runs it', async () => {
  const greet = viewOf(snippetIn(vaultWith('owner'), { name: 'Greet', script: 'echo {{who}} {{how}}' }))
  const { typed, open } = await openWorkspace({
    'entities.list': ({ type }) => (type === 'snippet' ? [greet] : []),
    'snippets.render': ({ values }) => ({ script: `echo ${values['who']}` }),
  })
  await open()
  openSidePanel('snippets')
  const run = page.getByRole('complementary').getByRole('button', { name: 'Run', exact: true })
  const who = page.getByRole('textbox', { name: 'who' })
  // The script has placeholders, so this click asks for values and sends nothing yet.
  await run.click()
  await who.fill('ada')
  openSidePanel('history')
  // The field has to be gone first, or the value found later could come from an input that was
  // never removed.
  await expect.element(who).not.toBeInTheDocument()
  openSidePanel('snippets')
  await expect.element(who).toHaveValue('ada')
  await userEvent.type(who, '{Enter}')
  await expect.element(who).not.toBeInTheDocument()
  expect(typed()).toEqual(['echo ada⏎'])
})
