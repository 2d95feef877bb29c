import { readdir, readFile, stat } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { z } from 'zod'
import { pathOf } from '#contract/api/route'
import { httpRoutes } from '#contract/api/routes'
import { ErrorBody } from '#contract/api/values'
import { toB64U } from '#core-model/bytes'
import { signMembership } from '#crypto/member-keys'
import { createApiClient } from '#sync/client/api-client'
import { DAY_MS } from '#core-model/expiry'
import { crypto } from '../test/profile/profile.ts'
import { type Person, signInAgain, signUp, startAccountServer } from '../test/servers/account-server.ts'
import { sampleOf } from '../test/servers/api-samples.ts'
import { codeOf, createSignedTeam } from '../test/servers/signed-team.ts'
import { temporaryFolder } from '../test/system/folder.ts'
import { LIMITS, readConfig } from './config.ts'
import { startServer } from './server.ts'

test('a person signs up, and signs in on another device', async () => {
  const server = await startAccountServer()
  const ada = await signUp(server, 'Ada')
  const again = await signInAgain(server, { ...ada, email: 'ADA@example.com' })
  expect(await again.api['vaults.list']()).toMatchObject([
    { id: ada.vault.id, kind: 'personal', permission: 'owner', keyVersion: 1, loggingEnabled: true, keys: [{}] },
  ])
  await server.restart()
  expect(await ada.api['vaults.list']()).toHaveLength(1)

  await expect(signUp(server, 'ada')).rejects.toMatchObject({ code: 'CONFLICT', details: { status: 409 } })
  const database = await readFile(join(server.data, 'velmarch.db'), 'latin1')
  for (const secret of [ada.token, ada.authKey]) expect(database.includes(secret)).toBe(false)
  for (const name of await readdir(server.data))
    expect((await stat(join(server.data, name))).mode & 0o777, name).toBe(0o600)
})

test('nobody can find out who has an account, or guess a password', async () => {
  const server = await startAccountServer()
  const ada = await signUp(server, 'ada')
  const api = createApiClient({ baseUrl: server.url })
  const kdfOf = async (email: string) => (await api['auth.prelogin']({ body: { email } })).kdf
  const unknown = await kdfOf('bob@example.com')
  expect(await kdfOf('Bob@example.com')).toEqual(unknown)
  expect(await kdfOf('eve@example.com')).not.toEqual(unknown)
  expect({ ...unknown, salt: '' }).toEqual({ ...(await kdfOf(ada.email)), salt: '' })

  const signIn = (email: string, authKey = 'wrong') =>
    api['auth.login']({ body: { email, authKey, device: ada.device } }).then(
      () => 'in',
      ({ code, message }) => `${code} ${message}`,
    )
  expect(await signIn(ada.email)).toBe(await signIn('bob@example.com'))
  for (let tries = 1; tries < LIMITS.failedProof.max; tries++) await signIn(ada.email)
  expect(await signIn(ada.email, ada.authKey)).toMatch('RATE_LIMITED')
  await ada.api['auth.stepUp']({ body: { authKey: ada.authKey } })
  server.advance(LIMITS.failedProof.withinMs)
  expect(await signIn(ada.email, ada.authKey)).toBe('in')
})

test.each([
  ['nested', 'sync/push', '['.repeat(10_000_000), 'The body is nested too deeply'],
  ['with a long list', 'teams', `{"name":"","vault":{"keys":[${'1,'.repeat(400_000)}1]}}`, 'name'],
  [
    'with a long record',
    'sync/pull',
    `{"cursors":{${Array.from(Array(90_000).keys(), (at) => `"${at}":1`).join()}}}`,
    'cursors',
  ],
])('a body that would take seconds to read is refused, in few words: %s', async (_, path, body, reason) => {
  const server = await startAccountServer()
  const { token } = await signUp(server, 'ada')
  const headers = { authorization: `Bearer ${token}`, 'content-type': 'application/json' }
  const answer = await fetch(`${server.url}/api/v1/${path}`, { method: 'POST', headers, body })
  const { message } = ErrorBody.parse(await answer.json())
  expect([answer.status, message]).toEqual([400, expect.stringContaining(reason)])
  expect(message.length).toBeLessThan(200)
})

