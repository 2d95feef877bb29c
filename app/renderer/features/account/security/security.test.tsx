/*
 * Browser tests for the recovery kit, two-factor authentication, passkeys, the encryption
 * password, account reset, the public key directory and account recovery. A test opens a settings
 * page with faked answers, acts through visible labels, and then checks the screen and often the
 * inputs that `main.asked` recorded. Answers are functions called per request, so a test can
 * change `main.answers` or the shared `account` object midway to play a server whose state has
 * moved on. The order of such a change and the next click therefore matters.
 */
import { expect, test, vi } from 'vitest'
import { cdp, page, userEvent } from 'vitest/browser'
import { internalError } from '#core-model/errors'
import { keyIn, vaultWith } from '../../../../../test/profile/records.ts'
import { seriousFindings } from '../../../../../test/window/axe.ts'
import type { Answers } from '../../../../../test/window/bridge.ts'
import { LOCKED, UNLOCKED } from '../../../../../test/window/frame.tsx'
import { recordAnswers } from '../../../../../test/window/records.ts'
import { openSettings } from '../../../../../test/window/settings.ts'

/**
 * `exact` concerns names given as strings; a regular expression is matched as written.
 */
const button = (name: string | RegExp) => page.getByRole('button', { name, exact: true })
/**
 * Looks inside the dialog only, because the page behind it can hold a button with the same text.
 */
const dialogButton = (name: string) => page.getByRole('dialog').getByRole('button', { name, exact: true })
const field = (name: string) => page.getByRole('textbox', { name, exact: true })
const shows = (text: string | RegExp) => expect.element(page.getByText(text)).toBeVisible()
/**
 * Waits until there is no dialog at all, so it also fails if one dialog merely gave way to
 * another.
 */
const isClosed = () => expect.element(page.getByRole('dialog')).not.toBeInTheDocument()
/**
 * Returns an answer function instead of a promise, so the rejection comes into being only when the
 * request is made.
 */
const refuse = (code: string, details?: unknown) => () => Promise.reject(internalError(code, 'Refused', details))

/**
 * `text` repeats `printable` within a longer document, so a test can tell which of the two was
 * used.
 */
const KIT = {
  printable: 'A1B2-C3D4',
  createdAt: 1.75e12,
  text: 'Velmarch recovery kit\n\nRecovery key:\n  A1B2-C3D4\n',
}
/**
 * Ten distinct codes, `code-0` to `code-9`. Finding the last one on the screen shows that the list
 * is not cut short.
 */
const CODES = Array.from({ length: 10 }, (_, index) => `code-${index}`)
const LAPTOP = { id: '1', name: 'Laptop', createdAt: 1.75e12, synced: true, backedUp: true, addedHere: true }

/** Opens a page of a signed-in account. */
async function openPage(name: string, answers: Answers = {}, totpEnabled = false) {
  // The answers below read this object on each call. Setting `hasKit` to false later, for example,
  // makes the next `recovery.status` report `enabled: false` and `createdAt: null`.
  const account = { totpEnabled, hasKit: true }
  // The test's own `answers` are spread last, so they replace the defaults of the same name.
  const main = await openSettings('account', {
    'account.status': () => ({
      mode: 'account',
      serverUrl: 'https://sync.example.org',
      locked: false,
      user: { id: 'u1', email: 'ann@example.org', name: 'Ann', totpEnabled: account.totpEnabled },
    }),
    'account.safetyNumber': () => ({ safetyNumber: '12345 67890' }),
    'account.passkeys.list': () => [{ ...LAPTOP, lastUsedAt: null }],
    'recovery.status': () => ({ enabled: account.hasKit, createdAt: account.hasKit ? 1.75e12 : null }),
    'recovery.create': () => KIT,
    'window.setContentProtection': ({ enabled }) => ({ isProtected: enabled }),
    ...answers,
  })
  // Matched as a prefix, so further text in the same button does not matter.
  await button(new RegExp(`^${name}`)).click()
  return { ...main, account }
}

/**
 * The page and the dialog both have a button with this text. The first click is meant for the
 * page's, the second for the dialog's.
 */
async function replaceKit() {
  await button('Create a new kit').click()
  await field('Password').fill('secret')
  await dialogButton('Create a new kit').click()
}

