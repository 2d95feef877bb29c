/*
 * Logs in to sshd servers through the core's RPC interface and checks which credentials get in,
 * what the person is asked and what is reported back. A test starts a server with `start`, sets
 * reverse handlers that play the person, and connects with `open`. One core serves all tests here,
 * so a handler stays in force across tests until another replaces it. `start` replaces only the
 * one for host keys, so a test with its own answer to that question has to set it after its last
 * `start`.
 */
import { execFileSync, spawn, spawnSync } from 'node:child_process'
import { readFileSync, writeFileSync } from 'node:fs'
import { basename, join } from 'node:path'
import { afterAll, beforeAll, expect, onTestFinished, test } from 'vitest'
import type { CoreClient } from '#rpc/client'
import type { Params, Result } from '#rpc/methods'
import type { AuthSpec, ConnectSpec } from '#rpc/types'
import { hopTo, startCore } from '../../test/core/core.ts'
import { temporaryFolder } from '../../test/system/folder.ts'
import {
  makeKey,
  type SshServer,
  type SshServerOptions,
  startSshServer,
  TEST_PASSWORD,
} from '../../test/servers/sshd.ts'
import { asRoot } from '../../test/system/as-root.ts'
import { readHostKey } from './hop.ts'

let core: CoreClient
/**
 * Filled by `start` and stopped together after the last test, so a server that shares the folder
 * of an earlier one can rely on it still being there.
 */
const servers: SshServer[] = []
beforeAll(async () => void (core = await startCore()))
afterAll(async () => {
  core.close()
  await Promise.all(servers.map((server) => server.stop()))
})

async function start(options: SshServerOptions): Promise<SshServer> {
  const server = await startSshServer(options)
  servers.push(server)
  // Without this, the handler of the agent test, which calls the host key unexpected, would still
  // answer in the tests after it.
  core.setReverseHandler('hostkey.verify', () => ({ accept: true }))
  return server
}

/**
 * Fields in `auth` replace those of the hop one by one: `keys: []` takes away the key that `hopTo`
 * supplies, while leaving `keys` out keeps it.
 */
function open(server: SshServer, auth: Partial<AuthSpec>, spec?: Partial<ConnectSpec>): Promise<Result<'conn.open'>> {
  const hop = hopTo(server)
  return core.methods['conn.open']({ hops: [{ ...hop, auth: { ...hop.auth, ...auth } }], ...spec })
}

/**
 * Throws if ssh-keygen exits with an error, so a test stops at a key or certificate that could not
 * be made.
 */
const keygen = (...args: string[]): unknown => execFileSync('ssh-keygen', ['-q', ...args])

