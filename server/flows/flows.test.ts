import { hash } from 'node:crypto'
import { createServer } from 'node:http'
import Provider from 'oidc-provider'
import { type Browser, chromium, type Page } from 'playwright'
import { afterAll, beforeAll, expect, onTestFinished, test } from 'vitest'
import { toB64U } from '#core-model/bytes'
import { MINUTE_MS } from '#core-model/expiry'
import { newId } from '#core-model/ids'
import { type ApiClient, createApiClient } from '#sync/client/api-client'
import { findBrowser } from '../../app/desktop/browser.ts'
import { type Person, signInAgain, signUp, startAccountServer } from '../../test/servers/account-server.ts'
import type { ServerConfig } from '../config.ts'
import { startHttpServer } from '../../test/servers/http.ts'
import { freePort } from '../../test/servers/servers.ts'

const refusedWith = (code: string) => expect.objectContaining({ code })
const random = () => toB64U(crypto.getRandomValues(new Uint8Array(32)))

/** Ten pages, on a machine that may be busy. */
const BROWSER_TEST = { timeout: 180_000 }

let browser: Browser
beforeAll(async () => {
  browser = await chromium.launch({ executablePath: findBrowser(), args: ['--no-sandbox'] })
})
afterAll(() => browser.close())

async function openPage(): Promise<Page> {
  const context = await browser.newContext()
  onTestFinished(() => context.close())
  // The timeout of the test is enough.
  context.setDefaultTimeout(0)
  return context.newPage()
}

/** What a client does for each flow: it listens for the browser's return, and keeps a secret. */
async function startClient() {
  const returns: URLSearchParams[] = []
  const { origin } = await startHttpServer((request, response) => {
    const url = new URL(request.url!, 'http://localhost')
    if (url.pathname === '/callback') returns.push(url.searchParams)
    response.end('Signed in')
  })
  const flowSecret = random()
  return {
    start: { redirectUri: `${origin}/callback`, clientBindingHash: hash('sha256', flowSecret, 'base64url') },
    /** The latest request by which the browser returned. */
    async returned() {
      await expect.poll(() => returns.length).toBeGreaterThan(0)
      const query = returns.pop()!
      return { state: query.get('state')!, code: query.get('code') ?? '', flowSecret }
    },
  }
}

/** A page with a virtual authenticator, which approves everything. Each page needs its own. */
async function openAuthenticator(): Promise<Page> {
  const page = await openPage()
  const devtools = await page.context().newCDPSession(page)
  await devtools.send('WebAuthn.enable')
  await devtools.send('WebAuthn.addVirtualAuthenticator', {
    options: {
      protocol: 'ctap2',
      transport: 'internal',
      automaticPresenceSimulation: true,
      hasResidentKey: true,
      hasUserVerification: true,
      isUserVerified: true,
    },
  })
  return page
}

async function addPasskey(page: Page, { api, authKey }: Person) {
  const client = await startClient()
  const { ceremonyUrl } = await api['account.passkeys.register.start']({ body: { ...client.start, authKey } })
  await page.goto(ceremonyUrl)
  await page.getByRole('button', { name: 'Create the passkey' }).click()
  await page.getByText('Signed in').waitFor()
  return client.returned()
}

async function usePasskey(page: Page, api: ApiClient) {
  const client = await startClient()
  const { ceremonyUrl } = await api['auth.passkey.start']({ body: client.start })
  await page.goto(ceremonyUrl)
  await page.getByRole('button', { name: 'Use a passkey' }).click()
  await page.getByText('Signed in').waitFor()
  return client.returned()
}

test('a passkey is added in the browser, and signs in', BROWSER_TEST, async () => {
  const server = await startAccountServer()
  const ada = await signUp(server, 'ada')
  const page = await openAuthenticator()
  const api = createApiClient({ baseUrl: server.url })

  const added = await addPasskey(page, ada)
  const finish = (body: object) =>
    ada.api['account.passkeys.register.finish']({ body: { ...added, name: 'Key', ...body } })
  await expect(finish({ flowSecret: random() })).rejects.toEqual(refusedWith('PASSKEY_INVALID'))
  const passkey = await finish({})
  expect(passkey).toMatchObject({ name: 'Key', addedHere: true, lastUsedAt: null })
  await expect(finish({})).rejects.toEqual(refusedWith('REAUTH_EXPIRED'))

  const { passkeyTicket, email } = await api['auth.passkey.exchange']({ body: await usePasskey(page, api) })
  expect(email).toBe(ada.email)
  const signIn = (person: Person, authKey = person.authKey) =>
    api['auth.login']({ body: { email: person.email, authKey, device: person.device, passkeyTicket } })
  const bob = await signUp(server, 'bob')
  await expect(signIn(bob)).rejects.toEqual(refusedWith('PASSKEY_INVALID'))
  await expect(signIn(ada, random())).rejects.toEqual(refusedWith('INVALID_CREDENTIALS'))
  const { token } = await signIn(ada)
  const again = createApiClient({ baseUrl: server.url, getToken: () => token })
  expect(await again['auth.session.get']()).toMatchObject({ factor: 'passkey' })
  await expect(signIn(ada)).rejects.toEqual(refusedWith('PASSKEY_INVALID'))

  const { passkeyTicket: forStepUp } = await api['auth.passkey.exchange']({ body: await usePasskey(page, api) })
  await again['auth.stepUp']({ body: { passkeyTicket: forStepUp } })

  const other = await signInAgain(server, ada)
  expect((await other.api['account.passkeys.list']()).passkeys).toMatchObject([{ id: passkey.id, addedHere: false }])
  const { id } = passkey
  await expect(bob.api['account.passkeys.rename']({ params: { id }, body: { name: 'Mine' } })).rejects.toEqual(
    refusedWith('NOT_FOUND'),
  )
  await other.api['account.passkeys.delete']({ params: { id }, body: { authKey: ada.authKey } })
  const client = await startClient()
  const { ceremonyUrl } = await api['auth.passkey.start']({ body: client.start })
  await page.goto(ceremonyUrl)
  await page.getByRole('button', { name: 'Use a passkey' }).click()
  await page.getByText('The passkey was not accepted').waitFor()
  await page.getByRole('button', { name: 'Cancel' }).click()
  expect(await client.returned()).toMatchObject({ code: '' })
})

