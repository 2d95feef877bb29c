/*
 * Plays complete sign-ins in which the test takes the part of the browser: it fetches the local
 * addresses that the app opens and then calls the redirect address. A proxy in front of the
 * account server gives fixed answers for the sign-in routes and records each request body in
 * `sent`. Most tests start a flow, wait for the exchange and call back with the `state` of the
 * start, since that value ties the steps together.
 */
import { execFile } from 'node:child_process'
import { promisify } from 'node:util'
import { expect, test } from 'vitest'
import { ssoClientBindingHash } from '#crypto/keys'
import { containerForTest } from '../../../test/main/container.ts'
import { startAccountServer } from '../../../test/servers/account-server.ts'
import { startHostileProxy } from '../../../test/servers/hostile-proxy.ts'
import { asRoot } from '../../../test/system/as-root.ts'

const KDF = { alg: 'argon2id13', salt: '', opslimit: 3, memlimit: 2 ** 28 } as const
const PERSON = { email: 'ada@example.com', name: 'Ada' }
const PAGE = 'https://login.example.com/authorize?client=1'

/** A server whose pages in the browser are simulated by the test. */
async function setUp() {
  const expiresAt = Date.now() + 600_000
  const [main, server] = [await containerForTest(), await startHostileProxy((await startAccountServer()).url)]
  // Bodies are kept in order of arrival: the start comes first, with the redirect address and the
  // hash, and the exchange follows with the secret. As a body is added before the answer is made,
  // the first start gets `state-1`.
  const sent: { redirectUri?: string; clientBindingHash?: string | undefined; flowSecret?: string | undefined }[] = []
  const ticket = { ssoTicket: 'ticket', expiresAt, ...PERSON, accountExists: true }
  server.on('auth.sso.start', async ({ body }) => {
    sent.push(body)
    return { status: 200, body: { authorizationUrl: PAGE, state: `state-${sent.length}`, nonce: 'n', expiresAt } }
  })
  server.on('auth.saml.start', async ({ body }) => {
    sent.push(body)
    return { status: 200, body: { authorizationUrl: PAGE, state: `state-${sent.length}`, teamName: 'Ops', expiresAt } }
  })
  // The answer has `kdf` in addition to the ticket. The first test expects the ticket alone, so
  // this field must not reach the page.
  for (const route of ['auth.sso.exchange', 'auth.saml.exchange'] as const)
    server.on(route, async ({ body }) => {
      sent.push(body)
      return { status: 200, body: { ...ticket, kdf: KDF } }
    })
  server.on('auth.passkey.start', async ({ body }) => {
    sent.push(body)
    return { status: 200, body: { ceremonyUrl: PAGE, state: `state-${sent.length}`, expiresAt } }
  })
  // Does what the browser does after the sign-in page: it calls the redirect address that the
  // first start sent to the server.
  const returnTo = async (query: string) => (await fetch(`${sent[0]?.redirectUri}?${query}`)).status
  /** The pages that the browser has shown. */
  const shown = () =>
    Promise.all(
      main.desktop.opened.map(async (address) => {
        // The address given to the browser is a bare local one, without the state or the real
        // page. The real page is only in the `location` header, and `manual` keeps `fetch` from
        // following it.
        expect(address).toMatch(/^http:\/\/127\.0\.0\.1:\d+\/$/)
        return (await fetch(address, { redirect: 'manual' })).headers.get('location')
      }),
    )
  return { main, serverUrl: server.url, sent, ticket, returnTo, shown }
}

