import { once } from 'node:events'
import { expect, test } from 'vitest'
import { WebSocket } from 'ws'
import { DAY_MS } from '#core-model/expiry'
import { newId } from '#core-model/ids'
import { createApiClient } from '#sync/client/api-client'
import {
  connectLive,
  openSocket,
  type Person,
  signInAgain,
  signUp,
  startAccountServer,
} from '../../test/servers/account-server.ts'
import { startMailServer } from '../../test/servers/mail-server.ts'

const change = ({ vault }: Person, type: 'host' | 'command_history' = 'host') => ({
  id: newId(),
  vaultId: vault.id,
  type,
  baseRevision: '0',
  keyVersion: 1,
  deleted: false,
  data: 'c2VhbGVk',
})

test("a push is reported to the account's other devices and to nobody else, unless it only has history", async () => {
  const server = await startAccountServer()
  const ada = await signUp(server, 'ada')
  const [other, bob] = [await signInAgain(server, ada), await signUp(server, 'bob')]
  const sockets = await Promise.all([ada, other, bob].map((person) => connectLive(server, person)))
  const push = (person: Person, type?: 'command_history') =>
    person.api['sync.push']({ body: { idempotencyKey: newId(), changes: [change(person, type)] } })
  await push(ada, 'command_history')
  await push(ada)
  await push(bob)
  await push(other)
  // Each is told about the other's push. A message about its own push would have arrived first.
  const news = { type: 'changed', vaultIds: [ada.vault.id] }
  await expect.poll(() => sockets.map(({ heard }) => heard)).toEqual([[news], [news], []])
})

test('a ticket opens one socket, and expires', async () => {
  const server = await startAccountServer()
  const ada = await signUp(server, 'ada')
  const { ticket } = await ada.api['ws.ticket']({ body: {} })
  await openSocket(server, '/ws', { ticket })
  await expect(openSocket(server, '/ws', { ticket })).rejects.toThrow()
  const late = await ada.api['ws.ticket']({ body: {} })
  server.advance(30_000)
  await expect(openSocket(server, '/ws', late as unknown as Record<string, string>)).rejects.toThrow()
  await expect(openSocket(server, '/ws', { token: ada.token })).rejects.toThrow()
  await expect(createApiClient({ baseUrl: server.url })['ws.ticket']({ body: {} })).rejects.toMatchObject({
    code: 'UNAUTHORIZED',
  })
})

test('a guest receives nothing of a shared session before the host admits them', async () => {
  const server = await startAccountServer()
  const [ada, bob, eve] = [await signUp(server, 'ada'), await signUp(server, 'bob'), await signUp(server, 'eve')]
  const path = `/relay/${newId()}`
  const frame = (from: string, seq: number) => ({ t: 'frame', seq, from, epoch: 'e', data: 'ZA' })
  const personOf = ({ userId, email }: Person) => ({ userId, name: email.split('@')[0], email })

  await expect(connectLive(server, bob, path)).rejects.toThrow()
  const host = await connectLive(server, ada, path, { role: 'host', readOnly: '0' })
  await expect(connectLive(server, eve, path, { role: 'host' })).rejects.toThrow()
  const [guest, denied] = [await connectLive(server, bob, path), await connectLive(server, eve, path)]
  await expect.poll(() => host.heard.length).toBe(2)

  host.say(frame(ada.userId, 0))
  host.say({ t: 'deny', userId: eve.userId })
  host.say({ t: 'admit', userId: bob.userId })
  host.say(frame(ada.userId, 1))
  await expect.poll(() => guest.heard).toHaveLength(3)
  expect(guest.heard).toEqual([{ t: 'join', ...personOf(ada) }, { t: 'join', ...personOf(bob) }, frame(ada.userId, 1)])
  await denied.closed
  expect(denied.heard).toEqual([])

  // A message with somebody else's id is ignored.
  guest.say(frame(ada.userId, 0))
  guest.say({ t: 'control-request', userId: eve.userId })
  guest.say(frame(bob.userId, 0))
  // Eve's socket may close only after the frame has arrived.
  await expect.poll(() => host.heard).toHaveLength(5)
  expect(host.heard).toContainEqual(frame(bob.userId, 0))
  const told = host.heard.map(({ t }) => String(t)).toSorted()
  expect(told).toEqual(['admit-request', 'admit-request', 'frame', 'join', 'leave'])

  host.close()
  expect(await guest.closed).toBe(4000)
  expect(guest.heard.at(-1)).toEqual({ t: 'end' })
  await expect(connectLive(server, bob, path)).rejects.toThrow()
})

