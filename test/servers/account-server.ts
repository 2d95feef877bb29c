/*
 * Runs the account server inside the test's process and creates people who use it through the real
 * API. startAccountServer owns the port, the data folder and a clock that can be moved, all of
 * which outlast a restart. signUp makes the keys locally and sends the server the public and
 * wrapped ones, and the resulting Person carries what later calls need: token, client and
 * unwrapped keys. Live connections start from such a Person, whose client fetches the ticket for
 * the socket.
 */
import { join } from 'node:path'
import { DatabaseSync } from 'node:sqlite'
import { onTestFinished } from 'vitest'
import type { SignupBody } from '#contract/api/account'
import { DAY_MS } from '#core-model/expiry'
import { newId } from '#core-model/ids'
import { toB64U } from '#core-model/bytes'
import { KDF_MODERATE, newKdfParams } from '#crypto/kdf'
import { createUserKeys, createVaultKey, type UserKeys, wrapUserKeys, wrapVaultKey } from '#crypto/keys'
import { publicKeyFingerprint, signEarlierKeys } from '#crypto/member-keys'
import { createSodiumProvider } from '#crypto/sodium'
import { type ApiClient, createApiClient } from '#sync/client/api-client'
import { sealVaultName } from '#sync/client/vault-name'
import { readConfig, type ServerConfig } from '../../server/config.ts'
import { startServer } from '../../server/server.ts'
import { temporaryFolder } from '../system/folder.ts'
import { backUpData } from './account-server-process.ts'
import { freePort } from './servers.ts'

/** Runs the real account server with its own data and clock. Stopped after the test. */
export async function startAccountServer(settings: Partial<ServerConfig> = {}) {
  const data = temporaryFolder()
  const port = await freePort()
  // The given settings come last and override what was read from the environment values, without
  // passing through readConfig.
  const config = { ...readConfig({ VELMARCH_SERVER_PORT: String(port), VELMARCH_SERVER_DATA: data }), ...settings }
  // The offset lives outside the server, which calls now for the time. So advance works on a
  // running server, and the offset survives a restart.
  let ahead = 0
  const now = () => Date.now() + ahead
  const start = () => startServer(config, now)
  let server = await start()
  // Looks up the variable when the test ends, so it closes the server of the latest restart and
  // not the first one.
  onTestFinished(() => server.close())
  // whileDown runs between closing and starting, when no server has the database open, so it may
  // replace the files. Port and config stay the same, so addresses and clients made earlier remain
  // usable.
  const restart = async (whileDown = () => {}) => {
    await server.close()
    whileDown()
    server = await start()
    // Connections that were closed with the server are only noticed when next used.
    while (!(await fetch(`${config.url}/healthz`).catch(() => null))?.ok);
  }

  return {
    url: config.url,
    config,
    data,
    now,
    /** Changes only the server's clock. */
    advance: (ms: number) => void (ahead += ms),
    sweep: () => server.sweep(),
    /** Deletes what has become old. The server believes its clock once that has gone on for a day. */
    sweepOld: () => {
      // The sweeps lie a day apart on the server's clock. That day is not taken back: the clock
      // stays ahead for the rest of the test.
      server.sweep()
      ahead += DAY_MS
      server.sweep()
    },
    restart,
    /** Backs up the server's current state. Returns the function that restores it. */
    backUp: () => {
      // The copy is made at once, with the server running. Only the returned function stops the
      // server, to put the copy back.
      const restore = backUpData(data)
      return () => restart(restore)
    },
  }
}
export type TestServer = Awaited<ReturnType<typeof startAccountServer>>
/**
 * An address is enough to sign up or in, so a server in its own process can be used as well.
 */
type Served = Pick<TestServer, 'url'>

const crypto = await createSodiumProvider()

/** A signed-in account on one device, with real keys but without password hashing. */
export interface Person {
  userId: string
  email: string
  device: { id: string; name: string; platform: string }
  token: string
  api: ApiClient
  /**
   * Random here, where a real client would derive it from the password. signInAgain sends the same
   * value, so it has to be kept.
   */
  authKey: string
  /**
   * Wraps the user keys and the key of the personal vault. It is not sent to the server.
   */
  kek: Uint8Array
  userKeys: UserKeys
  vault: { id: string; key: Uint8Array }
}

/**
 * Without inviteToken and replacesAccount this is an ordinary signup. The claims are spread last
 * and can replace any member of the body, but the returned Person keeps the values generated here.
 */
