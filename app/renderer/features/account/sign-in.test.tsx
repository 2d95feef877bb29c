/*
 * Drives the sign-in dialogs in a real browser page, with the answers of the main process replaced
 * by functions that each test supplies. A test opens the account page through `openSignedOut`,
 * types and clicks as a person would, then checks the visible text and the exact requests that
 * were sent. The answers share the variable `status`: a successful answer calls `signIn`, and the
 * next request for the account status then reports the signed-in user.
 */
import { expect, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { internalError } from '#core-model/errors'
import type { AccountStatus } from '#core-model/account/account-records'
import type { Answers } from '../../../../test/window/bridge.ts'
import { openSettings } from '../../../../test/window/settings.ts'

const URL = 'https://sync.example.com'
const LOCAL: AccountStatus = { mode: 'local', locked: false }
const ADA = { id: '1', email: 'ada@example.com', name: 'Ada', totpEnabled: true }
const SIGNED_IN: AccountStatus = { mode: 'account', locked: false, serverUrl: URL, user: ADA }
/**
 * The name differs from that of `ADA`, so a test can tell that it was taken from the ticket.
 */
const SSO_TICKET = { ssoTicket: 'sso', expiresAt: 1, email: ADA.email, name: 'Ada L.' }

const button = (name: string | RegExp) => page.getByRole('button', { name, exact: true })
/**
 * The match is exact because `Password` would otherwise also find `Confirm password`.
 */
const field = (name: string) => page.getByRole('dialog').getByLabelText(name, { exact: true })
/**
 * The same text may stand in several places, and an assertion on a locator with several matches
 * would fail.
 */
const says = (text: string | RegExp) => expect.element(page.getByText(text).first()).toBeVisible()
/**
 * Throws instead of returning, so it fits into either branch of an answer without affecting its
 * type. The message is recognisable on the page, as in `refused: BAD`.
 */
const refuse = (code: string, details?: object) => {
  throw internalError(code, `refused: ${code}`, details)
}

/**
 * Shared by the tests of this module. `signIn` both changes it and returns the new value, so its
 * result can serve directly as the answer to a log-in.
 */
let status = LOCAL
const signIn = () => (status = SIGNED_IN)

/** Opens the account page, signed out until `signIn` is called. */
function openSignedOut(answers: Answers) {
  // An earlier test may have ended signed in, and its status would otherwise carry over.
  status = LOCAL
  // The test's own answers are spread last, so they can replace a default, as the test of the
  // log-out does with `account.status`.
  return openSettings('account', {
    'account.status': () => status,
    'auth.sso.config': () => ({ mode: 'off', issuer: null, publicClientId: null }),
    'auth.sso.cancel': () => {},
    'auth.passkey.cancel': () => {},
    ...answers,
  })
}

/**
 * Types blanks around both the server and the password on purpose. The requests must carry the
 * server without them and the password with them, since blanks can be part of a password.
 */
async function fillLogin() {
  await button(/^Log in/).click()
  await field('Server URL').fill(` ${URL} `)
  await field('Email').fill(ADA.email)
  await field('Password').fill(' secret ')
  await userEvent.keyboard('{Enter}')
}

// The answer depends on what comes along: nothing extra asks for a code, a `totp` is refused as
// `BAD`, and a recovery code signs in. One form thus goes through all three cases in turn.
test('signing in asks for a code only if the server does, and accepts a recovery code as well', async () => {
  const main = await openSignedOut({
    'account.login': ({ recoveryCode, totp }) => (recoveryCode ? signIn() : refuse(totp ? 'BAD' : 'TOTP_REQUIRED')),
  })
  await fillLogin()
  await says('Enter the code from your authenticator app.')
  // The new field is not marked as faulty, which would hide this.
  await says('If you have lost your authenticator, enter one of your recovery codes.')
  // No field is selected first, so this also relies on the new code field having the focus. A
  // single blank counts as no code and is stopped in the form.
  await userEvent.keyboard(' {Enter}')
  await says('Enter the code.')
  // Blanks inside the code are removed before it is judged: `123 456` becomes six digits and is
  // sent as `totp`.
  await userEvent.keyboard('123 456{Enter}')
  await says('refused: BAD')
  // Not six digits, so this goes out as a recovery code, with its hyphen kept.
  await field('Authenticator code').fill('abcd-efgh')
  await userEvent.keyboard('{Enter}')
  await says('Signed in as ada@example.com')
  const login = { serverUrl: URL, email: ADA.email, password: ' secret ' }
  // Three requests for four attempts: the blank code never left the form.
  expect(main.asked('account.login')).toEqual([
    login,
    { ...login, totp: '123456' },
    { ...login, recoveryCode: 'abcd-efgh' },
  ])
})

// The status remembers the last server and address, and the form has to fill them in. The test
// types without choosing a field, so it fails if the password does not have the focus. The answer
// leaves the status signed out, because the request is all that matters here.
test('after a log-out, only the password has to be typed again', async () => {
  const main = await openSignedOut({
    'account.status': () => ({ ...LOCAL, last: { serverUrl: URL, email: ADA.email } }),
    'account.login': () => LOCAL,
  })
  await button(/^Log in/).click()
  await userEvent.keyboard('secret{Enter}')
  await expect
    .poll(() => main.asked('account.login'))
    .toEqual([{ serverUrl: URL, email: ADA.email, password: 'secret' }])
})

// The refusal carries the variant `inviteOnly`, which makes the form ask for a link. The token is
// the last part of that link: `/invite/used` sends `used`, which is refused, and `/invite/proof`
// sends `proof`, which is accepted.
test('a server for invited people asks for the link of the invitation', async () => {
  const main = await openSignedOut({
    'account.signup': ({ inviteToken }) =>
      inviteToken === 'proof' ? signIn() : refuse('FORBIDDEN', { status: 403, details: { variant: 'inviteOnly' } }),
  })
  await button(/^Create account/).click()
  const filled = { 'Server URL': URL, Email: ADA.email, Name: ADA.name, Password: '8 chars!' }
  // The keys are the labels of the fields, so a changed label has to be changed here as well.
  for (const [name, text] of Object.entries({ ...filled, 'Confirm password': '8 chars!' })) await field(name).fill(text)
  await userEvent.keyboard('{Enter}')
  await says('This server is for invited people only. Paste your invite link.')
  await userEvent.keyboard(`${URL}/invite/used{Enter}`)
  await says(/has been used or has expired. Ask for a new one.$/)
  // The link also names the server.
  await field('Server URL').fill(`${URL}/invite/proof`)
  await userEvent.keyboard('{Enter}')
  await says('Signed in as ada@example.com')
  // A partial match, as the requests also carry the address, the name and the password. The last
  // entry shows that the link in the server field was split into server and token, and that its
  // token won over `used`.
  expect(main.asked('account.signup')).toMatchObject([
    { serverUrl: URL },
    { serverUrl: URL, inviteToken: 'used' },
    { serverUrl: URL, inviteToken: 'proof' },
  ])
})

// Three requests lead to the new account. Without a token the conflict is not replaceable, and the
// form points to the log-in. With the token `proof` it is replaceable, and the form asks the
// question. The confirmed question repeats the request with `replacesAccount`.
test('whoever has lost the password of an address starts anew with it, after a question', async () => {
  const main = await openSignedOut({
    'account.signup': ({ inviteToken, replacesAccount }) =>
      replacesAccount
        ? signIn()
        : refuse('CONFLICT', { status: 409, details: { isReplaceable: inviteToken === 'proof' } }),
  })
  await button(/^Create account/).click()
  const filled = { 'Server URL': URL, Email: ADA.email, Name: ADA.name, Password: '8 chars!' }
  for (const [name, text] of Object.entries({ ...filled, 'Confirm password': '8 chars!' })) await field(name).fill(text)
  await userEvent.keyboard('{Enter}')
  await says(/^An account with this address already exists. Log in/)
  await field('Invite link').fill(`${URL}/invite/proof`)
  await userEvent.keyboard('{Enter}')
  await button('Delete it and start over').click()
  await says('Signed in as ada@example.com')
  expect(main.asked('account.signup').map(({ replacesAccount }) => replacesAccount)).toEqual([
    undefined,
    undefined,
    true,
  ])
})

test('a passkey replaces the code; cancelling while it starts also cancels it in the browser', async () => {
  // Collects the resolvers of the pending starts, so the test decides when each start is answered.
  const starts: ((answer: { state: string; ceremonyUrl: string; expiresAt: number }) => void)[] = []
  const answer = (state: string) => ({ state, ceremonyUrl: `${URL}/passkey`, expiresAt: 1 })
  const main = await openSignedOut({
    'account.login': ({ passkeyTicket }) => (passkeyTicket ? signIn() : refuse('TOTP_REQUIRED')),
    'auth.passkey.start': () => new Promise((resolve) => starts.push(resolve)),
    'auth.passkey.exchange': ({ state }) => ({ passkeyTicket: `of ${state}`, expiresAt: 1, email: ADA.email }),
  })
  await fillLogin()
  await button('Use a passkey instead').click()
  await says('Continue in your browser')
  await button('Cancel').last().click()
  // The answer arrives after the click on Cancel. Until then the page does not know the `state`,
  // so it can send the cancellation only now.
  starts[0]!(answer('cancelled'))
  await expect.poll(() => main.asked('auth.passkey.cancel')).toEqual([{ state: 'cancelled' }])

  // A code is typed but then left unused: the last log-in must carry the passkey ticket and no
  // `totp`.
  await field('Authenticator code').fill('123456')
  await button('Use a passkey instead').click()
  await expect.poll(() => starts).toHaveLength(2)
  starts[1]!(answer('second'))
  await says('Signed in as ada@example.com')
  // Two starts but one exchange: the cancelled one was not followed up.
  expect(main.asked('auth.passkey.exchange')).toHaveLength(1)
  expect(main.asked('account.login').at(-1)).toEqual({
    serverUrl: URL,
    email: ADA.email,
    password: ' secret ',
    passkeyTicket: 'of second',
  })
})

test('the single sign-on of a team opens the browser only after a confirmation, and creates a new account', async () => {
  // Gives each start a state of its own: `1` is the cancelled attempt and `2` the one that
  // continues.
  let starts = 0
  // Of the two organisations named in the refusal, the form has to suggest the first.
  const main = await openSignedOut({
    'account.login': () => refuse('SSO_REQUIRED', { status: 403, details: { organizations: ['acme', 'other'] } }),
    'auth.sso.start': () => ({
      state: String(++starts),
      authorizationUrl: 'https://idp.example.com/a',
      redirectUri: '',
      expiresAt: 1,
      teamName: 'Acme Ltd',
      idpHost: 'idp.example.com',
    }),
    'auth.sso.open': () => {},
    'auth.sso.exchange': () => ({ ...SSO_TICKET, accountExists: false }),
    'auth.sso.signup': () => signIn(),
  })
  await fillLogin()
  await says('Sign in with SSO organisation acme.')
  await button('Sign in with SSO').click()
  await expect.element(field('SSO organisation')).toHaveValue('acme')
  await button('Continue').click()
  await says('idp.example.com')
  await button('Cancel').click()
  await expect.poll(() => main.asked('auth.sso.cancel')).toEqual([{ state: '1' }])
  // The start has been answered by now, yet the browser must stay closed until the person has
  // confirmed the provider's host.
  expect(main.asked('auth.sso.open')).toEqual([])

  await button('Continue').click()
  await button('Continue in browser').click()
  await says('Choose your encryption password')
  expect(main.asked('auth.sso.open')).toEqual([{ state: '2' }])
  // Seven characters, one below the minimum, while `8 chars!` meets it exactly.
  await field('Encryption password').fill('7 chars')
  await userEvent.keyboard('{Enter}')
  await says('Use at least 8 characters.')
  await field('Encryption password').fill('8 chars!')
  await field('Confirm password').fill('8 chars!')
  await userEvent.keyboard('{Enter}')
  await says('Signed in as ada@example.com')
  // The single request proves that the short password was not sent. Address and name come from the
  // exchange, as the person typed neither.
  expect(main.asked('auth.sso.signup')).toEqual([
    { serverUrl: URL, ssoTicket: 'sso', email: ADA.email, name: 'Ada L.', password: '8 chars!' },
  ])
})

// This start names no team and no host, and the test goes from Continue to the password without
// the confirmation that the team's sign-on shows.
test("whoever signs up through the server's provider with an invitation joins the team", async () => {
  const main = await openSignedOut({
    'auth.sso.start': () => ({
      state: '1',
      authorizationUrl: 'https://idp.example.com/a',
      redirectUri: '',
      expiresAt: 1,
    }),
    'auth.sso.exchange': () => ({ ...SSO_TICKET, accountExists: false }),
    'auth.sso.signup': () => signIn(),
    'teams.accept': () => refuse('NOT_FOUND'),
  })
  await button(/^Sign in with SSO/).click()
  await field('Server URL').fill(URL)
  await button('Continue').click()
  await field('Encryption password').fill('8 chars!')
  await field('Confirm password').fill('8 chars!')
  await field('Invite link').fill(`${URL}/invite/token`)
  await userEvent.keyboard('{Enter}')
  // The account is there, although the invitation was refused.
  await says('Signed in as ada@example.com')
  // The token was cut out of the pasted link. The account is created first, so a refused
  // invitation must not undo the sign-up.
  expect(main.asked('teams.accept')).toEqual([{ token: 'token' }])
})

// The mode is known only once a server has been entered. From then on the password field has to be
// gone and the log-in blocked.
test('a server that requires single sign-on gets no password', async () => {
  await openSignedOut({ 'auth.sso.config': () => ({ mode: 'enforced', issuer: null, publicClientId: null }) })
  await button(/^Log in/).click()
  await field('Server URL').fill(URL)
  await says('This server requires single sign-on.')
  await expect.element(field('Password')).not.toBeInTheDocument()
  await expect.element(page.getByRole('dialog').getByRole('button', { name: 'Log in' })).toBeDisabled()
})

// The ticket is refused at the last step, after the password. It cannot be used again, so the form
// has to go back to the start.
test('an expired sign-in with a passkey returns to the start, and keeps the server', async () => {
  const main = await openSignedOut({
    'auth.passkey.start': () => ({ state: 's', ceremonyUrl: `${URL}/passkey`, expiresAt: 1 }),
    'auth.passkey.exchange': () => ({ passkeyTicket: 'ticket', expiresAt: 1, email: ADA.email }),
    'account.login': () => refuse('PASSKEY_INVALID'),
  })
  await button(/^Sign in with a passkey/).click()
  await field('Server URL').fill(URL)
  await userEvent.keyboard('{Enter}')
  await field('Password').fill('secret')
  await userEvent.keyboard('{Enter}')
  await says('The passkey sign-in expired. Start again.')
  await button('Back').click()
  await expect.element(field('Server URL')).toHaveValue(URL)
  // The address was never typed: it comes from the answer to the exchange.
  expect(main.asked('account.login')).toEqual([
    { serverUrl: URL, email: ADA.email, password: 'secret', passkeyTicket: 'ticket' },
  ])
})