test('whoever guesses from many networks gets few tries in each, and keeps the owner out of none', async () => {
  const server = await startAccountServer()
  const ada = await signUp(server, 'ada')
  await ada.api['account.get']()
  const signIn = (from: string, authKey = 'wrong', email = ada.email) => {
    const headers = { 'content-type': 'application/json', 'x-forwarded-for': from }
    const body = JSON.stringify({ email, authKey, device: ada.device })
    return fetch(`${server.url}/api/v1/auth/login`, { method: 'POST', headers, body }).then(({ status }) => status)
  }
  for (const email of [ada.email, 'unknown@example.com']) {
    for (let guess = 0; guess < LIMITS.failedProofByAnybody.max; guess++)
      expect(await signIn(`2001:db8:0:${guess}::1`, 'wrong', email)).toBe(401)
    // Another network of the same site.
    expect(await signIn('2001:db8:0:ffff::1', 'wrong', email)).toBe(429)
    for (let guess = 0; guess < LIMITS.failedProofByStranger.max; guess++)
      expect(await signIn('192.0.2.1', 'wrong', email)).toBe(401)
    expect(await signIn('192.0.2.1', 'wrong', email)).toBe(429)
  }
  expect(await signIn('192.0.2.1', ada.authKey)).toBe(429)
  expect(await signIn('192.0.2.2', ada.authKey)).toBe(200)
  expect(await signIn('127.0.0.1', ada.authKey)).toBe(200)
})

test('a server for invited people accepts the first account, and those with the link of their invitation, who are in the team then', async () => {
  const server = await startAccountServer({ signup: 'invited' })
  const ada = await signUp(server, 'ada')
  const { teamId } = await createSignedTeam(ada)
  const invite = { params: { id: teamId }, body: { email: 'bob@example.com' } }
  const { token } = await ada.api['teams.invites.create'](invite)
  for (const [name, given] of [['bob'], ['bob', 'guessed'], ['eve', token]] as const)
    await expect(signUp(server, name, given)).rejects.toMatchObject({ code: 'FORBIDDEN' })
  const bob = await signUp(server, 'bob', token)
  expect(await bob.api['teams.list']()).toMatchObject([{ id: teamId }])

  // Whoever proves to be a member needs no invitation, as after a restore. Here, the account exists.
  const sign = ({ signSk }: Person['userKeys']) => toB64U(signMembership(crypto, teamId, ada.userId, signSk))
  const claim = ({ boxPk, signPk }: Person['userKeys'], signature: string) => {
    const keys = { boxPk: toB64U(boxPk), signPk: toB64U(signPk) }
    return codeOf(
      signUp(server, 'new', undefined, undefined, {
        ...keys,
        userId: ada.userId,
        memberships: [{ teamId, signature }],
      }),
    )
  }
  const [own, others] = [ada.userKeys, bob.userKeys]
  const codes = [await claim(own, sign(own)), await claim(own, sign(others)), await claim(others, sign(others))]
  expect(codes).toEqual(['CONFLICT', 'FORBIDDEN', 'FORBIDDEN'])
  expect(await claim(own, 'A')).toBe('FORBIDDEN')
})

test('a handle never goes to another account, not even after its own was deleted', async () => {
  const server = await startAccountServer()
  const [ada, bob, eve] = await Promise.all(['ada', 'bob', 'eve'].map((name) => signUp(server, name)))
  const take = ({ api, authKey }: Person, handle: string) => codeOf(api['account.patch']({ body: { handle, authKey } }))
  for (const handle of ['root', 'ada', 'root', 'ada']) expect(await take(ada!, handle)).toBe('ok')
  expect(await take(bob!, 'bob')).toBe('ok')
  await bob!.api['account.delete']({ body: { authKey: bob!.authKey } })
  server.advance(31 * DAY_MS)
  server.sweepOld()
  for (const handle of ['root', 'ada', 'bob']) expect(await take(eve!, handle)).toBe('CONFLICT')
})

