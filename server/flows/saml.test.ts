/*
 * Runs team sign-in through SAML from end to end, against a started account server and with
 * samlify playing the identity provider. A sign-in passes through the helpers in a fixed order:
 * `start` yields the state and request ID, `answerOf` has the provider sign an answer to that ID,
 * `post` delivers it and returns a code, and `signInWith` trades the code for a session. The tests
 * start a server each, but steps within a test share its rate limits and settings, so their order
 * matters.
 */
import { hash, randomBytes } from 'node:crypto'
import { inflateRawSync } from 'node:zlib'
import { IdentityProvider, ServiceProvider, setSchemaValidator } from 'samlify'
import { expect, test } from 'vitest'
import { pathOf } from '#contract/api/route'
import { routes } from '#contract/api/routes'
import { newId } from '#core-model/ids'
import { createApiClient } from '#sync/client/api-client'
import {
  type Person,
  signInAgain,
  signUp,
  startAccountServer,
  type TestServer,
} from '../../test/servers/account-server.ts'
import { LIMITS } from '../config.ts'
import { selfSigned } from '../../test/servers/certificate.ts'
import { storeTeam } from '../../test/servers/stored-team.ts'

/**
 * The expected details sit one level down, in `details.details` of the error. Without the second
 * argument only the code is compared.
 */
const refusedWith = (code: string, details?: object) =>
  expect.objectContaining({ code, ...(details && { details: expect.objectContaining({ details }) }) })
/**
 * Nothing needs to listen here, because `post` reads the redirect's address without following it.
 */
const REDIRECT = 'http://127.0.0.1:9/callback'
const POST = 'urn:oasis:names:tc:SAML:2.0:bindings:HTTP-POST'
const BY_REDIRECT = 'urn:oasis:names:tc:SAML:2.0:bindings:HTTP-Redirect'

// samlify requires a schema validator, which these tests do not need.
setSchemaValidator({ validate: async () => 'valid' })

/**
 * Two providers of the same name share their entity ID and addresses, and differ only in what
 * `selfSigned` returns. The forger in the first test depends on this.
 */
function newProvider(name: string) {
  const { key: privateKey, certificate: signingCert } = selfSigned()
  const entityID = `https://${name}.example.com/metadata`
  return IdentityProvider({
    entityID,
    privateKey,
    signingCert,
    isAssertionEncrypted: false,
    requestSignatureAlgorithm: 'http://www.w3.org/2001/04/xmldsig-more#rsa-sha256',
    nameIDFormat: ['urn:oasis:names:tc:SAML:1.1:nameid-format:emailAddress'],
    singleSignOnService: [POST, BY_REDIRECT].map((Binding) => ({
      Binding,
      Location: `https://${name}.example.com/sso`,
    })),
  })
}
type Provider = ReturnType<typeof newProvider>

/** Starts a sign-in like a client. */
async function start(server: TestServer, organization: string) {
  const flowSecret = randomBytes(32).toString('base64url')
  // The server gets just the hash at the start. The secret itself is first shown in the exchange,
  // which ties the code to the client that began the sign-in.
  const clientBindingHash = hash('sha256', flowSecret, 'base64url')
  const api = createApiClient({ baseUrl: server.url })
  const started = await api['auth.saml.start']({ body: { organization, redirectUri: REDIRECT, clientBindingHash } })
  const request = new URL(started.authorizationUrl).searchParams.get('SAMLRequest')!
  // In the redirect binding the request is deflated without a header and then encoded as base64,
  // so both steps are undone here. The space before `ID` keeps the pattern from matching the end
  // of a longer attribute name.
  const [, requestId] = / ID="([^"]+)"/.exec(inflateRawSync(Buffer.from(request, 'base64')).toString())!
  return { ...started, flowSecret, requestId: requestId! }
}

/** The response that the provider makes the browser post. */
async function answerOf(server: TestServer, teamId: string, provider: Provider, requestId: string, email: string) {
  // The server's own metadata supplies the entity ID and the address that the answer must be made
  // out to.
  const metadata = await (await fetch(`${server.url}/saml/${teamId}/metadata`)).text()
  // Imitates the part of a parsed request that gives samlify the ID to answer, so a test can also
  // pass the ID of a different request.
  const request = { extract: { request: { id: requestId } } }
  const { context } = await provider.createLoginResponse(ServiceProvider({ metadata }), request, 'post', { email })
  return String(context)
}