test('a new recovery key is shown once, and its dialog closes only after it was stored', async () => {
  const main = await openPage('Recovery kit', {
    'dialog.saveFile': () => ({ canceled: false, path: '/home/ann/kit.txt' }),
    'dialog.saveText': () => {},
  })
  await replaceKit()
  await shows(KIT.printable)
  await shows(/^Screenshots of this window are blocked/)
  expect(await seriousFindings()).toEqual([])
  // Escape must not close the sheet: the next line still finds "Done" in it, disabled because
  // nothing has been stored yet.
  await userEvent.keyboard('{Escape}')
  await expect.element(dialogButton('Done')).toBeDisabled()

  await dialogButton('Save as file…').click()
  await dialogButton('Done').click()
  await isClosed()
  expect(main.asked('dialog.saveText')).toEqual([{ path: '/home/ann/kit.txt', text: KIT.text }])
  // Polled, because the request that lifts the protection may come only after the sheet has left
  // the document.
  await expect.poll(() => main.asked('window.setContentProtection')).toEqual([{ enabled: true }, { enabled: false }])
  await expect.element(page.getByText(/cannot be shown again/)).not.toBeInTheDocument()
})

test('a recovery kit that was hidden by the lock is not shown as stored', async () => {
  // The answer says that the window could not be protected, so the notice about screenshots must
  // stay away although protection was requested.
  const main = await openPage('Recovery kit', { 'window.setContentProtection': () => ({ isProtected: false }) })
  // A status read while the kit is being made now says that there is none. The warning at the end
  // needs an enabled kit, so the flag is set back before the lock.
  main.account.hasKit = false
  await replaceKit()
  await shows(KIT.printable)
  await expect.element(page.getByText(/^Screenshots/)).not.toBeInTheDocument()
  main.account.hasKit = true
  // Locks while the box is still unticked, so the sheet reports the kit as not stored. The warning
  // is looked for only after unlocking.
  main.emit('lock.state', LOCKED)
  await isClosed()
  main.emit('lock.state', UNLOCKED)
  await shows(/^Your new recovery kit was closed before you confirmed/)
})

test('an error after the server may have accepted a recovery kit is reported', async () => {
  // The default status still reports an enabled kit, which the warning about a missing answer
  // requires.
  await openPage('Recovery kit', { 'recovery.create': refuse('NETWORK') })
  await replaceKit()
  await shows(/^The server did not answer/)
})

test('who would not type the password for a recovery kit is told of no failure', async () => {
  // The request is refused as LOCKED each time, so the password is asked for again and Escape is
  // the way to give up.
  await openPage('Recovery kit', { 'recovery.create': refuse('LOCKED') })
  await replaceKit()
  await expect.element(page.getByRole('dialog').getByLabelText('Password', { exact: true })).toBeVisible()
  await userEvent.keyboard('{Escape}')
  await isClosed()
  // An enabled button shows that the running state was cleared, although no kit was made.
  await expect.element(button('Create a new kit')).toBeEnabled()
  await expect.element(page.getByText('Could not create a recovery kit')).not.toBeInTheDocument()
})

test('only the recovery kit is printed', async () => {
  await openPage('Recovery kit')
  await replaceKit()
  await shows(KIT.printable)
  const visible: string[] = []
  // Stands in for the system's print dialog and records what is visible at the very moment of
  // printing, while `printArea` still has its class on the root element.
  vi.spyOn(window, 'print').mockImplementation(() => {
    // `visibilityProperty` makes `checkVisibility` treat `visibility: hidden` as hidden too, which
    // it does not do by default. `textContent` includes the text of descendants, so a visible
    // parent of the kit would add a second entry.
    const texts = [...document.body.querySelectorAll('*')].filter(
      (element) => element.checkVisibility({ visibilityProperty: true }) && element.textContent.trim(),
    )
    visible.push(...texts.map(({ textContent }) => textContent))
  })
  // Has to come before the click, because the fake `print` inspects the page as soon as it is
  // called.
  await cdp().send('Emulation.setEmulatedMedia', { media: 'print' })
  await dialogButton('Print').click()
  await cdp().send('Emulation.setEmulatedMedia', { media: '' })
  // Exactly one entry with the whole text: the dialog's title, its buttons and the separately
  // displayed key must all be hidden.
  expect(visible).toEqual([KIT.text])
})