export async function signUp(
  server: Served,
  name: string,
  inviteToken?: string,
  replacesAccount?: boolean,
  claims: Partial<SignupBody> = {},
): Promise<Person> {
  // The ids are chosen before the request, because wrapping the keys and sealing the vault's name
  // take them as input.
  const [userId, vaultId, key, kek] = [newId(), newId(), createVaultKey(crypto), crypto.randomBytes(32)]
  const userKeys = createUserKeys(crypto)
  const email = `${name}@example.com`
  const device = newDevice(name)
  const authKey = toB64U(crypto.randomBytes(32))
  const { token } = await createApiClient({ baseUrl: server.url })['auth.signup']({
    body: {
      userId,
      email,
      name,
      authKey,
      device,
      inviteToken,
      replacesAccount,
      kdf: newKdfParams(crypto, KDF_MODERATE),
      boxPk: toB64U(userKeys.boxPk),
      signPk: toB64U(userKeys.signPk),
      wrappedUserKeys: toB64U(wrapUserKeys(crypto, kek, userId, userKeys)),
      personalVault: {
        id: vaultId,
        encName: sealVaultName(crypto, key, 1, vaultId, 'Personal'),
        wrappedKey: toB64U(wrapVaultKey(crypto, kek, vaultId, 1, key)),
      },
      ...claims,
    },
  })
  const vault = { id: vaultId, key }
  return { userId, email, device, token, authKey, kek, userKeys, vault, api: clientOf(server, token) }
}

/** Signs the same person in on another device. */
export async function signInAgain(server: Served, person: Person): Promise<Person> {
  // Email and authKey identify the account, while the device gets a new id. Keys and vault are
  // shared with the given Person, whose own token and client are left as they are.
  const { email, authKey } = person
  const device = newDevice(`${person.device.name} 2`)
  const api = createApiClient({ baseUrl: server.url })
  const { token } = await api['auth.login']({ body: { email, authKey, device } })
  return { ...person, device, token, api: clientOf(server, token) }
}

/** Replaces the person's keys as after a reset of the account, without its other effects. */
export function withNewKeys({ data }: TestServer, person: Person): Person {
  const userKeys = createUserKeys(crypto)
  const database = new DatabaseSync(join(data, 'velmarch.db'))
  const keys = [toB64U(userKeys.boxPk), toB64U(userKeys.signPk)]
  const { userId } = person
  // Both pairs get a fingerprint, and the new signing key signs the earlier one, which links the
  // old keys to the new.
  const [earlier, now] = [person.userKeys, userKeys].map(({ boxPk, signPk }) => publicKeyFingerprint(boxPk, signPk))
  const signature = toB64U(signEarlierKeys(crypto, userId, earlier!, userKeys.signSk))
  // Has to run before the update: it copies the public keys that are still in the user's row,
  // which would otherwise already be the new ones.
  database
    .prepare('INSERT INTO earlier_keys SELECT id, ?, box_pk, sign_pk, ?, ? FROM users WHERE id = ?')
    .run(earlier!, now!, signature, userId)
  database.prepare('UPDATE users SET box_pk = ?, sign_pk = ? WHERE id = ?').run(...keys, userId)
  database.close()
  return { ...person, userKeys }
}

/** Opens a WebSocket of the person's session: the realtime channel, or a shared session. */
export async function connectLive(
  server: TestServer,
  person: Person,
  path = '/ws',
  query: Record<string, string> = {},
) {
  // The ticket travels in the query, since this WebSocket is opened with nothing but an address. A
  // ticket given in query replaces the fetched one.
  const { ticket } = await person.api['ws.ticket']({ body: {} })
  return openSocket(server, path, { ticket, ...query })
}

export function openSocket(server: TestServer, path: string, query: Record<string, string>) {
  const address = `${server.url.replace('http', 'ws')}/api/v1${path}?${new URLSearchParams(query).toString()}`
  const socket = new WebSocket(address)
  // Filled from before the socket opens, so no early message is lost. The caller gets this same
  // array, which goes on growing.
  const heard: { [name: string]: unknown }[] = []
  socket.addEventListener('message', ({ data }) => heard.push(JSON.parse(String(data))))
  const closed = new Promise<number>((resolve) => socket.addEventListener('close', ({ code }) => resolve(code)))
  return new Promise<{ heard: typeof heard; closed: typeof closed; say(message: object): void; close(): void }>(
    (resolve, reject) => {
      const say = (message: object) => socket.send(JSON.stringify(message))
      socket.addEventListener('open', () => resolve({ heard, closed, say, close: () => socket.close() }))
      // Matters only before the socket has opened. Once the promise is resolved, a later error
      // changes nothing, and the end shows in closed.
      socket.addEventListener('error', () => reject(new Error('refused')))
    },
  )
}

const newDevice = (name: string) => ({ id: newId(), name, platform: 'linux' })
const clientOf = ({ url }: Served, token: string) =>
  createApiClient({ baseUrl: url, getToken: () => token, client: 'velmarch-desktop/1.0.0' })
