/*
 * Browser tests for the account settings page, in which a fake main process answers calls by
 * channel name. Each test passes its own answers to `openSignedIn`, often as closures over local
 * variables, so assigning such a variable changes what the next call returns. A change made this
 * way reaches the page when it asks again, either after its own action or after a test emits an
 * event such as `sync.state`. The tests then wait for visible text or focus, and several also
 * compare the recorded requests from `main.asked` with an exact list, which catches extra calls as
 * well as missing ones.
 */
import { expect, onTestFinished, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import type { AccountStatus } from '#core-model/account/account-records'
import type { FolderSyncStatus } from '#core-model/account/sync-records'
import { internalError } from '#core-model/errors'
import { vaultWith } from '../../../../test/profile/records.ts'
import { seriousFindings } from '../../../../test/window/axe.ts'
import type { Answers } from '../../../../test/window/bridge.ts'
import { LOCKED, UNLOCKED } from '../../../../test/window/frame.tsx'
import { openSettings } from '../../../../test/window/settings.ts'
import { requestIntent } from '../../state/intents.ts'
import './index.ts'

const URL = 'https://sync.example.com'
/**
 * The two ids differ in their last character alone, so code that compared a shortened id would mix
 * them up.
 */
const ids = ['01a2b475-1412-7673-9430-b2f6338edffa', '01a2b475-1412-7673-9430-b2f6338edffb'] as const
const ADA = { id: ids[0], email: 'ada@example.com', name: 'Ada', totpEnabled: false }
const SIGNED_IN: AccountStatus = { mode: 'account', locked: false, serverUrl: URL, user: ADA }
/**
 * The fixed name lets the test on held deletions match the whole sentence that mentions this
 * vault.
 */
const OPS = { ...vaultWith('edit'), name: 'Ops' }
const DEVICE = { platform: 'linux', lastSeenAt: 1, appVersion: null }

/**
 * `exact` matters for string names, where it stops "Revoke" from matching "Revoke there". A
 * regular expression such as /^Devices/ is matched by its own pattern and so allows for more text
 * after the word.
 */
const button = (name: string | RegExp) => page.getByRole('button', { name, exact: true })
/**
 * The search starts from the dialog, so a label of the same name on the page behind it does not
 * match.
 */
const field = (name: string) => page.getByRole('dialog').getByLabelText(name, { exact: true })
/**
 * This also serves as the wait between steps, because `expect.element` retries until the text is
 * visible. `first()` is needed where a text occurs more than once, as a locator that matches
 * several elements would fail.
 */
const says = (text: string | RegExp) => expect.element(page.getByText(text).first()).toBeVisible()

/** What the server says to a device whose session it does not accept. */
const refused = (error: string): Answers => ({ 'sync.status': () => ({ status: 'error', error, pending: 0 }) })

/**
 * The given answers are spread last, so a test can replace a default, including the idle
 * `sync.status`, by naming the same channel.
 */
const openSignedIn = (answers: Answers = {}) =>
  openSettings('account', {
    'account.status': () => SIGNED_IN,
    'sync.status': () => ({ status: 'idle', pending: 0 }),
    'sync.summary': () => ({ serverUrl: URL, deviceName: null, deviceCount: null, items: 4 }),
    ...answers,
  })

test('a page begins at its top, with the keyboard on its title, however far one has scrolled to open it', async () => {
  onTestFinished(() => page.viewport(innerWidth, innerHeight))
  // The small window makes twenty devices overflow it, so a scroll position carried over from the
  // previous page would push the first device out of view.
  await page.viewport(640, 400)
  // The last two characters of the id are replaced by 10 to 29, which keeps each id unique and at
  // its full length. Index 0 ends in 10, index 19 in 29.
  const devices = Array.from({ length: 20 }, (_, index) => ({
    ...DEVICE,
    id: `${ids[0].slice(0, -2)}${10 + index}`,
    name: `device ${index}`,
    current: index === 0,
  }))
  await openSignedIn({ 'account.devices': () => devices })
  await button(/^Devices/).click()
  await expect.element(page.getByRole('heading', { name: 'Devices' })).toHaveFocus()
  // A ratio of 1 demands that the whole element is in view, so a first row that is cut off at the
  // top fails the test.
  await expect.element(page.getByText('device 0', { exact: true })).toBeInViewport({ ratio: 1 })
})

test('whoever has no recovery kit is offered one', async () => {
  // The answer `enabled: false` is what brings up the offer. The click must then lead to the kit's
  // own page, which takes the focus on its title.
  await openSignedIn({ 'recovery.status': () => ({ enabled: false, createdAt: null }) })
  await button('Set up…').click()
  await expect.element(page.getByRole('heading', { name: 'Recovery kit' })).toHaveFocus()
})

test('another device is signed out after a confirmation; this one cannot be', async () => {
  const devices = [
    { ...DEVICE, id: ids[0], name: 'here', current: true },
    { ...DEVICE, id: ids[1], name: 'there', current: false },
  ]
  // The list is copied for each answer, so that `pop` changes what the next request returns but
  // not the array that the page already holds. `pop` removes the last entry, which is "there".
  const main = await openSignedIn({
    'account.devices': () => [...devices],
    'account.revokeDevice': () => void devices.pop(),
  })
  await button(/^Devices/).click()
  await button('Revoke there').click()
  expect(page.getByRole('button', { name: /^Revoke/ }).length).toBe(1)
  await page.getByRole('dialog').getByRole('button', { name: 'Revoke' }).click()
  await expect.element(page.getByText('there', { exact: true })).not.toBeInTheDocument()
  // One request with the second id proves both that the right device was named and that the
  // confirmation sent it once.
  expect(main.asked('account.revokeDevice')).toEqual([{ deviceId: ids[1] }])
})

test('a password that was changed elsewhere is asked for, and the address if need be', async () => {
  // `account.status` and `account.unlock` share this variable, so a successful unlock also changes
  // what the page reads about the account afterwards.
  let locked = true
  await openSignedIn({
    ...refused('PASSWORD_CHANGED'),
    'account.status': () => ({ ...SIGNED_IN, locked }),
    'account.unlock': ({ email }) => {
      if (email !== 'new@example.com') throw internalError('INVALID_CREDENTIALS', 'Refused')
      locked = false
      return SIGNED_IN
    },
  })
  await page.getByRole('alert').getByRole('button', { name: 'Log in' }).click()
  await field('Password').fill('new password')
  await userEvent.keyboard('{Enter}')
  // The hint has to appear before the address is corrected, which shows that the first attempt was
  // refused and left the dialog open.
  await expect.element(page.getByText(/enter the new one/)).toBeVisible()
  await field('Email').fill('new@example.com')
  await userEvent.keyboard('{Enter}')
  await expect.element(page.getByText(/^Your password was changed/)).not.toBeInTheDocument()
})

test('whose account the server has lost is asked for the password, or for the one before', async () => {
  let locked = true
  await openSignedIn({
    ...refused('ACCOUNT_UNKNOWN'),
    'account.status': () => ({ ...SIGNED_IN, locked }),
    'account.unlock': ({ password }) => {
      // In this case the password decides instead of the address: "new password" is refused,
      // "earlier password" unlocks.
      if (password !== 'earlier password') throw internalError('INVALID_CREDENTIALS', 'Refused')
      locked = false
      return SIGNED_IN
    },
  })
  await page.getByRole('alert').getByRole('button', { name: 'Log in' }).click()
  await field('Password').fill('new password')
  await userEvent.keyboard('{Enter}')
  // This error code leads to a different hint from the one for a changed password, although the
  // refusal from `account.unlock` is the same in both tests.
  await expect.element(page.getByText(/try the earlier one/)).toBeVisible()
  await field('Password').fill('earlier password')
  await userEvent.keyboard('{Enter}')
  await expect.element(page.getByRole('dialog')).not.toBeInTheDocument()
})

test('where single sign-on is required, a changed password is accepted after it', async () => {
  let locked = true
  // `account.unlock` rejects each time and names the organization "acme" in its details, so
  // `locked` can become false through `auth.sso.login` alone.
  const main = await openSignedIn({
    ...refused('PASSWORD_CHANGED'),
    'account.status': () => ({ ...SIGNED_IN, locked }),
    'account.unlock': () =>
      Promise.reject(internalError('SSO_REQUIRED', 'Refused', { details: { organizations: ['acme'] } })),
    'auth.sso.start': () => ({ state: '1', authorizationUrl: 'https://idp.example', redirectUri: '', expiresAt: 1 }),
    'auth.sso.exchange': () => ({ ssoTicket: 'sso', expiresAt: 1, email: ADA.email, name: '', accountExists: true }),
    'auth.sso.login': () => {
      locked = false
      return SIGNED_IN
    },
  })
  await page.getByRole('alert').getByRole('button', { name: 'Log in' }).click()
  await field('Password').fill('new password')
  await userEvent.keyboard('{Enter}')
  await button('Sign in with SSO').click()
  // The ticket from the sign-on does not finish the login; the dialog still asks for the
  // encryption password before `auth.sso.login` is called.
  await field('Encryption password').fill('new password')
  await userEvent.keyboard('{Enter}')
  await expect.element(page.getByText(/^Your password was changed/)).not.toBeInTheDocument()
  await expect.element(page.getByRole('dialog')).not.toBeInTheDocument()
  // Nobody typed the organization. It must have been taken from the details of the refusal, and
  // the server's address from the account status.
  expect(main.asked('auth.sso.start')).toEqual([{ serverUrl: SIGNED_IN.serverUrl, organization: 'acme' }])
})

test('a new email address needs the password, and a code of six digits', async () => {
  // A copy of the test user that the answers below change in place, so later status requests
  // report the new address and, after the code, a verified one.
  const user = { ...ADA, canVerifyEmail: true, emailVerified: false }
  const main = await openSignedIn({
    'account.status': () => ({ ...SIGNED_IN, user }),
    'account.update': ({ email }) => {
      // The address is optional in the type of this request, but this test sends one, hence the
      // assertion.
      user.email = email!
      return { ...user, handle: null, createdAt: 1 }
    },
    'account.verifyEmail.start': () => ({ expiresAt: 1 }),
    'account.verifyEmail.confirm': () => void (user.emailVerified = true),
  })
  await button(/^Email/).click()
  // Spaces and capitals are there on purpose: the input must be trimmed and compared without
  // regard to case to count as the address already in use.
  await field('Email').fill(' ADA@example.com ')
  await field('Current password').fill(' secret')
  await userEvent.keyboard('{Enter}')
  await says('That is already your email address.')
  await field('Email').fill('ada@example.org ')
  await userEvent.keyboard('{Enter}')
  await says('Signed in as ada@example.org')
  // The single entry shows that the unchanged address was stopped before any request. It also
  // shows that the address is trimmed while the password keeps its leading space, since a space
  // can be part of a password.
  expect(main.asked('account.update')).toEqual([{ email: 'ada@example.org', password: ' secret' }])

  await button(/^Verify email/).click()
  await button('Send code').click()
  // Five digits must be refused by the form itself; the list at the end holds the six-digit code
  // and nothing else.
  await field('Code').fill('12345')
  await userEvent.keyboard('{Enter}')
  await says('Enter the six digits from the email.')
  await field('Code').fill('123456')
  await userEvent.keyboard('{Enter}')
  await says('Email verified')
  expect(main.asked('account.verifyEmail.confirm')).toEqual([{ code: '123456' }])
})

test('a sync with problems shows them until one without problems', async () => {
  // `conflicts--` returns the value before it is lowered, so the first sync reports 1 conflict and
  // the second reports 0.
  let conflicts = 1
  let items = 4
  const main = await openSignedIn({
    'sync.summary': () => ({ serverUrl: URL, deviceName: null, deviceCount: null, items }),
    'sync.now': () => ({ pulled: 0, pushed: 2, conflicts: conflicts--, quarantined: 0, errors: [] }),
  })
  await says('Not available: the server could not be asked')
  await button('Sync now').click()
  await says(
    '1 item was changed in two places at once. If the other version was kept, it has “(conflict)” in its name.',
  )
  // Runs while the notice about the conflict is on screen, so that its markup is part of the
  // accessibility check.
  expect(await seriousFindings()).toEqual([])
  await button('Sync now').click()
  await expect.element(page.getByText('The last sync had problems')).not.toBeInTheDocument()
  await says('Synced: 0 received, 2 sent.')
  // Changing the variable alone does not reach the page. The `sync.state` event below makes it ask
  // for the summary again, and 321 replaces the 4 that it showed before.
  items = 321
  main.emit('sync.state', { status: 'idle', pending: 0, lastSyncAt: 1 })
  await says('321')
})

test('held deletions wait for an answer, which cannot be given by an accidental key press', async () => {
  const main = await openSignedIn({
    'sync.resolveHeld': () => {},
    'vaults.list': () => [OPS],
    'teams.list': () => [],
  })
  // Hosts and snippets get a line of their own, while tags and certificates are added up: 2 + 4
  // removed of 3 + 9 gives "6 of 12 other items".
  const byType = {
    host: { remove: 6, of: 10 },
    tag: { remove: 2, of: 3 },
    snippet: { remove: 1, of: 1 },
    certificate: { remove: 4, of: 9 },
  }
  // The total is the sum of the four `remove` values, 6 + 2 + 1 + 4 = 13. With no teams listed,
  // the id in `deletedBy` matches no member, so the text speaks of a former one.
  const held = { total: 13, byType, vaultIds: [OPS.id], deletedBy: [OPS.id] }
  main.emit('sync.state', { status: 'idle', pending: 0, held })
  await says('In Ops, deleted by a former member:')
  const lines = page.getByRole('dialog').getByRole('listitem')
  // `elements()` reads the page once without waiting, so the comparison has to be polled until the
  // lines are rendered.
  await expect
    .poll(() => lines.elements().map(({ textContent }) => textContent))
    .toEqual(['6 of 10 hosts', '1 of 1 snippet', '6 of 12 other items'])
  // Presses Escape, Space and Enter in turn. None of them may answer or close the dialog, because
  // the next step still needs its button.
  await userEvent.keyboard('{Escape} {Enter}')
  expect(main.asked('sync.resolveHeld')).toEqual([])
  await button('Keep my local data').click()
  await expect.element(page.getByRole('dialog')).not.toBeInTheDocument()
  expect(main.asked('sync.resolveHeld')).toEqual([{ choice: 'keep' }])
})

test('a revoked device shows that instead of any page, until the person continues', async () => {
  let status = SIGNED_IN
  const main = await openSignedIn({ 'account.status': () => status, 'account.devices': () => [] })
  // Opens the page of devices directly, so that the notice has a page other than the first one to
  // replace.
  requestIntent('account', { sub: 'devices' })
  await says('No devices')
  // The status is changed before the event is emitted, because the page reads it again in response
  // and would otherwise still find the account signed in.
  status = { mode: 'local', locked: false }
  main.emit('sync.state', { status: 'error', pending: 0, error: 'DEVICE_REVOKED' })
  await says('This device was signed out')
  await button('Continue').click()
  // This text belongs to the page of a device without an account, which appears once the notice is
  // dismissed.
  await says('Trouble getting in')
})

test('a new sync folder needs a long passphrase, and an existing one its own', async () => {
  const off: FolderSyncStatus = {
    enabled: false,
    blockedByAccount: false,
    label: null,
    state: null,
    items: 0,
    lastReadAt: null,
    lastWriteAt: null,
    devices: [],
    problems: { partial: 0, unreadable: 0, duplicates: 0, keyFiles: 0 },
  }
  // Decides what the chosen folder is: false stands for a new one, whose passphrase must be
  // confirmed, and true for one that is joined with its existing passphrase.
  let joins = false
  const main = await openSignedIn({
    'account.status': () => ({ mode: 'local', locked: false }),
    'folderSync.status': () => off,
    'folderSync.choose': () => ({ canceled: false, path: '/cloud', joins, createdAt: null }),
    'folderSync.enable': ({ passphrase }) => {
      // Both "wrong" and "right" have five characters, so this also shows that the minimum of
      // twelve does not apply when joining.
      if (passphrase === 'wrong') throw internalError('FOLDER_SYNC_WRONG_PASSPHRASE')
      return off
    },
  })
  await button(/^Sync through a folder/).click()
  await button('Choose folder…').click()
  // Eleven keys are 22 UTF-16 units in `length`, yet they must be refused as fewer than 12
  // characters. The form therefore has to count whole characters.
  await field('Sync passphrase').fill('🔑'.repeat(11))
  await button('Turn on').click()
  await says('At least 12 characters.')
  await field('Confirm sync passphrase').fill('🔑')
  // Locking the app must empty the passphrase fields, so that nothing typed is still there after
  // unlocking.
  main.emit('lock.state', LOCKED)
  await expect.element(field('Confirm sync passphrase')).toHaveValue('')
  main.emit('lock.state', UNLOCKED)
  joins = true
  await button('Choose folder…').click()
  await expect.element(field('Confirm sync passphrase')).not.toBeInTheDocument()
  await field('Sync passphrase').fill('wrong')
  await button('Join').click()
  await says("That is not this folder's sync passphrase.")
  await field('Sync passphrase').fill('right')
  await button('Join').click()
  await says('Folder sync is on.')
  // The two conditions are independent, and neither message may hide the other: the folder is out
  // of reach, and two key files were found in it.
  main.emit('folderSync.status', {
    ...off,
    enabled: true,
    label: '/cloud',
    problems: { ...off.problems, keyFiles: 2 },
    state: { status: 'offline', pending: 0, error: 'FOLDER_UNAVAILABLE' },
  })
  await says(/^The folder cannot be reached/)
  await says(/^There is more than one velmarch-key file/)
})

test('when another window resets the account or signs in to another one, nothing of the previous one stays', async () => {
  let status = SIGNED_IN
  let safetyNumber = '11111 11111'
  // Both answers read variables that change later, so each `account.changed` event below can bring
  // new values to a page that is already open.
  const main = await openSignedIn({ 'account.status': () => status, 'account.safetyNumber': () => ({ safetyNumber }) })
  requestIntent('account', { sub: 'security' })
  await says('11111 11111')
  // The account stays the same here and the number alone changes, so the page must not treat the
  // number as fixed for a given user.
  safetyNumber = '22222 22222'
  main.emit('account.changed', {})
  await says('22222 22222')
  // As when the person chooses the page that is open already.
  requestIntent('account', {})
  await says(/ada@example.com/)

  // The id changes along with the address, as it does for a different account; a page that kept
  // data by the old id would go on showing the first address.
  status = { ...SIGNED_IN, user: { ...ADA, id: ids[1], email: 'ben@example.com' } }
  main.emit('account.changed', {})
  await says(/ben@example.com/)
  status = { mode: 'local', locked: false }
  main.emit('account.changed', {})
  await says('Trouble getting in')
})