test('a user certificate logs in, and a host certificate is reported', async () => {
  // This server comes first because its folder holds the host key to be certified. The second one
  // shares that folder and can name the finished certificates in its configuration.
  const server = await start({})
  const at = (name: string): string => join(server.folder, name)
  for (const ca of ['user_ca', 'host_ca']) makeKey(at(ca))
  keygen('-s', at('user_ca'), '-I', 'ann', '-n', server.username, makeKey(at('ann')))
  keygen('-s', at('host_ca'), '-I', 'host', '-h', '-n', 'localhost', '-V', '+1d', `${at('host_ed25519')}.pub`)
  const certified = await start({
    sharedWith: server,
    config: [
      `TrustedUserCAKeys ${at('user_ca.pub')}`,
      `HostKey ${at('host_ed25519')}`,
      `HostCertificate ${at('host_ed25519-cert.pub')}`,
    ],
  })
  let seen: Params<'hostkey.verify'> | undefined
  core.setReverseHandler('hostkey.verify', (question) => {
    seen = question
    return { accept: true }
  })
  const key = { keyRef: 'ann', privateKey: readFileSync(at('ann'), 'utf8') }
  // The same key is refused without its certificate, so the login on the next line can only be
  // owed to the certificate.
  await expect(open(certified, { keys: [key] })).rejects.toMatchObject({ code: 'AUTH_FAILED' })
  await open(certified, { keys: [{ ...key, certificates: [readFileSync(at('ann-cert.pub'), 'utf8')] }] })

  const [, caKey = ''] = readFileSync(at('host_ca.pub'), 'utf8').split(' ')
  const [, hostKey] = readFileSync(`${at('host_ed25519')}.pub`, 'utf8').split(' ')
  // ssh-keygen prints the key length, the fingerprint and the comment, separated by spaces, so the
  // fingerprint is at index 1.
  const fingerprint = execFileSync('ssh-keygen', ['-lf', at('host_ca.pub')], { encoding: 'utf8' }).split(' ')[1]
  // `publicKey` has to be the bare host key as in the .pub file, not the certificate blob that the
  // server presents.
  expect(seen).toMatchObject({
    keyType: 'ssh-ed25519',
    publicKey: hostKey,
    cert: {
      certType: 'host',
      keyId: 'host',
      principals: ['localhost'],
      caFingerprintSha256: fingerprint,
      expired: false,
    },
  })
  // Anyone can name an authority in a certificate: only the signature proves it.
  const blobOf = (name: string) => Buffer.from(readFileSync(at(`${name}-cert.pub`), 'utf8').split(' ')[1]!, 'base64')
  const blob = blobOf('host_ed25519')
  expect(readHostKey(blob).cert).toBeDefined()
  // The replacement is as long as the original, so the length fields still fit and the blob can be
  // read, but the signature no longer matches. The search starts at 100 to get past the type and
  // the random nonce: the type, nonce and key take 36 bytes each, the serial number 8, the
  // certificate type 4 and the length of the key ID 4, which puts "host" at byte 124.
  blob.write('HOST', blob.indexOf('host', 100))
  // The authority really signs this one, so only the unknown critical option can make
  // `readHostKey` drop the certificate.
  keygen('-s', at('host_ca'), '-I', 'host', '-h', '-O', 'critical:unknown', makeKey(at('restricted')))
  // Three separate reasons: a signature that does not match, an unknown critical option, and a
  // certificate for a user instead of a host.
  for (const useless of [blob, blobOf('restricted'), blobOf('ann')]) expect(readHostKey(useless).cert).toBeUndefined()
  expect(blob.includes(Buffer.from(caKey, 'base64'))).toBe(true)

  // The key alone would log in.
  const ownKey = { keyRef: 'own', privateKey: server.privateKey }
  const forAnotherKey = readFileSync(at('ann-cert.pub'), 'utf8')
  // No second field, three bytes that hold no certificate, a certificate for another key, and one
  // that is cut off. `certificateOf` has to leave each of them out instead of throwing, so that
  // the bare key is still offered.
  for (const certificate of ['junk', 'type AAAA', forAnotherKey, forAnotherKey.slice(0, 200)])
    await open(server, { keys: [{ ...ownKey, certificates: [certificate] }] })
})

test('the host decides whether a certificate is valid, since the clock of this computer may be wrong', async () => {
  const server = await start({})
  const at = (name: string): string => join(server.folder, name)
  makeKey(at('ca'))
  const publicKey = makeKey(at('ann'))
  // Each call writes to the same ann-cert.pub, so the text has to be read before the next call
  // replaces it.
  const certify = (...period: string[]): string => {
    keygen('-s', at('ca'), '-I', 'ann', '-n', server.username, ...period, publicKey)
    return readFileSync(at('ann-cert.pub'), 'utf8')
  }
  // The order matters: the server turns down the first two and the login must go on to the third,
  // which has no time limit. The warnings below come in this order too, with none for the third.
  const certificates = [certify('-V', '+1h:+2h'), certify('-V', '-2h:-1h'), certify()]
  const certified = await start({ sharedWith: server, config: [`TrustedUserCAKeys ${at('ca.pub')}`] })
  const warnings: string[] = []
  const onLog = ({ level, msg }: Params<'conn.log'>): void => {
    if (level === 'warn') warnings.push(msg)
  }
  onTestFinished(core.onNotification('conn.log', onLog))
  const keys = [{ keyRef: 'ann', privateKey: readFileSync(at('ann'), 'utf8'), certificates }]
  await open(certified, { keys }, { verbose: true })
  expect(warnings).toEqual([
    "The certificate is not valid yet by this computer's clock. The host decides",
    "The certificate has expired by this computer's clock. The host decides",
  ])
})