/** Posts a response, and returns the code in the redirect. */
async function post(server: TestServer, teamId: string, state: string, answer: string, from = '192.0.2.1') {
  const response = await fetch(`${server.url}/saml/${teamId}/acs`, {
    method: 'POST',
    redirect: 'manual',
    headers: { 'x-forwarded-for': from },
    body: new URLSearchParams({ RelayState: state, SAMLResponse: answer }),
  })
  const next = response.headers.get('location')
  // There are three outcomes: 'expired' if the server does not redirect, null if it redirects
  // without a code, which is how a refused answer shows, and the code itself on success.
  return next === null ? 'expired' : new URL(next).searchParams.get('code')
}

/** Returns the API of the new session. */
async function signInWith(
  server: TestServer,
  { email, authKey, device }: Person,
  body: { state: string; code: string; flowSecret: string },
) {
  const api = createApiClient({ baseUrl: server.url })
  const { ssoTicket, ...told } = await api['auth.saml.exchange']({ body })
  expect(told).toMatchObject({ email, accountExists: true })
  // The ticket alone does not open a session: the login also needs the key that belongs to the
  // account's password.
  const { token } = await api['auth.sso.login']({ body: { ssoTicket, authKey, device } })
  return createApiClient({ baseUrl: server.url, getToken: () => token })
}

test("a team's members sign in through its identity provider, and through nothing else once it is required", async () => {
  const server = await startAccountServer()
  const [ada, bob, eve] = await Promise.all(['ada', 'bob', 'eve'].map((name) => signUp(server, name)))
  const { teamId } = storeTeam(server, ada!, [{ person: bob! }])
  const { teamId: other } = storeTeam(server, eve!, [])
  // Both claim to be the same provider, but only the first one's certificate is registered, so the
  // forger's signatures do not match it.
  const [provider, forger] = [newProvider('idp'), newProvider('idp')]
  const params = { id: teamId }
  const body = { organization: 'ops', metadataXml: provider.getMetadata(), requireSso: true }
  const { config } = await ada!.api['teams.saml.put']({ params, body })
  expect(config).toMatchObject({
    idpEntityId: 'https://idp.example.com/metadata',
    certFingerprints: [expect.any(String)],
  })
  // The clash is about the name 'ops'. The next test registers one provider's metadata for two
  // teams under different names, and that is accepted.
  await expect(eve!.api['teams.saml.put']({ params: { id: other }, body })).rejects.toEqual(refusedWith('CONFLICT'))

  const signIn = ({ email, authKey, device }: Person) =>
    createApiClient({ baseUrl: server.url })['auth.login']({ body: { email, authKey, device } })
  await signInAgain(server, ada!)
  // He had signed in before.
  expect(await bob!.api['teams.get']({ params })).toMatchObject({ closedBy: 'SSO_REQUIRED' })
  // Bob's key is right, yet the password alone no longer signs him in. The refusal names the
  // organization through which he can.
  await expect(signIn(bob!)).rejects.toEqual(refusedWith('SSO_REQUIRED', { organizations: ['ops'] }))

  const { state, flowSecret, requestId, teamName } = await start(server, 'ops')
  expect(teamName).toBe('Ops')
  const answer = await answerOf(server, teamId, provider, requestId, bob!.email)
  const code = await post(server, teamId, state, answer)
  const session = await signInWith(server, bob!, { state, code: code!, flowSecret })
  expect(await session['auth.session.get']()).toMatchObject({ factor: 'saml' })
  // A team's provider does not verify addresses: `linkIdentity` sets the flag only for identities
  // of kind 'sso'.
  expect(await session['account.get']()).toMatchObject({ emailVerified: false })
  expect(await session['teams.get']({ params })).not.toHaveProperty('closedBy')

  // Each of these would sign somebody in as another person.
  expect(await post(server, teamId, state, answer)).toBe('expired')
  // Each call starts a sign-in of its own, so a refusal cannot come from a state that was used
  // before. `change` edits the XML after it has been signed, and `id` makes the answer name a
  // request other than the one just started.
  const refused = async (by: Provider, email: string, change = (text: string) => text, id?: string) => {
    const next = await start(server, 'ops')
    const made = await answerOf(server, teamId, by, id ?? next.requestId, email)
    const changed = Buffer.from(change(Buffer.from(made, 'base64').toString())).toString('base64')
    return post(server, teamId, next.state, changed)
  }
  // The control: with nothing altered the same steps yield a code, so the nulls below are due to
  // what each call changes.
  expect(await refused(provider, bob!.email)).toEqual(expect.any(String))
  expect(await refused(forger, bob!.email)).toBeNull()
  // The signature is good, but Eve is neither a member of this team nor invited to it.
  expect(await refused(provider, eve!.email)).toBeNull()
  // `requestId` belongs to the first sign-in, while the state belongs to a new one, so the two do
  // not fit together.
  expect(await refused(provider, bob!.email, undefined, requestId)).toBeNull()
  // The provider signs Bob's address, and the text is changed to Ada's afterwards, so the
  // signature no longer covers what the answer says.
  expect(await refused(provider, 'bob@example.com', (xml) => xml.replaceAll('bob@', 'ada@'))).toBeNull()
  // `$&` puts the matched text back, so the assertion stays and merely gets 3000 empty elements in
  // front of it.
  expect(
    await refused(provider, bob!.email, (xml) => xml.replace('<saml:Assertion', `${'<a/>'.repeat(3000)}$&`)),
  ).toBeNull()

  // Sends `max - 2` more forged answers, on top of those refused above, to use up what this
  // address may send.
  for (let forged = 2; forged < LIMITS.forgedAnswer.max; forged++) await refused(forger, bob!.email)
  // A sound answer from the same address is now refused as well, and looks like any other refusal.
  expect(await refused(provider, bob!.email)).toBeNull()
  const elsewhere = await start(server, 'ops')
  const honest = await answerOf(server, teamId, provider, elsewhere.requestId, bob!.email)
  // The limit does not lock out the team: an honest answer from a second address still gets a
  // code.
  expect(await post(server, teamId, elsewhere.state, honest, '192.0.2.2')).toEqual(expect.any(String))

  // The recovery kit still sets a new password, but does not bypass the provider.
  const api = createApiClient({ baseUrl: server.url })
  const { authKey, device } = bob!
  const recoveryAuthKey = randomBytes(32).toString('base64url')
  // The recovery key is stored through the session that Bob opened at the provider, since his
  // password cannot open one at this point.
  await session['account.recovery.put']({ body: { authKey, recoveryAuthKey, wrappedKek: 'kek' } })
  const proof = { email: bob!.email, recoveryAuthKey }
  const { kdf, personalVaultKeys } = await api['auth.recover.start']({ body: proof })
  const fresh = { newAuthKey: randomBytes(32).toString('base64url'), newKdf: kdf, newWrappedUserKeys: 'keys' }
  // The request is refused and still has an effect: `passwordReset` tells the client that the new
  // password counts, although it gets no session.
  await expect(
    api['auth.recover.complete']({ body: { ...proof, ...fresh, personalVaultKeys, wrappedKek: 'kek', device } }),
  ).rejects.toEqual(refusedWith('SSO_REQUIRED', { organizations: ['ops'], passwordReset: true }))
  // The code was SSO_REQUIRED for this key before. INVALID_CREDENTIALS now shows that the old
  // password has really been replaced.
  await expect(signIn(bob!)).rejects.toEqual(refusedWith('INVALID_CREDENTIALS'))

  await ada!.api['teams.saml.delete']({ params, body: {} })
  // Without the provider the password is enough again, and it is the one set during recovery.
  await signIn({ ...bob!, authKey: fresh.newAuthKey })
  await expect(start(server, 'ops')).rejects.toEqual(refusedWith('SSO_NOT_CONFIGURED'))
})

