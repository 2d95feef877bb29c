/*
 * Tests the shortcut settings in a browser: which keys are accepted, what happens when two actions
 * want the same key, and which overrides are saved. Apart from the plain validity check, each test
 * opens the dialog in a workspace, records keys through the buttons of the rows, and then looks at
 * the page, the settings or both.
 */
import { expect, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { defaultSettings } from '#core-model/settings/settings'
import { seriousFindings } from '../../../test/window/axe.ts'
import { openWorkspace } from '../../../test/window/workspace.ts'
import { currentSettings } from '../state/settings.ts'
import { openDialog } from '../workspace/dialogs.ts'
import { tabs } from '../workspace/tabs.ts'
import { isValidAccelerator } from './rebinding.ts'

const row = (action: string) => page.getByRole('listitem').filter({ hasText: action })
/**
 * Two maps from action to key, in this order: shortcuts, then shortcutsLocal.
 */
const overrides = () => [currentSettings().shortcuts, currentSettings().shortcutsLocal]

async function openPanel(): Promise<void> {
  // The fake save answers with the defaults plus the patch, so nothing from an earlier save is
  // kept unless the patch repeats it.
  await openWorkspace({ 'settings.set': ({ patch }) => ({ ...defaultSettings(), ...patch }) })
  openDialog({ kind: 'shortcuts' })
}

async function record(action: string, keys: string): Promise<void> {
  // The button has this label only while it is not recording, so the previous recording must have
  // ended.
  await page.getByRole('button', { name: new RegExp(`^Change shortcut for ${action}:`) }).click()
  await userEvent.keyboard(keys)
}

// In Ctrl++ the second plus is the key itself.
test.each([
  ['A', false],
  ['Shift+A', false],
  ['Ctrl+Shift', false],
  ['F5', true],
  ['Ctrl++', true],
  ['Alt+Shift+J', true],
])('%s may be a shortcut: %s', (accelerator, isValid) => {
  expect(isValidAccelerator(accelerator, 'linux')).toBe(isValid)
})

test('the keys that a terminal keeps are marked, unless the person has chosen them', async () => {
  await openPanel()
  const mark = () => row('New local terminal').getByText('Left to terminals')
  await expect.element(mark()).toBeVisible()
  await record('New local terminal', '{Alt>}{Shift>}J{/Shift}{/Alt}')
  await expect.element(mark()).not.toBeInTheDocument()
})

test('a key in use is neither run nor saved until it is reassigned; resetting its action marks both as changed', async () => {
  await openPanel()
  await record('Go to Hosts', '{Control>}l{/Control}')
  await expect.element(page.getByRole('alert')).toMatchTextContent('Ctrl+L is already used by: New local terminal.')
  // The empty list of tabs shows that Ctrl+L opened no terminal while it was being recorded.
  expect([tabs.listTabs(), overrides()]).toEqual([[], [{}, {}]])
  expect(await seriousFindings()).toEqual([])

  await page.getByRole('button', { name: 'Reassign' }).click()
  await expect.poll(overrides).toEqual([{ 'terminal.local': '' }, { 'nav.hosts': 'Ctrl+L' }])
  await row('New local terminal').getByRole('button', { name: 'Reset' }).click()
  // The reset brings back the default Ctrl+L, which Go to Hosts still has, so both rows show the
  // conflict.
  await expect.poll(() => page.getByText('Conflict', { exact: true }).elements()).toHaveLength(2)
})

test('Escape only ends the recording; a single letter is refused; the default needs no override', async () => {
  await openPanel()
  await record('New tab', '{Escape}')
  await record('New tab', 'a')
  await expect.element(row('New tab').getByText('Use a modifier key')).toBeVisible()
  await record('New tab', '{Control>}c{/Control}')
  await expect.element(row('New tab').getByText('This key keeps its own meaning')).toBeVisible()
  await record('New tab', '{Control>}{Alt>}j{/Alt}{/Control}')
  await expect.poll(overrides).toEqual([{ 'tab.new': 'Ctrl+Alt+J' }, {}])
  // Ctrl+T is the default of this action, so choosing it removes the override instead of saving
  // one.
  await record('New tab', '{Control>}t{/Control}')
  await expect.poll(overrides).toEqual([{}, {}])
})