asRoot('a key, the saved password and a code', async () => {
  const codes = join(temporaryFolder(), 'users')
  const server = await start({
    config: ['AuthenticationMethods publickey,keyboard-interactive', 'KbdInteractiveAuthentication yes'],
    pam: [
      'auth required pam_unix.so',
      `auth required pam_oath.so usersfile=${codes}`,
      'account required pam_permit.so',
      'session required pam_permit.so',
    ],
  })
  // The test secret of RFC 4226, whose first code is 755224.
  writeFileSync(codes, `HOTP ${server.username} - 3132333435363738393031323334353637383930\n`, { mode: 0o600 })
  // Collects only what reaches the person. The password that pam_unix wants must be answered from
  // the saved one, so the code remains the single question.
  const asked: string[] = []
  core.setReverseHandler('auth.prompt', ({ prompts }) => {
    asked.push(...prompts.map(({ prompt }) => prompt))
    return { answers: prompts.map(() => '755224') }
  })
  const { hops } = await open(server, { allowPrompt: true, password: TEST_PASSWORD })
  expect(hops).toMatchObject([{ auth: 'keyboard-interactive', savedPassword: true }])
  expect(asked).toEqual([expect.stringMatching(/^One-time password/)])
})

test('the passphrase of an encrypted key is asked for only when the server accepts the key, until it is right', async () => {
  const server = await start({})
  const file = join(server.folder, 'login_ed25519')
  // Changes the passphrase inside the file but not the key pair, so the server still accepts the
  // key.
  keygen('-p', '-P', '', '-N', 'sesame', '-f', file)
  const key = { keyRef: 'locked', privateKey: readFileSync(file, 'utf8') }
  const attempts: number[] = []
  core.setReverseHandler('auth.passphrase', ({ keyRef, hop, attempt }) => {
    expect([keyRef, hop]).toEqual(['locked', 0])
    attempts.push(attempt)
    return { passphrase: attempt === 1 ? 'wrong' : 'sesame' }
  })
  await open(server, { keys: [key] })
  // The first try without a passphrase fails and leads to question 1, "wrong" leads to question 2,
  // and "sesame" opens the key.
  expect(attempts).toEqual([1, 2])
  await open(server, { keys: [{ ...key, passphrase: 'sesame' }] })
  // The list has not grown, so a passphrase that is supplied with the key prevents the question.
  expect(attempts).toEqual([1, 2])
  // This key has no passphrase and the server does not know it. It is refused first, and the login
  // moves on to the locked key, whose cancelled question ends everything.
  const unknown = { keyRef: 'other', privateKey: readFileSync(makeKey(join(server.folder, 'other')), 'utf8') }
  core.setReverseHandler('auth.passphrase', () => ({ cancel: true }))
  await expect(open(server, { keys: [unknown, key] })).rejects.toMatchObject({ code: 'AUTH_CANCELLED' })
  // A usual key is left out, and the login goes on until the server has refused all.
  core.setReverseHandler('auth.passphrase', () => ({ passphrase: '' }))
  await expect(open(server, { keys: [{ ...key, isUsual: true }] })).rejects.toMatchObject({ code: 'AUTH_FAILED' })
})

// The first two are written as PEM and PKCS8, and the last in the default format of ssh-keygen, so
// reading different kinds of key file is covered as well.
test.each([
  ['rsa', '-b', '3072', '-m', 'PEM'],
  ['ecdsa', '-b', '521', '-m', 'PKCS8'],
  ['ecdsa', '-b', '256'],
])('a key of type %s logs in that was created with %s %s %s %s', async (type, ...args) => {
  const server = await start({})
  const file = join(server.folder, 'another')
  keygen('-t', type, ...args, '-N', '', '-f', file)
  // Replaces the list of accepted keys, so only the new key can log in. sshd reads the file at
  // each login and needs no restart.
  writeFileSync(join(server.folder, 'authorized_keys'), readFileSync(`${file}.pub`))
  await open(server, { keys: [{ keyRef: type, privateKey: readFileSync(file, 'utf8') }] })
})