test('two-factor authentication is set up with a code, and shows its recovery codes once', async () => {
  const main = await openPage('Security and account', {
    'account.2fa.setup': () => ({ secret: 'SECRET', otpauthUrl: 'otpauth://totp/ann' }),
    'account.2fa.enable': () => {
      // Changed only when the request arrives, so a status read afterwards reports two-factor
      // authentication as on.
      main.account.totpEnabled = true
      return { recoveryCodes: CODES }
    },
    'clipboard.writeSecret': () => {},
  })
  await button('Turn on').click()
  await dialogButton('Copy').click()
  // Submitted with an empty code. The form stops it, so the requests checked below hold only the
  // later attempt.
  await dialogButton('Verify and turn on').click()
  await shows('Enter the code.')
  // The spaces are trimmed before sending, so ` 123456 ` arrives as `123456`.
  await field('Authenticator code').fill(' 123456 ')
  await field('Password').fill('secret')
  await dialogButton('Verify and turn on').click()
  await shows(CODES[9]!)
  expect(main.asked('account.2fa.enable')).toEqual([{ password: 'secret', code: '123456' }])
  await dialogButton('Copy codes').click()
  // Both copies use the channel for secrets, in the order of the clicks: first the setup secret,
  // then the ten codes, one to a line.
  await expect.poll(() => main.asked('clipboard.writeSecret')).toEqual([{ text: 'SECRET' }, { text: CODES.join('\n') }])
  // One dialog replaced the other, and the window stayed protected throughout.
  expect(main.asked('window.setContentProtection')).toEqual([{ enabled: true }])

  // Locks before "Done" was pressed. Two-factor authentication is already on by then, but the
  // codes may not have been saved, so the page has to say both.
  main.emit('lock.state', LOCKED)
  await isClosed()
  main.emit('lock.state', UNLOCKED)
  await shows('Two-factor authentication is on')
  await shows(/turn two-factor authentication off and on again/)
})

test('a passkey is added after the password and a code if needed, and can be cancelled in the browser', async () => {
  // An open promise plays the part of the browser step. The answer reads the variable when it is
  // called, so a new promise must be in place before the next attempt; the settled one would
  // answer at once.
  let waiting = Promise.withResolvers<never>()
  // The last argument, true, turns two-factor authentication on, which is why the password alone
  // is not enough below.
  const main = await openPage(
    'Security and account',
    {
      'account.passkeys.add': () => waiting.promise,
      'account.passkeys.cancelAdd': () => waiting.reject(internalError('PASSKEY_CANCELLED', 'Cancelled')),
    },
    true,
  )
  await button('Add a passkey').click()
  await field('Passkey name').fill(' Phone ')
  await field('Password').fill(' secret ')
  await dialogButton('Continue').click()
  await shows('Enter the code.')
  // A code of this form counts as a recovery code and is sent as `recoveryCode`.
  await field('Authenticator code').fill('a1b2c-d3e4f')
  await dialogButton('Continue').click()
  await shows('Continue in your browser')
  await dialogButton('Cancel').click()

  // Cancelling leads back to the form with its values kept, and is not reported as an error.
  await expect.element(field('Password')).toHaveValue(' secret ')
  await expect.element(page.getByRole('alert')).not.toBeInTheDocument()
  waiting = Promise.withResolvers()
  await dialogButton('Continue').click()
  waiting.reject(internalError('INVALID_CREDENTIALS', 'Refused'))
  await shows('The password is not correct.')
  // The name is trimmed but the password is not, since spaces can belong to a password. The same
  // input is expected twice, because the second attempt reuses what was typed for the first.
  const input = { name: 'Phone', password: ' secret ', recoveryCode: 'a1b2c-d3e4f', timeoutMs: 300_000 }
  expect(main.asked('account.passkeys.add')).toEqual([input, input])
})

test('a new password invalidates the recovery kit, and leads to a new one', async () => {
  const main = await openPage('Security and account', {
    'account.changePassword': () => void (main.account.hasKit = false),
  })
  await button(/^Change encryption password/).click()
  await field('Current password').fill('old password')
  // The same as the current password, which the form refuses by itself. Only the later attempt
  // with a different one becomes a request.
  await field('New password').fill('old password')
  await field('Confirm password').fill('old password')
  await dialogButton('Change password').click()
  await shows('Choose a password you are not using now.')
  await field('New password').fill('new password')
  await field('Confirm password').fill('new password')
  await dialogButton('Change password').click()
  // Leads from the dialog to the recovery kit page. Its warning needs a status without a kit,
  // which the faked password change has brought about.
  await dialogButton('Create a new kit').click()
  await isClosed()
  await shows(/^Your password changed, so your old recovery kit no longer works/)
  expect(main.asked('account.changePassword')).toEqual([{ oldPassword: 'old password', newPassword: 'new password' }])
})