test('a sign-in in the browser finishes on the device that started it, with the code of its own page', async () => {
  const { main, serverUrl, sent, ticket, returnTo, shown } = await setUp()
  const { state } = await main.invoke('auth.sso.start', { serverUrl })
  expect(await shown()).toEqual([PAGE])

  // The exchange is not awaited yet, because it ends only when the browser returns with a code.
  const exchanged = main.invoke('auth.sso.exchange', { state })
  // A return with another state is refused and doesn't end the wait, so the right one can still
  // arrive after it.
  expect(await returnTo('state=another&code=stolen')).toBe(400)
  expect(await returnTo(`state=${state}&code=right`)).toBe(200)
  expect(await exchanged).toEqual(ticket)
  const [started, ended] = sent
  // At the start the server gets only a hash. The secret follows with the exchange, and hashing it
  // must give the value from the start, which shows that both came from the same device.
  expect(started).not.toHaveProperty('flowSecret')
  expect(ended).toMatchObject({ state, code: 'right' })
  expect(ssoClientBindingHash(ended?.flowSecret ?? '')).toBe(started?.clientBindingHash)
  // The state is used up by the first exchange.
  await expect(main.invoke('auth.sso.exchange', { state })).rejects.toMatchObject({ code: 'SSO_INVALID' })
})

// Root is needed because `curl` is started below with the user id of someone else.
asRoot('another user of this computer neither sees the page of a sign-in nor ends it', async () => {
  const { main, serverUrl, sent, returnTo } = await setUp()
  const { state } = await main.invoke('auth.passkey.start', { serverUrl })
  const statusForOther = async (address: string) => {
    const options = ['--silent', '--output', '/dev/null', '--write-out', '%{http_code}']
    const { stdout } = await promisify(execFile)('curl', [...options, address], { uid: 65_534, cwd: '/' })
    return Number(stdout)
  }
  expect(await statusForOther(main.desktop.opened[0]!)).toBe(404)
  expect(await statusForOther(`${sent[0]?.redirectUri}?state=${state}&code=theirs`)).toBe(404)
  // The two refused requests have not used up the flow: the person's own browser can still finish
  // it.
  expect(await returnTo(`state=${state}&code=ours`)).toBe(200)
})

test('the sign-in page of a team opens once, and only after the person agrees', async () => {
  const { main, serverUrl, shown } = await setUp()
  // With an organization the start goes to the SAML route, the only one that answers with
  // `teamName`. The host name is taken from the address of the sign-in page, so the person can see
  // where it leads before it opens.
  const { state, ...provider } = await main.invoke('auth.sso.start', { serverUrl, organization: 'ops' })
  expect(provider).toMatchObject({ teamName: 'Ops', idpHost: 'login.example.com' })
  expect(await shown()).toEqual([])
  await main.invoke('auth.sso.open', { state })
  await expect(main.invoke('auth.sso.open', { state })).rejects.toMatchObject({ code: 'SSO_INVALID' })
  expect(await shown()).toEqual([PAGE])
})

test('cancelling a sign-in immediately ends the wait for the browser', async () => {
  const { main, serverUrl, returnTo } = await setUp()
  const { state } = await main.invoke('auth.sso.start', { serverUrl })
  const exchanged = main.invoke('auth.sso.exchange', { state })
  // Both are awaited together so that the rejection has a handler before the cancellation causes
  // it.
  await Promise.all([
    expect(exchanged).rejects.toMatchObject({ code: 'SSO_INVALID' }),
    main.invoke('auth.sso.cancel', { state }),
  ])
  // The local listener is gone, so the connection itself fails and there is no status to read.
  await expect(returnTo(`state=${state}&code=late`)).rejects.toThrow('fetch failed')
})

// In the first case the browser returns without a code. In the second nobody returns, and the wait
// ends after 1 ms.
test.each([
  ['refused', undefined, 'PASSKEY_INVALID'],
  ['never used', 1, 'PASSKEY_TIMEOUT'],
])('a sign-in with a passkey that was %s fails', async (_, timeoutMs, code) => {
  const { main, serverUrl, returnTo } = await setUp()
  const { state } = await main.invoke('auth.passkey.start', { serverUrl })
  const exchanged = main.invoke('auth.passkey.exchange', { state, timeoutMs })
  if (!timeoutMs) void returnTo(`state=${state}`)
  await expect(exchanged).rejects.toMatchObject({ code })
})