test('an agent logs in, but a terminal gets none of its other keys', async () => {
  const server = await start({})
  const agentPath = join(server.folder, 'agent')
  const agent = spawn('ssh-agent', ['-D', '-a', agentPath])
  // ssh-add fails until the agent has created its socket, so this also waits for the agent to
  // start.
  await expect.poll(() => add(join(server.folder, 'login_ed25519'))).toBe(true)
  // The agent holds this key, but it is not among the expected ones below. Comparing the whole
  // list there proves that the server never gets to see it.
  expect(add(makeKey(join(server.folder, 'private')))).toBe(true)
  const keyFrom = (file: string) => ({ keyRef: file, name: basename(file), privateKey: readFileSync(file, 'utf8') })
  const extraKeys = [keyFrom(makeKey(join(server.folder, 'extra')))]

  // In the first round the login key is known only from the agent, in the second it comes from a
  // file and is listed under that name. The second round also passes it among `extraKeys`, and it
  // must still be listed just once.
  for (const [keys, name] of [
    [[], 'test'],
    [[keyFrom(join(server.folder, 'login_ed25519'))], 'login_ed25519'],
  ] as const) {
    const auth = { keys: [...keys], useSystemAgent: true, agentPath }
    const { connId } = await open(server, auth, {
      agentForward: { mode: 'all-keys', extraKeys: [...keys, ...extraKeys] },
    })
    await core.methods['shell.open']({ connId, cols: 80, rows: 24, termType: 'xterm' })
    const run = async (command: string): Promise<string> =>
      atob((await core.methods['exec.run']({ connId, command })).stdout).trim()
    const files = ['login_ed25519', 'extra'].map((file) => join(server.folder, `${file}.pub`))
    const listed = (await run('ssh-add -L')).split('\n').map((line) => line.split(' '))
    expect(listed.map(([, key]) => key)).toEqual(files.map((file) => readFileSync(file, 'utf8').split(' ')[1]))
    expect(listed.map(([, , comment]) => comment)).toEqual([name, 'extra'])
    // The agent signs with all of them, and ssh-add verifies the signatures.
    expect(await run(`ssh-add -T ${files.join(' ')} && echo fine`)).toBe('fine')
  }
  // The key is accepted but unexpected, so `openHop` completes the login and does not forward the
  // agent. The brackets in the command below make an empty variable visible.
  core.setReverseHandler('hostkey.verify', () => ({ accept: true, isUnexpected: true }))
  const suspect = await open(
    server,
    { useSystemAgent: true, agentPath },
    { agentForward: { mode: 'all-keys', extraKeys } },
  )
  await core.methods['shell.open']({ connId: suspect.connId, cols: 80, rows: 24, termType: 'xterm' })
  const { stdout } = await core.methods['exec.run']({ connId: suspect.connId, command: 'echo "<$SSH_AUTH_SOCK>"' })
  expect(atob(stdout)).toBe('<>\n')
  // Its file would need a passphrase, which the agent does not.
  keygen('-p', '-P', '', '-N', 'sesame', '-f', join(server.folder, 'login_ed25519'))
  // Any question for the passphrase would now end the login, so its success shows that the agent
  // has signed. It was given the key before the file was encrypted.
  core.setReverseHandler('auth.passphrase', () => ({ cancel: true }))
  await open(server, { keys: [keyFrom(join(server.folder, 'login_ed25519'))], useSystemAgent: true, agentPath })
  agent.kill()

  // False covers a missing socket as well as a refused key, which lets the poll above simply try
  // again.
  function add(file: string): boolean {
    try {
      execFileSync('ssh-add', ['-q', file], { env: { SSH_AUTH_SOCK: agentPath }, stdio: 'ignore' })
      return true
    } catch {
      return false
    }
  }
})