test('resetting the account needs a typed word, and the password if it was not entered since the start', async () => {
  // Kept open so that the reset is still under way when the second click comes.
  const answer = Promise.withResolvers<void>()
  const main = await openPage('Security and account', {
    'account.reset': () => answer.promise,
    'account.unlock': () => ({ mode: 'account', locked: false }),
  })
  await button('Reset account').click()
  // The word must match exactly: neither lower case nor a trailing space enables the button.
  for (const word of ['delete', 'DELETE ']) {
    await field('Type DELETE to confirm').fill(word)
    await expect.element(dialogButton('Delete all data')).toBeDisabled()
  }
  await field('Type DELETE to confirm').fill('DELETE')
  await dialogButton('Delete all data').click()
  // A raw event, because a normal click would first wait for the button to be enabled. It must not
  // start a second reset, which the single recorded request below confirms.
  dialogButton('Delete all data')
    .element()
    .dispatchEvent(new MouseEvent('click', { bubbles: true }))
  // This refusal leads to the password prompt instead of an error message.
  answer.reject(internalError('LOCKED', 'Locked'))
  await field('Password').fill('old password')
  expect(main.asked('account.reset')).toEqual([{ confirm: 'DELETE' }])
  // Replaced before unlocking, because unlocking repeats the reset by itself. That second request
  // then fails, and the typed word must still be there.
  main.answers['account.reset'] = refuse('NETWORK')
  await dialogButton('Unlock').click()
  await shows('Refused')
  await expect.element(field('Type DELETE to confirm')).toHaveValue('DELETE')
  expect(main.asked('account.unlock')).toEqual([{ password: 'old password' }])
  expect(main.asked('account.reset')).toEqual([{ confirm: 'DELETE' }, { confirm: 'DELETE' }])
})

test('public keys are published under a handle', async () => {
  const vault = vaultWith('owner')
  const deleted = keyIn(vault, { label: 'old', publicKey: 'ssh-rsa AAAA' })
  // Two of these four are offered for publishing, as the checkboxes below show: `work` and `old`.
  // The hardware key and the one with a blank public key are left out.
  const keys = [
    keyIn(vault, { label: 'work', publicKey: 'ssh-ed25519 AAAA' }),
    keyIn(vault, { label: 'token', publicKey: 'sk-ssh AAAA', keyType: 'hardware' }),
    keyIn(vault, { label: 'half', publicKey: ' ' }),
    deleted,
  ]
  const main = await openPage('Public key directory', {
    ...recordAnswers([vault], keys),
    'account.update': ({ handle }) => ({
      id: vault.id,
      email: 'ann@example.org',
      name: 'Ann',
      totpEnabled: false,
      createdAt: 1,
      handle: handle!,
    }),
    'keys.publish': ({ keyIds }) => ({ published: keyIds.length, handle: null, url: null }),
  })
  // Four characters once trimmed, so the length is within the limits and the leading hyphen is
  // what gets refused.
  await field('Handle').fill(' -ann')
  await button('Save handle').click()
  await shows(/^Use 3 to 32 lowercase letters/)
  // Trimmed and put in lower case, ` Ann-1 ` becomes `ann-1` in the request.
  await field('Handle').fill(' Ann-1 ')
  await button('Save handle').click()
  await shows(/^Enter your account password/)
  await field('Account password').fill('secret')
  await button('Save handle').click()
  await shows('Current handle: ann-1')
  expect(main.asked('account.update')).toEqual([{ handle: 'ann-1', password: 'secret' }])

  expect(page.getByRole('checkbox').length).toBe(2)
  await page.getByRole('checkbox', { name: /^old/ }).click()
  await page.getByRole('checkbox', { name: /^work/ }).click()
  // Removes `old`, the last in the list, after it was ticked. The event tells the page about the
  // change; the button must then count one key, and the request must no longer name the deleted
  // one.
  keys.pop()
  main.emit('entities.changed', { types: ['key'], ids: [deleted.id] })
  await button('Publish 1 key').click()
  await shows('Set a handle to get a public URL.')
  expect(main.asked('keys.publish')).toEqual([{ keyIds: [keys[0]!.id], password: 'secret' }])
  // The first answer had no handle and no URL, so the page gave a hint. With a URL it shows the
  // command to fetch the keys.
  main.answers['keys.publish'] = () => ({
    published: 1,
    handle: 'ann-1',
    url: 'https://sync.example.org/api/v1/k/ann-1',
  })
  await button('Publish 1 key').click()
  await shows('curl -fsSL https://sync.example.org/api/v1/k/ann-1')
})

