/*
 * Tests the accent colour and the custom terminal themes on the appearance page in a browser. Each
 * test opens the page with chosen settings, works through labelled controls, and then checks what
 * was stored. Their common concern is the line between a draft and a saved value: what waits for a
 * confirmation, what survives leaving the page, and what is refused as invalid.
 */
import { expect, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { seriousFindings } from '../../../../../test/window/axe.ts'
import { openSettings } from '../../../../../test/window/settings.ts'
import { openSettingsSection } from '../../../frame/navigation.ts'

const button = (name: string | RegExp) => page.getByRole('button', { name, exact: true })
const theme = (name: string) => ({ id: `custom-${name}`, name, foreground: '#ffffff', background: '#000000' })

test('a custom accent is saved only after a confirmation, and keeps its hue through black', async () => {
  const { stored } = await openSettings('appearance')
  await page.getByRole('radio', { name: 'Custom colour' }).click()
  const hex = page.getByLabelText('Custom colour: hex value')
  // An incomplete colour brings up the message and must not disturb the entries that follow.
  await hex.fill('#12')
  await expect.element(page.getByText('Use a colour such as #1a2b3c.')).toBeVisible()
  await hex.fill('#0F0')
  // Black has no hue of its own, so the picker has to remember the green from the line before.
  await hex.fill('rgb(0, 0, 0)')
  page
    .getByRole('slider', { name: /brightness/ })
    .element()
    .focus()
  // Starting from black, these presses must reach full brightness and saturation. A hue that fell
  // back to 0 would end at `#ff0000` instead of `#00ff00`.
  await userEvent.keyboard('{Shift>}{ArrowUp>11/}{ArrowRight>11/}{/Shift}')
  await expect.element(hex).toHaveValue('#00ff00')
  // Moving the slider changes only the draft; the setting stays null until the button is pressed.
  expect(stored.appAccent).toBeNull()
  await button('Use this colour').click()
  await expect.poll(() => stored.appAccent).toBe('#00ff00')
})

test('an edited theme keeps its position, and closing a changed draft asks first', async () => {
  const { stored } = await openSettings(
    'appearance',
    {},
    { customThemes: [{ ...theme('a'), cursor: '#123456' }, theme('b')] },
  )
  await page.getByRole('button', { name: /^Custom themes/ }).click()
  await button('Edit').first().click()
  await button('Reset Cursor to default').click()
  // Clicking a word in the sample leads to the colour it is drawn in, here yellow, whose field is
  // filled next.
  await page.getByText('pipe', { exact: true }).click()
  await page.getByLabelText('Yellow: hex value').fill('#ABC')
  await button('Cancel').click()
  // Declining to close must leave the draft intact, because the save that follows still has to
  // contain both edits.
  await button('Keep editing').click()
  await button('Save').click()
  // The cursor colour is gone, `#ABC` is written out as `#aabbcc`, and theme `a` still comes
  // before `b`.
  await expect.poll(() => stored.customThemes).toEqual([{ ...theme('a'), yellow: '#aabbcc' }, theme('b')])
  await expect.element(button('New theme')).toBeVisible()
  expect(await seriousFindings()).toEqual([])
})

test('a theme in its editor outlives a look at another page, and only its edited colours are saved', async () => {
  const main = await openSettings('appearance', {}, { customThemes: [theme('a')] })
  const { stored } = main
  await page.getByRole('button', { name: /^Custom themes/ }).click()
  await button('Edit').click()
  await page.getByLabelText('Background: hex value').fill('#123456')
  openSettingsSection('logs')
  await expect.element(button('Save')).not.toBeInTheDocument()
  // The same theme changes in the settings while its draft is open. Saving must keep this new
  // foreground and add only the background that was edited.
  stored.customThemes = [{ ...theme('a'), foreground: '#eeeeee' }]
  main.emit('settings.changed', stored)
  // The unsaved state is reported once, and leaving the page does not withdraw it.
  expect(main.asked('window.setUnsaved')).toEqual([{ unsaved: true }])
  openSettingsSection('appearance')
  await button('Save').click()
  await expect
    .poll(() => stored.customThemes)
    .toEqual([{ ...theme('a'), foreground: '#eeeeee', background: '#123456' }])
})

test('an imported theme can be saved once all its colours are valid', async () => {
  const { stored } = await openSettings('appearance')
  await page.getByRole('button', { name: /^Custom themes/ }).click()
  // Two separate faults: a required colour that is empty, and a value that is no colour. They are
  // reported one after the other, the invalid value first.
  const text = JSON.stringify({ foreground: '', background: '#000', red: 'banana' })
  await userEvent.upload(document.querySelector('input[type=file]')!, new File([text], 'Fruit.json'))
  await button('Save').click()
  await expect.element(page.getByText('Not a colour (use #rrggbb or rgb()): Red')).toBeVisible()
  await button('Reset Red to default').click()
  await expect.element(page.getByText('Background and foreground colours are required.')).toBeVisible()
  await button('Foreground, Default').click()
  await page.getByLabelText('Foreground: hex value').fill('#fff')
  await button('Save').click()
  // The name comes from the file name without its extension, and `#fff` is stored in its long
  // form.
  await expect.poll(() => stored.customThemes).toMatchObject([{ name: 'Fruit', foreground: '#ffffff' }])
})