// Bob belongs to both teams, and both name the same provider. What opens a team is the team
// through which he signed in, not the provider's entity ID or certificate.
test("a provider that a member has set up for another team does not open this team's vaults", async () => {
  const server = await startAccountServer()
  const [ada, bob, second] = await Promise.all(['ada', 'bob', 'second'].map((name) => signUp(server, name)))
  const teams = [storeTeam(server, ada!, [{ person: bob! }]), storeTeam(server, second!, [{ person: bob! }])]
  const [ops, own] = teams.map(({ teamId }) => ({ id: teamId }))
  const provider = newProvider('idp')
  const settings = { metadataXml: provider.getMetadata(), requireSso: true }
  await ada!.api['teams.saml.put']({ params: ops!, body: { ...settings, organization: 'ops' } })
  await second!.api['teams.saml.put']({ params: own!, body: { ...settings, organization: 'own' } })

  const { state, flowSecret, requestId } = await start(server, 'own')
  const code = await post(server, own!.id, state, await answerOf(server, own!.id, provider, requestId, bob!.email))
  const session = await signInWith(server, bob!, { state, code: code!, flowSecret })
  expect(await session['teams.get']({ params: own! })).not.toHaveProperty('closedBy')
  // The session carries the ID of the team 'own' as its provider, so 'ops' stays closed although
  // it requires an identical provider.
  expect(await session['teams.get']({ params: ops! })).toMatchObject({ closedBy: 'SSO_REQUIRED' })
})

