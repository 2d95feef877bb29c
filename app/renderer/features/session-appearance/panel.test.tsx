/*
 * Follows one panel from the first change to closing, with a second terminal open to show that it
 * is left alone.
 */
import { expect, test } from 'vitest'
import { page } from 'vitest/browser'
import { seriousFindings } from '../../../../test/window/axe.ts'
import { LONG_TIMEOUT, openWorkspace } from '../../../../test/window/workspace.ts'
import { getController } from '../../workspace/runtime/runtimes.ts'
import { showSessionAppearance } from '../../workspace/terminal-ui.ts'
import './index.ts'

test('a valid choice applies immediately to this terminal only, until it is reset', async () => {
  const { open } = await openWorkspace()
  const [other, paneId] = [await open(), await open()]
  // Both belong to the live terminal, so later reads of the options show what the panel has
  // applied.
  const { options, textarea } = getController(paneId)!.raw
  const size = page.getByRole('spinbutton', { name: 'Font size' })
  const reset = page.getByRole('button', { name: 'Use the defaults' })
  showSessionAppearance(paneId)
  await expect.element(reset, LONG_TIMEOUT).toBeDisabled()
  expect(await seriousFindings()).toEqual([])

  await size.fill('20')
  await size.fill('5')
  await expect.element(page.getByText('That value is out of range.')).toBeVisible()
  // 20 was applied and 5 refused, so this terminal stays at 20 and the other keeps 14.
  expect([options.fontSize, getController(other)!.raw.options.fontSize]).toEqual([20, 14])

  await page.getByRole('combobox', { name: 'Font', exact: true }).click()
  await page.getByRole('option', { name: 'Hack' }).click()
  await expect.poll(() => options.fontFamily, LONG_TIMEOUT).toBe("'Hack', monospace")
  expect(document.fonts.check('1em Hack')).toBe(true)

  await reset.click()
  // The refused "5" must give way to the default as well, not just the applied 20.
  await expect.element(size).toHaveValue('14')
  await page.getByRole('button', { name: 'Close session appearance' }).click()
  // Closing hands the focus back to the terminal whose look was changed.
  await expect.poll(() => document.activeElement).toBe(textarea)
})
