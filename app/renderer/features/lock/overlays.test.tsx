import { expect, onTestFinished, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import type { ProfileStatus } from '#contract/ipc/views/profiles'
import { APP_THEME_IDS } from '#core-model/appearance/theme-ids'
import { VelmarchError } from '#core-model/errors'
import { defaultSettings } from '#core-model/settings/settings'
import { LOCKED, UNLOCKED, forThisTest, openWindow } from '../../../../test/window/frame.tsx'
import { registerOverlay } from '../../frame/registry.ts'
import { Dialog } from '../../kit/layers/Dialog.tsx'
import { useSettings } from '../../state/settings.ts'
import { applyAppPalette, applyAppTheme, restoreAppLook } from '../../theme/theme.ts'
import { patchPane } from '../../workspace/status.ts'
import '../profile/index.ts'
import './index.ts'

const FIRST_START = { ...LOCKED, hasPin: false, mode: 'passphrase' } as const
const PROFILE: ProfileStatus = { state: 'ready', dir: '/profile', failure: null, recovered: null, recoveryError: null }

const field = (label: string) => page.getByLabelText(label)
const button = (name: string) => page.getByRole('button', { name })

test('a first passphrase is sent only when it is good enough and typed twice', async () => {
  const main = await openWindow({ 'lock.status': () => FIRST_START, 'lock.setPin': () => UNLOCKED })
  for (const [first, second] of [
    ['12345678', '12345678'],
    ['1234567x', '1234567y'],
    ['1234567x', '1234567x'],
  ] as const) {
    await field('New passphrase').fill(first)
    await field('Confirm passphrase').fill(second)
    await userEvent.keyboard('{Enter}')
  }
  await expect.element(page.getByRole('dialog')).not.toBeInTheDocument()
  expect(main.asked('lock.setPin')).toEqual([{ pin: '1234567x' }])
})

test('what is typed after a click on the background goes into the field', async () => {
  const main = await openWindow({ 'lock.status': () => LOCKED, 'lock.unlock': () => UNLOCKED })
  await expect.element(field('PIN')).toHaveFocus()
  await userEvent.keyboard('12')
  await page.getByRole('dialog').click({ position: { x: 20, y: 200 } })
  await userEvent.keyboard('34{Enter}')
  expect(main.asked('lock.unlock')).toEqual([{ pin: '1234' }])
})

test('only a window with connected sessions says that they go on', async () => {
  await openWindow({ 'lock.status': () => LOCKED })
  await expect.element(page.getByText('Unlock Velmarch to continue.')).toBeVisible()
  patchPane('pane', { state: 'ready' })
  await expect.element(page.getByText('Unlock Velmarch to continue. Connected sessions stay running.')).toBeVisible()
})

test('a window that starts under the lock has the look that was chosen', async () => {
  const ground = () => getComputedStyle(document.body).backgroundColor
  function forgetLook(): void {
    useSettings.setState(useSettings.getInitialState())
    applyAppTheme('system')
    applyAppPalette('velmarch', null)
  }
  onTestFinished(forgetLook)
  await openWindow({
    'settings.get': () => ({ ...defaultSettings(), appTheme: 'dark', appThemeName: APP_THEME_IDS[1] }),
  })
  const chosen = ground()
  forgetLook()
  expect(ground()).not.toBe(chosen)
  restoreAppLook()
  expect(ground()).toBe(chosen)
})

test('a back-off ends by the clock alone, and gives the keyboard back', async () => {
  vi.setSystemTime(0)
  onTestFinished(() => void vi.useRealTimers())
  await openWindow({
    'lock.status': () => LOCKED,
    'lock.unlock': () => ({ ...LOCKED, backoffUntil: 30_000 }),
  })
  await field('PIN').fill('1')
  await userEvent.keyboard('{Enter}')
  await expect.element(page.getByText(/^Too many attempts/)).toBeVisible()
  await expect.element(field('PIN')).toBeDisabled()
  vi.setSystemTime(30_000)
  await expect.element(field('PIN')).toHaveFocus()
})

test('a dialog that was open keeps no key from the lock, and gets the focus back', async () => {
  const main = await openWindow({ 'lock.unlock': () => UNLOCKED })
  const dialog = () => (
    <Dialog open onOpenChange={() => expect.fail('closed under the lock')} title="Rename">
      <button>First</button>
      <input aria-label="Name" autoFocus />
    </Dialog>
  )
  forThisTest(registerOverlay({ id: 'dialog', order: 0, component: dialog }))
  await expect.element(field('Name')).toHaveFocus()
  main.emit('lock.state', LOCKED)
  await expect.element(field('PIN')).toHaveFocus()
  await userEvent.keyboard('{Escape}1234{Enter}')
  await expect.element(field('Name')).toHaveFocus()
  expect(main.asked('lock.unlock')).toEqual([{ pin: '1234' }])
})

test("a field's help shows above the lock", async () => {
  await openWindow({ 'lock.status': () => LOCKED })
  await page.getByRole('button', { name: /^About/ }).click()
  // A click on a covered or inert element would fail.
  await page.getByRole('dialog', { name: /^About/ }).click()
})

test('a restore that is refused keeps its form; one that failed later is told, before the new passphrase', async () => {
  const main = await openWindow({
    'profile.status': () => ({ ...PROFILE, state: 'unavailable' }),
    'dialog.openFile': () => ({ canceled: false, paths: ['/backup'] }),
    'profile.restoreBackup': () => Promise.reject(new VelmarchError('VALIDATION', 'Wrong password')),
  })
  await button('Restore from a backup file').click()
  await userEvent.keyboard('{Enter}secret{Enter}')
  await expect.element(page.getByText('That did not work: Wrong password')).toBeVisible()
  expect(main.asked('profile.restoreBackup')).toEqual([{ path: '/backup', password: 'secret' }])

  main.emit('lock.state', FIRST_START)
  main.emit('profile.state', { ...PROFILE, recovered: { backupDir: '/aside', backup: 'none', error: 'Disk full' } })
  await expect.element(page.getByText('Your backup was not restored: Disk full')).toBeVisible()
  await userEvent.keyboard('{Enter}')
  await expect.element(field('New passphrase')).toHaveFocus()
})