test('the number of accounts that an address may create can be set', async () => {
  const { limits } = readConfig({ VELMARCH_SERVER_SIGNUPS_PER_HOUR: '1' })
  const server = await startAccountServer({ limits })
  await signUp(server, 'ada')
  await expect(signUp(server, 'bob')).rejects.toMatchObject({ code: 'RATE_LIMITED' })
  expect(() => readConfig({ VELMARCH_SERVER_SIGNUPS_PER_HOUR: 'many' })).toThrow('SIGNUPS_PER_HOUR')
})

test.each([
  [{ URL: 'https://example.com/velmarch' }, 'without a path'],
  [{ URL: 'sync.example.com' }, 'URL must be a web address'],
  [{ SMTP: 'mail.example.com', MAIL_FROM: 'velmarch@example.com' }, 'SMTP must be like'],
  [{ SMTP: 'smtps://ada:12#34@mail.example.com', MAIL_FROM: 'velmarch@example.com' }, '%23'],
  [{ SMTP: 'smtps://mail.example.com', MAIL_FROM: 'Velmarch' }, 'MAIL_FROM'],
  [{ AI_URL: 'ai.example.com', AI_MODEL: 'large' }, 'AI_URL'],
])('a setting that cannot work is refused at the start: %o', (settings, reason) => {
  const named = Object.entries(settings).map(([name, value]) => [`VELMARCH_SERVER_${name}`, value])
  expect(() => readConfig(Object.fromEntries(named))).toThrow(reason)
})

test('a device was last seen at its last request, whatever happened to the server since', async () => {
  const server = await startAccountServer()
  const ada = await signUp(server, 'ada')
  const other = await signInAgain(server, ada)
  server.advance(DAY_MS)
  await other.api['account.get']()
  const seenAt = server.now()
  await server.restart()
  server.advance(DAY_MS)
  const devices = await ada.api['devices.list']()
  const ages = devices.map(({ lastSeenAt }) => Math.round((seenAt - lastSeenAt) / DAY_MS))
  expect(ages.toSorted((a, b) => a - b)).toEqual([-1, 0])
})

test('every route exists, and requires a session if it needs one', async () => {
  const server = await startAccountServer({ limits: { ...LIMITS, anonymousCall: { max: 1000, withinMs: DAY_MS } } })
  for (const [id, route] of httpRoutes) {
    const params = route.params instanceof z.ZodType ? sampleOf(route.params) : {}
    const path = pathOf(route).replace(/:(\w+)/g, (_, name) =>
      encodeURIComponent(String(Reflect.get(Object(params), name))),
    )
    const answer = await fetch(server.url + path, { method: route.method })
    expect(answer.status === 401, id).toBe(route.auth === 'user')
    expect(await answer.text(), id).not.toContain('There is no such address')
  }
  // As monitors ask.
  expect((await fetch(server.url, { method: 'HEAD' })).status).toBe(200)
})

test('requests that are too long, malformed or too frequent have error codes of their own', async () => {
  const server = await startAccountServer()
  const post = async (body: string, from = '1.1.1.1') => {
    const headers = { 'content-type': 'application/json', 'x-forwarded-for': `forged, ${from}` }
    const answer = await fetch(`${server.url}/api/v1/auth/prelogin`, { method: 'POST', headers, body })
    return [answer.status, ((await answer.json()) as { code: string }).code]
  }
  expect(await post('{"email"')).toEqual([400, 'VALIDATION'])
  expect(await post('{"email":"ada"}')).toEqual([400, 'VALIDATION'])
  expect(await post(JSON.stringify({ email: 'a'.repeat(65 * 1024) }))).toEqual([413, 'TOO_LARGE'])
  for (let calls = 3; calls < LIMITS.anonymousCall.max; calls++) await post('{}')
  expect(await post('{}')).toEqual([429, 'RATE_LIMITED'])
  expect(await post('{}', '2.2.2.2')).toEqual([400, 'VALIDATION'])
})

test('a server whose port is taken names the setting for another one', async () => {
  const { config } = await startAccountServer()
  await expect(startServer({ ...config, data: temporaryFolder() })).rejects.toThrow('VELMARCH_SERVER_PORT')
})
