/*
 * These browser tests cover the terminal settings page: the form for new keyword rules, the colour
 * of an existing rule and the picker for the local shell. Each one opens the page through
 * `openSettings` with its own starting settings or bridge answers, works the controls by role and
 * label, and then checks `stored`. Saves are asynchronous, so an expected change is polled for,
 * while a plain `expect` on `stored` checks the state at that very moment.
 */
import { expect, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { openSettings } from '../../../../../test/window/settings.ts'

/**
 * This is the first swatch of the new rule form, so a rule that is added without choosing a colour
 * matches `red(pattern)`.
 */
const red = (regex: string) => ({ regex, color: '#f25f5c' })
const withRules = (...patterns: string[]) => ({ keywordHighlight: { enabled: false, rules: patterns.map(red) } })

test('an invalid pattern stays in its field with the reason', async () => {
  const { stored } = await openSettings('terminal', {}, withRules('error'))
  const field = page.getByRole('textbox', { name: 'Regular expression' })
  // Each pattern fails a different check, in the order in which the form makes them. The last one
  // is a duplicate only because the page was opened with the rule "error".
  for (const [pattern, reason] of [
    ['  ', 'Enter a regular expression.'],
    ['(', /^Invalid regular expression: \/\(/],
    ['(a+)+$', /^A repeat inside a repeat/],
    ['error', 'That rule already exists.'],
  ] as const) {
    await field.fill(pattern)
    await userEvent.keyboard('{Enter}')
    await expect.element(page.getByText(reason)).toBeVisible()
    await expect.element(field).toHaveValue(pattern)
  }
  // Patterns are compared exactly and are not trimmed, so " Error" is accepted beside "error" and
  // keeps its leading space.
  await field.fill(' Error')
  await userEvent.keyboard('{Enter}')
  await expect.poll(() => stored).toMatchObject(withRules('error', ' Error'))
})

test('the field of a new rule takes no text that would be cleared once the rule is saved', async () => {
  const { answers } = await openSettings('terminal', {}, withRules())
  const save = answers['settings.set']!
  // Holds back the answer to `settings.set` until `disk.resolve()`, so the steps before that run
  // while the save is still pending.
  const disk = Promise.withResolvers<void>()
  answers['settings.set'] = (input) => disk.promise.then(() => save(input))
  const field = page.getByRole('textbox', { name: 'Regular expression' })
  await field.fill('one')
  await userEvent.keyboard('{Enter}two')
  await expect.element(field).toHaveValue('one')
  disk.resolve()
  await expect.element(field).toHaveValue('')
  await userEvent.keyboard('two')
  await expect.element(field).toHaveValue('two')
})

test('the colour of a rule is saved when the key is released, not at each step', async () => {
  const { stored } = await openSettings('terminal', {}, withRules('a', 'b'))
  await page.getByRole('button', { name: 'Pick Colour for b' }).click()
  await expect.element(page.getByRole('slider', { name: /brightness/ })).toHaveFocus()
  // `>50` repeats the key without releasing it. The release is a separate step below, which allows
  // a check in between that nothing has been stored.
  await userEvent.keyboard('{ArrowDown>50}')
  await expect.element(page.getByLabelText('Colour for b: hex value')).toHaveValue('#000000')
  expect(stored).toMatchObject(withRules('a', 'b'))
  await userEvent.keyboard('{/ArrowDown}')
  await expect.poll(() => stored.keywordHighlight.rules).toEqual([red('a'), { regex: 'b', color: '#000000' }])
})

test('shells with the same program are stored by id, and "Custom…" stores nothing', async () => {
  // Both shells run `wsl.exe`, so the path could not tell them apart. Only the id can show which
  // one was picked.
  const shells = ['Debian', 'Ubuntu'].map((name) => ({
    id: `wsl:${name}`,
    name,
    path: 'wsl.exe',
    args: [],
    isDefault: false,
  }))
  const { stored } = await openSettings('terminal', { 'terminal.shells': () => ({ shells }) })
  await page.getByRole('button', { name: 'Advanced' }).click()
  for (const name of ['Ubuntu', 'Custom…']) {
    await page.getByRole('combobox', { name: 'Local shell' }).click()
    await page.getByRole('option', { name }).click()
  }
  // "Custom…" opens the text field without saving, so the field still shows the id that the pick
  // of Ubuntu stored.
  await expect.element(page.getByRole('textbox', { name: 'Shell program' })).toHaveValue('wsl:Ubuntu')
  expect(stored.localShellPath).toBe('wsl:Ubuntu')
})