/** Opens the recovery form of a signed-out window and fills it in. */
async function openRecovery(answers: Answers) {
  const main = await openSettings('account', {
    'account.status': () => ({ mode: 'local', locked: false }),
    'auth.sso.config': () => ({ mode: 'off', issuer: null, publicClientId: null }),
    ...answers,
  })
  await button(/^Recover with a recovery kit/).click()
  await field('Server URL').fill('https://sync.example.org')
  await field('Email').fill('ann@example.org')
  // Typed with spaces around it, while `RECOVERY` expects the trimmed `A1B2`.
  await field('Recovery key').fill(' A1B2 ')
  await field('New password').fill('new password')
  await field('Confirm password').fill('new password')
  await button('Recover account').click()
  // The form has already been submitted here, so the caller goes on with the reaction to the first
  // request.
  return main
}

/**
 * The request that the input of `openRecovery` leads to. Tests spread it and name only what a
 * later attempt changes.
 */
const RECOVERY = {
  serverUrl: 'https://sync.example.org',
  email: 'ann@example.org',
  recoveryKey: 'A1B2',
  newPassword: 'new password',
}

test('a recovery asks for a code if the account needs one, and accepts a recovery code as well', async () => {
  const main = await openRecovery({ 'recovery.recover': refuse('TOTP_REQUIRED') })
  await field('Authenticator code').fill('a1b2c-d3e4f')
  // Set before the second click, so the first request is refused and the second succeeds.
  main.answers['recovery.recover'] = () => ({ mode: 'account', locked: false })
  await button('Recover account').click()
  await isClosed()
  expect(main.asked('recovery.recover')).toEqual([RECOVERY, { ...RECOVERY, recoveryCode: 'a1b2c-d3e4f' }])
})

test('a single sign-on ticket is not sent to another server', async () => {
  const main = await openRecovery({
    'recovery.recover': refuse('SSO_REQUIRED'),
    'auth.sso.start': () => ({
      state: 's',
      authorizationUrl: 'https://idp',
      redirectUri: 'http://127.0.0.1',
      expiresAt: 9e12,
    }),
    'auth.sso.exchange': () => ({
      ssoTicket: 'ticket',
      expiresAt: 9e12,
      email: 'a@work.example',
      name: 'Ann',
      accountExists: true,
    }),
  })
  await button('Sign in with SSO').click()
  await shows('Signed in as a@work.example')
  await button('Recover account').click()
  // The server goes on refusing even with the ticket, so the sign-in is offered again.
  await button('Sign in with SSO').click()
  // The ticket was issued for the first server, so a new address must drop it together with the
  // notice.
  await field('Server URL').fill('https://other.example.org')
  await expect.element(page.getByText('Signed in as a@work.example')).not.toBeInTheDocument()
  // The email of the sign-on had taken the place of the typed one, so it is entered again.
  await field('Email').fill('ann@example.org')
  await button('Recover account').click()
  await shows(/^This server requires single sign-on/)
  // One request without a ticket, one with the ticket and its email, and one to the other server
  // without a ticket.
  expect(main.asked('recovery.recover')).toEqual([
    RECOVERY,
    { ...RECOVERY, email: 'a@work.example', ssoTicket: 'ticket' },
    { ...RECOVERY, serverUrl: 'https://other.example.org' },
  ])
})

test('after a reset, a team that requires its own single sign-on asks for it', async () => {
  // The organisation named in the refusal must appear in the message and be filled in for the
  // sign-in, so the person need not type it.
  const details = { status: 403, details: { passwordReset: true, organizations: ['acme'] } }
  await openRecovery({ 'recovery.recover': refuse('SSO_REQUIRED', details) })
  await shows(/SSO organisation acme/)
  await button('Sign in with SSO').click()
  await expect.element(field('SSO organisation')).toHaveValue('acme')
})
