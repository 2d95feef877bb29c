/*
 * Tests the settings in a browser window whose main process is replaced by prepared answers. Many
 * tests open a category with `openSettings`, act through roles and names as a user would, and then
 * check `stored`, the settings saved so far, or `asked`, the calls that were made. Changing an
 * entry of `answers` during a test makes later calls fail or wait. The search, the summaries and
 * the setting tables are also checked directly, without the screen.
 */
import { expect, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { errorWithText } from '#core-model/error-text'
import { internalError } from '#core-model/errors'
import { defaultSettings, settingsSchema } from '#core-model/settings/settings'
import { seriousFindings } from '../../../../../test/window/axe.ts'
import { LOCKED, UNLOCKED, openWindow } from '../../../../../test/window/frame.tsx'
import { openSettings } from '../../../../../test/window/settings.ts'
import { openSetting, openSettingsSection } from '../../../frame/navigation.ts'
import { i18n } from '../../../i18n/i18n.ts'
import { useSettings } from '../../../state/settings.ts'
import { CATEGORY_IDS } from '../categories.ts'
import { DESKTOP_UNEXPOSED, SETTINGS_PAGES } from '../tables.ts'
import { settingsSearch } from './search.ts'
import { type SummaryInputs, summaries } from './summaries.ts'

const t = i18n.getFixedT(null, 'settings')
/**
 * Exact, so that a short name such as "Test" does not match a longer one.
 */
const button = (name: string) => page.getByRole('button', { name, exact: true })
/**
 * Makes an answer that fails. Its message "Refused" is what the tests look for on the page.
 */
const refuse = (code: string) => () => Promise.reject(internalError(code, 'Refused'))

test('every setting has one row, or a documented reason for having none', () => {
  // Compares sorted lists and not sets, so a key that is listed twice fails the test just as a
  // missing one does.
  const named = [...Object.values(SETTINGS_PAGES), DESKTOP_UNEXPOSED].flatMap((table) => Object.keys(table))
  expect(named.toSorted()).toEqual(Object.keys(settingsSchema.shape).toSorted())
})

// An undefined key is a hit for a category itself. The cases cover blank input, upper case,
// accents, a space inside a word, full-width letters and other words for a setting. The order of
// the hits counts, too.
test.for([
  ['  ', []],
  ['keep ALIVÉ', [undefined, 'ssh.keepaliveIntervalSec', 'ssh.keepaliveCountMax']],
  ['pqc', ['ssh.pqc']],
  ['ｈｉｄｄｅｎ sftp', ['sftp.showHidden']],
  ['option as meta', []],
  ['import csv', [undefined]],
  ['dark mode', ['appTheme']],
  ['hotkey', [undefined, 'shortcuts']],
  ['PIN', ['security.appLock']],
] as const)('the search for "%s"', ([query, keys]) => {
  expect(settingsSearch(t, 'linux')(query).items.map(({ key }) => key)).toEqual(keys)
})

test.for(CATEGORY_IDS)('the page %s has a row for each setting that the search finds on it', async (category) => {
  await openSettings(category)
  // Some rows may be in the collapsed section. A page without one has no such button, hence the
  // optional click.
  await button('Advanced').all()[0]?.click()
  // Searches for each key by its own name. A setting that the search does not offer on this
  // platform needs no row.
  const found = Object.keys(SETTINGS_PAGES[category] ?? {}).filter((key) =>
    settingsSearch(t, 'linux')(key).items.some((hit) => hit.key === key),
  )
  // Returns the keys and not a count, so that a failure names the rows that are missing.
  const missing = () => found.filter((key) => !document.getElementById(`setting-${key}`))
  // Polled, since the page and its opened section appear only after a while.
  await expect.poll(missing).toEqual([])
  expect(await seriousFindings()).toEqual([])
})

test('a search result opens its page and its collapsed section, and focuses the row', async () => {
  const { stored } = await openSettings('background')
  await page.getByRole('searchbox', { name: 'Search settings' }).fill('quantum')
  // Enter takes the first hit, so this setting has to be at the top of the results.
  await userEvent.keyboard('{Enter}')
  await expect.element(page.getByRole('switch', { name: 'Post-quantum key exchange' })).toHaveFocus()
  // Space changes the setting only if the focus is on the switch itself and not on the row around
  // it.
  await userEvent.keyboard(' ')
  await expect.poll(() => stored['ssh.pqc']).toBe(false)
})

test('another screen can lead to a setting', async () => {
  await openSettings('background')
  // This jump starts outside the settings, without a search or a click in the side column.
  openSetting('ssh', 'ssh.pqc')
  await expect.element(page.getByRole('switch', { name: 'Post-quantum key exchange' })).toHaveFocus()
})

test('a category that is chosen with a key gives the keyboard to its page', async () => {
  // The name of a category button also contains its summary, so only the beginning is compared.
  await openSettings('background')
  ;(page.getByRole('button', { name: /^SFTP/ }).element() as HTMLElement).focus()
  // A key and not a click, because a category chosen with the mouse does not move the focus to the
  // title.
  await userEvent.keyboard('{Enter}')
  await expect.element(page.getByRole('heading', { name: 'SFTP', exact: true })).toHaveFocus()
})

test('text in a field is saved when a shortcut leaves its page, and after a lock that closed over it', async () => {
  const main = await openSettings('terminal')
  const { stored, answers } = main
  const font = page.getByRole('textbox', { name: 'Font', exact: true })
  await font.fill('Hack')
  // Enter is not pressed before, so leaving the page has to save the draft.
  openSettingsSection('sftp')
  await expect.poll(() => stored.fontFamily).toBe('Hack')

  openSettingsSection('terminal')
  await font.fill('Iosevka')
  const save = answers['settings.set']
  // Saving fails for as long as the lock lasts, so the text has to survive until the window is
  // unlocked.
  answers['settings.set'] = refuse('LOCKED')
  main.emit('lock.state', LOCKED)
  // Waits until the field has lost the focus, so that saving works again only after the lock has
  // closed over it.
  await expect.poll(() => document.activeElement).toBe(document.body)
  answers['settings.set'] = save
  main.emit('lock.state', UNLOCKED)
  await expect.poll(() => stored.fontFamily).toBe('Iosevka')
  await expect.element(font).toHaveValue('Iosevka')
  // The refusal during the lock must not stay behind as an error once the text has been saved.
  expect(page.getByText('Refused').elements()).toEqual([])
})

test('after too many wrong PINs, the app lock says how long to wait instead of refusing the correct one', async () => {
  // Half a minute ahead, so that the wait is still running when the page is checked. The seconds
  // left vary, hence the pattern below.
  const status = { ...UNLOCKED, hasPin: true, backoffUntil: Date.now() + 30_000 }
  await openSettings('security', { 'lock.status': () => status })
  await page.getByRole('button', { name: /^App lock/ }).click()
  await expect.element(page.getByText(/^Too many attempts. Try again in \d+s\.$/)).toBeVisible()
  await expect.element(button('Change code')).toBeDisabled()
  await expect.element(button('Turn off app lock')).toBeDisabled()
})

test('a profile without secret storage needs a passphrase, and says so before it asks', async () => {
  const main = await openSettings('security', { 'lock.status': () => ({ ...UNLOCKED, mode: 'passphrase' }) })
  await page.getByRole('button', { name: /^App lock/ }).click()
  // Typed without a click, so the first field must have the focus by itself. Eight digits are long
  // enough, but fail as a passphrase because they are only digits.
  await userEvent.keyboard('12345678{Tab}12345678{Enter}')
  await expect.element(page.getByText('Must be at least 8 characters and not digits only')).toBeVisible()
  // The rule is checked in the window: the main process was not asked at all.
  expect(main.asked('lock.setPin')).toEqual([])
})

test('quick changes are applied one after the other, however slowly they are saved', async () => {
  const { stored, answers } = await openSettings('background', {}, { 'sftp.openWith': { '.a': 'a', '.b': 'b' } })
  // Holds back every save until `resolve()`, so that all the changes below pile up while the
  // stored settings are still the old ones.
  const { promise: slow, resolve } = Promise.withResolvers<void>()
  answers['settings.set'] = ({ patch }) => slow.then(() => Object.assign(stored, patch))
  // The shown number does not change between the presses. They add up only if each is applied to
  // the result of the one before.
  await button('Increase Missed keepalives allowed').tripleClick()
  openSettingsSection('sftp')
  await button('Delete .a').click()
  // The blanks are dropped and the dot is added, which gives ".1".
  await page.getByRole('textbox', { name: 'Extension' }).fill(' 1 ')
  await page.getByRole('textbox', { name: 'Application command' }).fill('man')
  await userEvent.keyboard('{Enter}')
  resolve()
  // As JSON, so that the order counts as well. If the second change started from the old list, the
  // deleted ".a" would be back.
  await expect.poll(() => JSON.stringify(stored['sftp.openWith'])).toBe('{".b":"b",".1":"man"}')
  expect(stored['ssh.keepaliveCountMax']).toBe(6)
})

test('the lock of a team shows its name, and a refused change leaves the old value', async () => {
  const lock = {
    setting: 'security.autoLockMinutes',
    teamId: 'ops',
    teamName: 'Ops',
    key: 'lock.maxMinutes',
    value: 15,
  }
  await openSettings('security', {
    'policy.locks': () => [{ ...lock, mode: 'locked', enforcement: 'APP', scope: 'team-data', ownIsStricter: true }],
    'settings.set': () => Promise.reject(errorWithText('POLICY_LOCKED_setting')),
  })
  // Limited to the row, so that the notice has to stand with the setting that it concerns.
  const row = page.elementLocator(document.getElementById('setting-security.autoLockMinutes')!)
  await expect.element(row.getByRole('note')).toMatchTextContent(/Ops/)
  await row.getByRole('combobox').click()
  await page.getByRole('option', { name: '60 min' }).click()
  // Limited to the main region, because a failed save also shows its message in a toast.
  const main = page.getByRole('main')
  await expect.element(main.getByRole('alert')).toMatchTextContent(/^A team policy manages this setting/)
  // The control shows the stored value, so the refused 60 minutes do not remain in it.
  await expect.element(main.getByRole('combobox', { name: 'Auto-lock' })).toHaveTextContent('5 min')
})

test('no page is shown before the stored settings are loaded', async () => {
  const { answers } = await openWindow({ 'settings.get': refuse('INTERNAL') })
  openSettingsSection('background')
  await expect.element(page.getByText('Loading…')).toBeVisible()
  // The store has default values at this point, but they must not pass for stored ones.
  expect(useSettings.getState().isStored).toBe(false)
  // Nothing is clicked after this: the screen asks again at intervals and goes on with the first
  // good answer.
  answers['settings.get'] = () => ({ ...defaultSettings(), 'ssh.keepaliveIntervalSec': 45 })
  // 45 is not among the choices, so the control shows it as a custom value. It also proves that
  // the page did not start with a default.
  await expect.element(page.getByRole('combobox', { name: 'Keepalive interval' })).toHaveTextContent('Custom: 45 s')
})

test('an agent path is validated, saved once, and used by a test right after it', async () => {
  const main = await openSettings('ssh', { 'sshAgent.test': () => ({ path: '/tmp/agent', keys: [] }) })
  const field = page.getByRole('textbox', { name: 'Agent socket or pipe' })
  await field.fill('~/agent')
  await userEvent.keyboard('{Enter}')
  // "~/agent" is not a full path, so Enter shows the problem and keeps the draft.
  await expect.element(page.getByRole('alert')).toMatchTextContent(/^Type the full path/)
  await userEvent.keyboard('{Escape}')
  await expect.element(field).toHaveValue('')

  await field.fill('/tmp/agent ')
  // The click takes the focus from the field, which saves the draft. The agent may be tested only
  // after that save.
  await button('Test').click()
  await expect.element(page.getByText('The agent at /tmp/agent answered but holds no keys.')).toBeVisible()
  expect(main.asked('sshAgent.test')).toEqual([{ source: 'custom' }])
  // Two patches in this order: the invalid path was never sent, the blank at the end is gone, and
  // the blur did not save the path twice.
  expect(main.asked('settings.set').map(({ patch }) => patch)).toEqual([
    { 'ssh.agentPath': '/tmp/agent' },
    { 'ssh.agentSource': 'custom' },
  ])
})

test('the message of an error without a team policy is shown unchanged', async () => {
  await openSettings('sftp', { 'settings.set': refuse('INTERNAL') })
  await page.getByRole('switch', { name: 'Show hidden files' }).click()
  // Unlike the refusal by a policy above, this error has no sentence of its own, so its message
  // appears as it is.
  await expect.element(page.getByRole('main').getByRole('alert')).toHaveTextContent('Refused')
})

test('summaries insert values into a sentence', () => {
  // Each case names only the settings that matter to it; the others keep their defaults.
  const lines = (settings: Partial<SummaryInputs['settings']>) =>
    summaries(t, {
      account: undefined,
      sync: undefined,
      hasAppLock: false,
      version: '1.0.0',
      loggingVaults: 0,
      settings: { ...defaultSettings(), ...settings },
    })
  // An interval of 0 reads as off and not as a duration, the 7 minutes are left out while there is
  // no app lock, and a theme that no longer exists appears by its id.
  expect(
    lines({ 'ssh.keepaliveIntervalSec': 0, 'security.autoLockMinutes': 7, terminalThemeId: 'gone' }),
  ).toMatchObject({
    background: 'Keepalive: off',
    security: 'App lock off',
    appearance: 'System · terminal: gone',
  })
  // Whole minutes are not given in seconds: 120 becomes 2 min.
  expect(lines({ 'ssh.keepaliveIntervalSec': 120 }).background).toBe('Keepalive: 2 min')
})