test("whoever is invited and signs up through the team's provider is in the team", async () => {
  const server = await startAccountServer()
  const ada = await signUp(server, 'ada')
  const { teamId } = storeTeam(server, ada, [])
  const provider = newProvider('idp')
  const params = { id: teamId }
  const settings = { organization: 'ops', metadataXml: provider.getMetadata(), requireSso: true }
  await ada.api['teams.saml.put']({ params, body: settings })
  const email = 'new@example.com'
  // The invitation has to exist before the answer is posted, because the server refuses a
  // provider's word about anybody who is neither a member nor invited.
  await ada.api['teams.invites.create']({ params, body: { email } })

  const { state, flowSecret, requestId } = await start(server, 'ops')
  const code = await post(server, teamId, state, await answerOf(server, teamId, provider, requestId, email))
  const api = createApiClient({ baseUrl: server.url })
  const { ssoTicket } = await api['auth.saml.exchange']({ body: { state, code: code!, flowSecret } })
  const { kdf } = await api['auth.prelogin']({ body: { email } })
  const random = () => randomBytes(32).toString('base64url')
  const userId = newId()
  // The email must equal the one in the ticket apart from case, or the sign-up is refused.
  await api['auth.sso.signup']({
    body: {
      userId,
      email,
      name: 'New',
      authKey: random(),
      kdf,
      device: { id: newId(), name: 'laptop', platform: 'linux' },
      ssoTicket,
      boxPk: random(),
      signPk: random(),
      wrappedUserKeys: random(),
      personalVault: { id: newId(), encName: random(), wrappedKey: random() },
    },
  })
  // Nobody accepted the invitation in a separate step: signing up through the team's provider was
  // enough to join.
  const { members } = await ada.api['teams.get']({ params })
  expect(members).toContainEqual(expect.objectContaining({ userId }))
})

test('metadata that would keep the server busy is refused', async () => {
  const server = await startAccountServer()
  const eve = await signUp(server, 'eve')
  const { teamId: id } = storeTeam(server, eve, [])
  // 20,000 nested elements, each declaring a namespace again. That is only 380,000 characters, so
  // the depth and the declarations matter here rather than the size.
  const metadataXml = '<a xmlns:b="b">'.repeat(20_000) + '</a>'.repeat(20_000)
  const body = { organization: 'evil', metadataXml, requireSso: false }
  await expect(eve.api['teams.saml.put']({ params: { id }, body })).rejects.toMatchObject({
    message: 'The metadata is too complex',
  })
})

// Eve controls the provider and can invite Ada, so she obtains a ticket for Ada's account without
// Ada doing anything. What remains is the password, and guesses at it must stay limited.
test("a team's provider cannot speed up the guessing of a password", async () => {
  const server = await startAccountServer()
  const [ada, eve] = [await signUp(server, 'ada'), await signUp(server, 'eve')]
  const { teamId } = storeTeam(server, eve, [])
  const provider = newProvider('idp')
  const params = { id: teamId }
  const body = { organization: 'evil', metadataXml: provider.getMetadata(), requireSso: false }
  await eve.api['teams.saml.put']({ params, body })
  // Ada is asked nothing.
  await eve.api['teams.invites.create']({ params, body: { email: ada.email } })
  const { state, flowSecret, requestId } = await start(server, 'evil')
  const code = await post(server, teamId, state, await answerOf(server, teamId, provider, requestId, ada.email))
  const api = createApiClient({ baseUrl: server.url })
  // One ticket serves for all guesses below, because it is spent only when a login succeeds.
  const { ssoTicket } = await api['auth.saml.exchange']({ body: { state, code: code!, flowSecret } })

  // Uses `fetch` directly to choose the forwarded address of each guess and to read the bare
  // status.
  const guess = async (from: string) => {
    const headers = { 'content-type': 'application/json', 'x-forwarded-for': from }
    const wrong = JSON.stringify({ ssoTicket, authKey: 'wrong', device: eve.device })
    const address = server.url + pathOf(routes['auth.sso.login'])
    return (await fetch(address, { method: 'POST', headers, body: wrong })).status
  }
  // Spreads the guesses over different addresses, one for each, until the limit that counts
  // everybody's failures is reached.
  for (let count = 0; count < LIMITS.failedProofByAnybody.max; count++)
    expect(await guess(`192.0.2.${count}`)).toBe(401)
  // A ticket from a team's provider does not make an address a known network, so this one gets the
  // allowance of a stranger: `max` guesses are answered with 401 and the next with 429.
  for (let count = 0; count < LIMITS.failedProofByStranger.max; count++) expect(await guess('192.0.2.99')).toBe(401)
  expect(await guess('192.0.2.99')).toBe(429)
})
