/*
 * Drives the lock screen, and the profile screens that can come before it, in a real browser page.
 * openWindow takes scripted answers by channel, and its result records the requests and can emit
 * state changes as if they came from outside. Much of this is about the focus: it has to reach the
 * lock field when the window locks, and return to where the person was afterwards. Changes to the
 * clock, the look and the screen reader state outlive a test, so they are undone through
 * onTestFinished.
 */
import type { FormEvent } from 'react'
import { expect, onTestFinished, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import type { ProfileStatus } from '#contract/ipc/views/profiles'
import { APP_THEME_IDS } from '#core-model/appearance/theme-ids'
import { internalError } from '#core-model/errors'
import { defaultSettings } from '#core-model/settings/settings'
import { LOCKED, UNLOCKED, forThisTest, openWindow } from '../../../../test/window/frame.tsx'
import { registerOverlay } from '../../frame/registry.ts'
import { Dialog } from '../../kit/layers/Dialog.tsx'
import { noteChoice } from '../../kit/layers/keyboard.ts'
import { useScreenReader } from '../../state/screen-reader.ts'
import { useSettings } from '../../state/settings.ts'
import { useUiStore } from '../../state/ui.ts'
import { applyAppPalette, applyAppTheme, restoreAppLook } from '../../theme/theme.ts'
import { patchPane } from '../../workspace/status.ts'
import '../profile/index.ts'
import './index.ts'

/**
 * Locked without a code, which makes LockOverlay show the form that creates one.
 */
const FIRST_START = { ...LOCKED, hasPin: false, mode: 'passphrase' } as const
const PROFILE: ProfileStatus = { state: 'ready', dir: '/profile', failure: null, recovered: null, recoveryError: null }

const field = (label: string) => page.getByLabelText(label)
const button = (name: string) => page.getByRole('button', { name })

test('a first passphrase is sent only if it is strong enough and repeated correctly', async () => {
  const main = await openWindow({ 'lock.status': () => FIRST_START, 'lock.setPin': () => UNLOCKED })
  // The rows go through the same open form one after the other, and fill replaces the earlier
  // text. Only the last pair passes both checks, hence the single request at the end.
  for (const [first, second, error] of [
    ['12345678', '12345678', 'Must be at least 8 characters and not digits only'],
    ['1234567x', '1234567y', 'Passphrases do not match'],
    ['1234567x', '1234567x', undefined],
  ] as const) {
    await field('New passphrase').fill(first)
    await field('Confirm passphrase').fill(second)
    await userEvent.keyboard('{Enter}')
    if (error) await expect.element(page.getByRole('alert').getByText(error)).toBeVisible()
  }
  await expect.element(page.getByRole('dialog')).not.toBeInTheDocument()
  expect(main.asked('lock.setPin')).toEqual([{ pin: '1234567x' }])
})

test('text typed after a click on the background, or on a button that was read aloud, goes into the field', async () => {
  const main = await openWindow({ 'lock.status': () => LOCKED, 'lock.unlock': () => UNLOCKED })
  await expect.element(field('PIN')).toHaveFocus()
  await userEvent.keyboard('12')
  // An empty spot of the cover: the focus leaves the field for the cover, whose key handler has to
  // pass the next digits on.
  await page.getByRole('dialog').click({ position: { x: 20, y: 200 } })
  await userEvent.keyboard('34')
  ;(button('About PIN').element() as HTMLElement).focus()
  // The focus is on the help button now, yet these digits must join the four that are already in
  // the field.
  await userEvent.keyboard('56{Enter}')
  expect(main.asked('lock.unlock')).toEqual([{ pin: '123456' }])
})

test('a screen reader hears that the window has been locked', async () => {
  useScreenReader.setState(true)
  onTestFinished(() => useScreenReader.setState(false))
  const main = await openWindow({ 'lock.status': () => UNLOCKED })
  await userEvent.keyboard('{Tab}')
  main.emit('lock.state', LOCKED)
  await expect.element(page.getByRole('status').last()).toHaveTextContent('Velmarch is locked')
})

test('only a window with connected sessions says that they continue', async () => {
  await openWindow({ 'lock.status': () => LOCKED })
  await expect.element(page.getByText('Unlock Velmarch to continue.')).toBeVisible()
  // Patched after the window has opened, so the sentence has to appear on a lock screen that is
  // already showing.
  patchPane('pane', { state: 'ready' })
  await expect.element(page.getByText('Unlock Velmarch to continue. Connected sessions stay running.')).toBeVisible()
})

test('a window that starts locked has the chosen look', async () => {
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
  // Without this, the last comparison would prove nothing: the colour must first be lost before it
  // can be restored.
  expect(ground()).not.toBe(chosen)
  restoreAppLook()
  expect(ground()).toBe(chosen)
})

test('an unfinished passphrase is no attempt; after two wrong ones it says how to start again without them', async () => {
  // Counts the requests that arrive. The hint needs more than one failure: "mistyped" makes it 1,
  // "forgotten" makes it 2.
  let failedAttempts = 0
  const passphrase = { ...LOCKED, mode: 'passphrase' } as const
  const main = await openWindow({
    'profile.status': () => PROFILE,
    'lock.status': () => passphrase,
    'lock.unlock': () => ({ ...passphrase, failedAttempts: ++failedAttempts }),
  })
  const hint = page.getByText(/rename the files secrets.bin, velmarch.db .* in \/profile/)
  const tooShort = page.getByText('Passphrase must be at least 8 characters')
  await field('Passphrase').fill('unfini')
  // Typing alone raises no error, because the length is checked on submit.
  await expect.element(tooShort).not.toBeInTheDocument()
  await userEvent.keyboard('{Enter}')
  await expect.element(tooShort).toBeVisible()
  // Needs no clearing: the refused submit has selected "unfini", so typing replaces it.
  await userEvent.keyboard('mistyped{Enter}')
  await expect.element(page.getByText('Incorrect passphrase')).toBeVisible()
  // "unfini" has six characters where eight are required, so it was turned down without a request.
  expect(main.asked('lock.unlock')).toEqual([{ pin: 'mistyped' }])
  await expect.element(hint).not.toBeInTheDocument()
  await userEvent.keyboard('forgotten{Enter}')
  await expect.element(hint).toBeVisible()
})

test('a delay after wrong attempts ends by itself, and restores the focus', async () => {
  // Without fake timers, this mocks the date alone. Real timers go on running, so the countdown
  // can notice by itself that the clock has jumped to 30,000, the end of the delay.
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
  // The field was disabled and had lost the focus; nothing here clicks it, so the form has to
  // focus it again.
  await expect.element(field('PIN')).toHaveFocus()
})

test('the lock screen says whose passphrase it asks for, and opens another profile', async () => {
  const profiles = ['Work', 'Home'].map((name) => ({
    id: name.toLowerCase(),
    name,
    createdAt: 0,
    active: name === 'Work',
  }))
  const main = await openWindow({
    'lock.status': () => LOCKED,
    'profiles.list': () => ({ active: 'work', profiles }),
    'profiles.switch': () => ({ isSwitching: true }),
  })
  await expect.element(page.getByText('This profile: Work')).toBeVisible()
  // A switch is allowed while locked, and no code is entered before it.
  await button('Home').click()
  expect(main.asked('profiles.switch')).toEqual([{ id: 'home' }])
})

test('an open dialog gets no keys while locked, and afterwards the next one where they ended', async () => {
  const main = await openWindow({
    'lock.unlock': () => {
      // Every window hears of it before the answer arrives.
      main.emit('lock.state', UNLOCKED)
      // The state is unlocked before this answer arrives, so the form has to cope with being
      // removed during its own submit.
      return UNLOCKED
    },
  })
  // Any attempt to close it fails the test, so the Escape pressed on the lock screen must not get
  // through to this dialog.
  const dialog = () => (
    <Dialog open onOpenChange={() => expect.fail('closed under the lock')} title="Rename">
      <button>First</button>
      <input aria-label="Name" autoFocus />
    </Dialog>
  )
  forThisTest(registerOverlay({ id: 'dialog', order: 0, component: dialog }))
  await expect.element(field('Name')).toHaveFocus()
  await field('Name').fill('dra')
  main.emit('lock.state', LOCKED)
  await expect.element(field('PIN')).toHaveFocus()
  await userEvent.keyboard('{Escape}1234{Enter}')
  await expect.element(field('Name')).toHaveFocus()
  // Typed without a click. A caret after "dra" gives "draft", whereas a field that was selected on
  // focus would end up as "ft".
  await userEvent.keyboard('ft')
  await expect.element(field('Name')).toHaveValue('draft')
  expect(main.asked('lock.unlock')).toEqual([{ pin: '1234' }])
})

test('after a click on the lock button and unlocking, the person types on where they were', async () => {
  const main = await openWindow({
    'lock.unlock': () => UNLOCKED,
    'lock.lockNow': () => main.emit('lock.state', LOCKED),
  })
  forThisTest(registerOverlay({ id: 'field', order: 0, component: () => <input aria-label="Name" autoFocus /> }))
  await expect.element(field('Name')).toHaveFocus()
  // The click itself moves the focus from the input to the button, but it is the input that has to
  // get it back.
  await button('Lock Velmarch').click()
  await expect.element(field('PIN')).toHaveFocus()
  await userEvent.keyboard('1234{Enter}')
  await expect.element(field('Name')).toHaveFocus()
})

// Each row has what is typed while the request is pending, and the first line that the form behind
// the cover then submits. "ls" is handed on with its Enter. A lone Enter and a repeated code are
// dropped, so there the first line is the "." that is typed later.
test.each([
  ['ls{Enter}', 'ls'],
  ['{Enter}', '.'],
  ['1234', '.'],
])(
  'what is typed while the window unlocks goes where the person was, but neither a second Enter nor the passphrase (%s)',
  async (typed, firstLine) => {
    onTestFinished(noteChoice)
    // Replaced when the request comes in. Until the test calls it, the answer is pending, which
    // leaves a gap to type in.
    let unlock = () => {}
    const main = await openWindow({ 'lock.unlock': () => new Promise((end) => (unlock = () => end(UNLOCKED))) })
    const lines: string[] = []
    function enter(event: FormEvent): void {
      // A native submit would navigate away from the page that runs the test.
      event.preventDefault()
      lines.push((field('Name').element() as HTMLInputElement).value)
    }
    const component = () => (
      <form onSubmit={enter}>
        <input aria-label="Name" autoFocus />
      </form>
    )
    forThisTest(registerOverlay({ id: 'field', order: 0, component }))
    await expect.element(field('Name')).toHaveFocus()
    main.emit('lock.state', LOCKED)
    await expect.element(field('PIN')).toHaveFocus()
    // The first Enter sends "1234"; what follows it falls into the time of the pending request.
    await userEvent.keyboard(`1234{Enter}${typed}`)
    // As the browser does with a composed letter.
    ;(field('PIN').element() as HTMLInputElement).value = 'é'
    unlock()
    await expect.element(field('Name')).toHaveFocus()
    // After an Enter and a pause, all that is typed arrives.
    async function typeOn(): Promise<string | undefined> {
      await userEvent.keyboard('.{Enter}')
      return lines[0]
    }
    // Each try types another "." and Enter, with 1.5 seconds between tries, as the first ones may
    // still be swallowed. Only the first line is compared, so further tries do not change a result
    // that is already there.
    await expect.poll(typeOn, { interval: 1500 }).toBe(firstLine)
  },
)

test('the key that locks says if app lock is off, and leads to it', async () => {
  const main = await openWindow({ 'lock.status': () => ({ ...UNLOCKED, hasPin: false }) })
  await userEvent.keyboard('{Control>}{Alt>}l{/Alt}{/Control}')
  await button('Turn on app lock').click()
  expect(useUiStore.getState()).toMatchObject({ activeNav: 'settings', settingsSection: 'security' })
  // The warning replaces the request and does not merely accompany it.
  expect(main.asked('lock.lockNow')).toEqual([])
})

test('the help of a field shows above the lock screen', async () => {
  await openWindow({ 'lock.status': () => LOCKED })
  await page.getByRole('button', { name: /^About/ }).click()
  // A click on a covered or inert element would fail.
  await page.getByRole('dialog', { name: /^About/ }).click()
})

test('a refused restore keeps its form; one that fails later is reported before the new passphrase', async () => {
  const main = await openWindow({
    'profile.status': () => ({ ...PROFILE, state: 'unavailable' }),
    'dialog.openFile': () => ({ canceled: false, paths: ['/backup'] }),
    'profile.restoreBackup': () => Promise.reject(internalError('VALIDATION', 'Wrong password')),
  })
  await button('Restore from a backup file').click()
  await userEvent.keyboard('{Enter}secret{Enter}')
  await expect.element(page.getByText('That did not work: Wrong password')).toBeVisible()
  // The password was wrong, but the form is still there with its message, and exactly one request
  // was made.
  expect(main.asked('profile.restoreBackup')).toEqual([{ path: '/backup', password: 'secret' }])

  // Plays the later failure: the window is now locked without a code, and the profile state
  // carries a report. LockOverlay draws nothing while the profile overlay is open, so the report
  // comes first.
  main.emit('lock.state', FIRST_START)
  main.emit('profile.state', { ...PROFILE, recovered: { backupDir: '/aside', backup: 'none', error: 'Disk full' } })
  await expect.element(page.getByText('Your backup was not restored: Disk full')).toBeVisible()
  // Enter closes the report, and only then can the passphrase form mount and take the focus.
  await userEvent.keyboard('{Enter}')
  await expect.element(field('New passphrase')).toHaveFocus()
})