asRoot('a host with a password is not locked out by the many keys of an agent', async () => {
  const server = await start({ config: ['PasswordAuthentication yes', 'KbdInteractiveAuthentication no'] })
  const agentPath = join(server.folder, 'agent')
  const agent = spawn('ssh-agent', ['-D', '-a', agentPath])
  onTestFinished(() => void agent.kill())
  const env = { SSH_AUTH_SOCK: agentPath }
  // With the login key added last, the agent holds nine keys. sshd allows six tries per connection
  // by default, so offering all of them before the password would use up the tries.
  const files = Array.from({ length: 8 }, (_, index) => makeKey(join(server.folder, `other${index}`)))
  await expect
    .poll(() => spawnSync('ssh-add', ['-q', ...files, join(server.folder, 'login_ed25519')], { env }).status)
    .toBe(0)
  const auth = { keys: [], useSystemAgent: true, agentPath }
  const saved = await open(server, { ...auth, password: TEST_PASSWORD })
  core.setReverseHandler('auth.prompt', () => ({ answers: [TEST_PASSWORD] }))
  const typed = await open(server, { ...auth, allowPrompt: true })
  // The outdated password is refused first, and the handler then supplies the right one within the
  // same connection.
  const changed = await open(server, { ...auth, allowPrompt: true, password: 'an old one' })
  for (const { hops } of [saved, typed, changed]) expect(hops).toMatchObject([{ auth: 'password' }])
})

asRoot('a question for the password says whether the saved one was refused', async () => {
  const server = await start({ config: ['PasswordAuthentication yes', 'KbdInteractiveAuthentication no'] })
  const refused: unknown[] = []
  core.setReverseHandler('auth.prompt', ({ savedRefused }) => {
    refused.push(savedRefused)
    return { answers: [TEST_PASSWORD] }
  })
  await open(server, { keys: [], allowPrompt: true })
  await open(server, { keys: [], allowPrompt: true, password: 'an old one' })
  // Undefined when there was no saved password to refuse, true when the server has turned one
  // down.
  expect(refused).toEqual([undefined, true])
})

asRoot('what a server says during the login is passed on, and explains a refusal', async () => {
  const notice = join(temporaryFolder(), 'notice')
  // The colour sequence, the blank lines and the final line break are there to be removed:
  // `closed` below is what must be left of this text.
  writeFileSync(notice, 'Closed\x1b[31m for maintenance\n\n\nuntil Monday\n')
  const server = await start({
    config: [`Banner ${notice}`, 'KbdInteractiveAuthentication yes', 'AuthenticationMethods keyboard-interactive'],
    pam: [
      'auth optional pam_echo.so Enter the number 42',
      'auth required pam_permit.so',
      'account required pam_permit.so',
      'session required pam_permit.so',
    ],
  })
  const said: unknown[] = []
  onTestFinished(core.onNotification('conn.said', ({ hop, text }) => said.push([hop, text])))
  // pam_echo shows its text without asking anything, so there is nothing to answer, and the text
  // has to arrive through `conn.said`.
  core.setReverseHandler('auth.prompt', () => ({ answers: [] }))
  await open(server, { allowPrompt: true })
  const closed = 'Closed for maintenance\nuntil Monday'
  expect(said).toEqual([
    [0, closed],
    [0, 'Enter the number 42'],
  ])
  // Keyboard-interactive is the only method that the server allows, so without prompts the login
  // must fail, and the banner is handed over with the error.
  await expect(open(server, { allowPrompt: false })).rejects.toMatchObject({ details: { said: closed } })
})

test('the connection survives repeated key exchanges', async () => {
  const server = await start({ config: ['RekeyLimit 2M'] })
  let questions = 0
  // Only the first question is accepted. In later key exchanges `hostVerifier` has to compare the
  // key with the first one by itself, since a second question would end the connection.
  core.setReverseHandler('hostkey.verify', () => ({ accept: ++questions === 1 }))
  const { connId } = await open(server, {})
  for (let round = 0; round < 5; round++) {
    // Each round sends more than the 2 MiB after which the server wants new keys, yet stays below
    // the 4 MiB at which `runCommand` cuts the output.
    const { stdout } = await core.methods['exec.run']({ connId, command: 'head -c 3000000 /dev/zero' })
    expect(atob(stdout)).toHaveLength(3_000_000)
  }
})