test('a flow returns only to the application that started it, and expires', async () => {
  const server = await startAccountServer()
  const api = createApiClient({ baseUrl: server.url })
  const { start } = await startClient()
  for (const redirectUri of [
    'https://evil.example/callback',
    'http://127.0.0.1:80@evil.example/callback',
    `${start.redirectUri}?next=1`,
  ])
    await expect(api['auth.passkey.start']({ body: { ...start, redirectUri } })).rejects.toEqual(
      refusedWith('PASSKEY_INVALID'),
    )
  const { ceremonyUrl } = await api['auth.passkey.start']({ body: start })
  server.advance(10 * MINUTE_MS)
  expect(await (await fetch(ceremonyUrl)).text()).toContain('This page has expired')
})

/** An identity provider that accepts any name and password. */
async function startProvider(serverUrl: string) {
  const port = await freePort()
  const issuer = `http://127.0.0.1:${port}`
  let isVerified = true
  const provider = new Provider(issuer, {
    clients: [{ client_id: 'velmarch', client_secret: 'secret', redirect_uris: [`${serverUrl}/sso/callback`] }],
    claims: { email: ['email', 'email_verified'], profile: ['name'] },
    findAccount: (_, id) => ({
      accountId: id,
      claims: () => ({ sub: id, email: `${id}@example.com`, email_verified: isVerified, name: 'Ada L.' }),
    }),
  })
  const listener = createServer((request, response) => void provider.callback()(request, response))
  await new Promise<void>((done) => listener.listen(port, '127.0.0.1', done))
  onTestFinished(() => listener.close().closeAllConnections())
  return { issuer, unverify: () => (isVerified = false) }
}

/** Signs in on the provider's own pages. */
async function signOn(api: ApiClient, name: string) {
  const client = await startClient()
  const { authorizationUrl } = await api['auth.sso.start']({ body: client.start })
  const page = await openPage()
  // The provider's pages load fonts from the internet.
  await page.route(/fonts\./, (route) => route.abort())
  await page.goto(authorizationUrl)
  await page.locator('[name=login]').fill(name)
  await page.locator('[name=password]').fill('any')
  await page.getByRole('button', { name: 'Sign-in' }).click()
  await page.getByRole('button', { name: 'Continue' }).click()
  return client.returned()
}

test('the identity provider signs people up and in, and the password still unlocks', BROWSER_TEST, async () => {
  const port = await freePort()
  const url = `http://localhost:${port}`
  const { issuer, unverify } = await startProvider(url)
  const sso: ServerConfig['sso'] = { issuer, clientId: 'velmarch', clientSecret: 'secret', mode: 'hybrid' }
  const server = await startAccountServer({ port, url, sso, signup: 'invited' })
  const api = createApiClient({ baseUrl: url })
  await signUp(server, 'first')
  expect(await api['auth.sso.config']()).toEqual({ mode: 'hybrid', issuer, publicClientId: null })

  const exchange = async (name: string) => api['auth.sso.exchange']({ body: await signOn(api, name) })
  const { ssoTicket, ...told } = await exchange('ada')
  expect(told).toMatchObject({ email: 'ada@example.com', name: 'Ada L.', accountExists: false, kdf: null })
  const { kdf } = await api['auth.prelogin']({ body: { email: told.email } })
  const authKey = random()
  const device = { id: newId(), name: 'laptop', platform: 'linux' }
  const body = {
    userId: newId(),
    name: 'Ada',
    authKey,
    kdf,
    device,
    ssoTicket,
    boxPk: random(),
    signPk: random(),
    wrappedUserKeys: random(),
    personalVault: { id: newId(), encName: random(), wrappedKey: random() },
  }
  await expect(api['auth.sso.signup']({ body: { ...body, email: 'bob@example.com' } })).rejects.toEqual(
    refusedWith('SSO_INVALID'),
  )
  const { user, token } = await api['auth.sso.signup']({ body: { ...body, email: told.email } })
  expect(user).toMatchObject({ emailVerified: true })

  // The identity still belongs to the account after its address changes.
  const ada = createApiClient({ baseUrl: url, getToken: () => token })
  await ada['account.patch']({ body: { email: 'new@example.com', authKey } })
  const again = await exchange('ada')
  expect(again).toMatchObject({ email: 'new@example.com', accountExists: true, kdf })
  sso.mode = 'enforced'
  await expect(api['auth.login']({ body: { email: again.email, authKey, device } })).rejects.toEqual(
    refusedWith('SSO_REQUIRED'),
  )
  const signIn = (key: string) => api['auth.sso.login']({ body: { ssoTicket: again.ssoTicket, authKey: key, device } })
  await expect(signIn(random())).rejects.toEqual(refusedWith('INVALID_CREDENTIALS'))
  await signIn(authKey)
  await expect(signIn(authKey)).rejects.toEqual(refusedWith('SSO_INVALID'))

  unverify()
  expect(await signOn(api, 'eve')).toMatchObject({ code: '' })
})