test('the host does not see an address that a guest could have verified, but has not', async () => {
  const { mails, smtp } = await startMailServer()
  const server = await startAccountServer({ mail: { smtp, from: 'velmarch@example.com' } })
  const [ada, eve] = [await signUp(server, 'ada'), await signUp(server, 'eve')]
  const { authKey, userId } = eve
  const email = 'boss@example.com'
  await eve.api['account.patch']({ body: { email, authKey } })
  const path = `/relay/${newId()}`
  const host = await connectLive(server, ada, path, { role: 'host', readOnly: '0' })
  await connectLive(server, eve, path)
  await expect.poll(() => host.heard).toEqual([{ t: 'admit-request', userId, name: 'eve' }])

  await eve.api['account.email.verify.start']({ body: {} })
  const [code] = /\d{6}(?=\.)/.exec(mails[0]!)!
  await eve.api['account.email.verify']({ body: { code } })
  await connectLive(server, eve, path)
  await expect.poll(() => host.heard.at(-1)).toEqual({ t: 'admit-request', userId, name: 'eve', email })
})

test('messages of guests in a read-only session are ignored, and its end closes their sockets', async () => {
  const server = await startAccountServer()
  const [ada, bob] = [await signUp(server, 'ada'), await signUp(server, 'bob')]
  const path = `/relay/${newId()}`
  const host = await connectLive(server, ada, path, {
    role: 'host',
    readOnly: '1',
    expires: String(server.now() + DAY_MS),
  })
  const guest = await connectLive(server, bob, path)
  host.say({ t: 'admit', userId: bob.userId })
  await expect.poll(() => guest.heard).toHaveLength(2)
  guest.say({ t: 'control-request', userId: bob.userId })
  guest.close()
  await expect.poll(() => host.heard.map(({ t }) => t)).toEqual(['admit-request', 'join', 'leave'])

  const late = await connectLive(server, bob, path)
  server.advance(DAY_MS)
  server.sweep()
  expect(await Promise.all([host.closed, late.closed])).toEqual([4010, 4010])
})

test('a guest who sends more than the host can read is slowed down, and the session goes on', async () => {
  const server = await startAccountServer()
  const [ada, bob] = [await signUp(server, 'ada'), await signUp(server, 'bob')]
  const path = `/relay/${newId()}`
  const { ticket } = await ada.api['ws.ticket']({ body: {} })
  const query = new URLSearchParams({ ticket: ticket!, role: 'host', readOnly: '0' })
  const host = new WebSocket(`${server.url.replace('http', 'ws')}/api/v1${path}?${query.toString()}`)
  const heard: unknown[] = []
  host.on('message', (data: Buffer) => heard.push(JSON.parse(data.toString()).seq))
  await once(host, 'open')
  const guest = await connectLive(server, bob, path)
  host.send(JSON.stringify({ t: 'admit', userId: bob.userId }))
  await expect.poll(() => guest.heard).toHaveLength(2)

  host.pause()
  const frames = Array.from({ length: 12 }, (_, seq) => seq)
  for (const seq of frames) guest.say({ t: 'frame', seq, from: bob.userId, epoch: 'e', data: 'A'.repeat(3_000_000) })
  // The server keeps serving other requests.
  for (let count = 0; count < 30; count++) await bob.api['ws.ticket']({ body: {} })
  host.resume()
  await expect.poll(() => heard.filter((seq) => seq !== undefined)).toEqual(frames)
  host.close()
  expect(await guest.closed).toBe(4000)
})
