/*
 * Tests the signing and parsing of SSH certificates against the real OpenSSH programs. All tests
 * share one core and one server, whose folder also holds the keys and certificates they create.
 * `request` supplies signing parameters that are valid as they are, so a test states only what it
 * changes. The checks go from a login with a certificate, through agreement with `ssh-keygen` in
 * both directions, to the errors for invalid fields.
 */
import { execFileSync } from 'node:child_process'
import { readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import type { CoreClient } from '#rpc/client'
import type { Params } from '#rpc/methods'
import { hopTo, startCore } from '../../test/core/core.ts'
import { makeKey, type SshServer, startSshServer } from '../../test/servers/sshd.ts'

const HOUR_MS = 3_600_000
/**
 * Read once, so that the limits in `request` and in the invalid cases count from the same instant.
 */
const now = Date.now()

let core: CoreClient
let server: SshServer
beforeAll(async () => {
  ;[core, server] = await Promise.all([startCore(), startSshServer()])
  // Nobody is there to confirm a host key, so each one is accepted.
  core.setReverseHandler('hostkey.verify', () => ({ accept: true }))
})
afterAll(async () => {
  core.close()
  await server.stop()
})

const at = (name: string): string => join(server.folder, name)
const read = (name: string): string => readFileSync(at(name), 'utf8')

/** A valid request, with the given changes. */
function request(changes: Partial<Params<'keys.signCert'>> = {}): Params<'keys.signCert'> {
  // The defaults sit at the limits. The serial is 2^64 - 1, the largest that 64 bits hold. The
  // period lasts 28,860 seconds, a minute more than `maxValiditySec`, and must still pass; one
  // more second is among the invalid cases below.
  return {
    caPrivateKey: server.privateKey,
    publicKey: server.publicKey,
    certType: 'user',
    keyId: 'ann at home',
    serial: '18446744073709551615',
    principals: [server.username, 'ops'],
    validAfter: now - 60_000,
    validBefore: now + 8 * HOUR_MS,
    maxValiditySec: 8 * 3600,
    extensions: ['permit-pty', 'permit-agent-forwarding'],
    ...changes,
  }
}

test.each([
  ['ed25519', []],
  ['ecdsa', ['-b', '521']],
  ['rsa', ['-b', '2048']],
])('a certificate by an authority with an %s key opens a server', async (type, args) => {
  makeKey(at(`ca-${type}`), '-t', type, ...args)
  makeKey(at(`ann-${type}`), '-t', type, ...args)
  // This server trusts the new authority, so a certificate signed by it should be enough to log
  // in.
  const certified = await startSshServer({
    sharedWith: server,
    config: [`TrustedUserCAKeys ${at(`ca-${type}.pub`)}`],
  })
  try {
    const signing = {
      caPrivateKey: read(`ca-${type}`),
      publicKey: read(`ann-${type}.pub`),
      forceCommand: 'echo "forced"',
    }
    const { certificate, info } = await core.methods['keys.signCert'](request(signing))
    expect(info).toMatchObject({ keyId: 'ann at home', criticalOptions: { 'force-command': 'echo "forced"' } })
    const key = { keyRef: 'ann', privateKey: read(`ann-${type}`), certificates: [certificate] }
    const hop = hopTo(certified)
    // Replaces the keys of the hop with the certified one, so that the login does not use the
    // server's usual key.
    const { connId } = await core.methods['conn.open']({ hops: [{ ...hop, auth: { ...hop.auth, keys: [key] } }] })
    const { stdout } = await core.methods['exec.run']({ connId, command: 'echo asked' })
    await core.methods['conn.close']({ connId })
    // The command asked for "asked". Getting "forced" shows that the server applied the
    // certificate's forced command, so the certificate was really used for the login.
    expect(atob(stdout)).toBe('forced\n')
  } finally {
    await certified.stop()
  }
})

test('OpenSSH reads a certificate made here, and the other way round', async () => {
  const signing = request({ forceCommand: 'uptime', sourceAddress: '10.0.0.0/8,192.168.1.7' })
  const { certificate, info } = await core.methods['keys.signCert'](signing)
  writeFileSync(at('signed-cert.pub'), certificate)
  const listing = execFileSync('ssh-keygen', ['-L', '-f', at('signed-cert.pub')], { encoding: 'utf8' })
  // Looks for parts of the listing, so its indentation and order do not matter.
  for (const text of [
    'user certificate',
    `Public key: ED25519-CERT ${info.publicKeyFingerprintSha256}`,
    `Signing CA: ED25519 ${info.caFingerprintSha256}`,
    'Key ID: "ann at home"',
    'Serial: 18446744073709551615',
    'force-command uptime',
    'source-address 10.0.0.0/8,192.168.1.7',
    'permit-agent-forwarding',
  ]) {
    expect(listing).toContain(text)
  }

  makeKey(at('host'))
  const options = ['-h', '-I', 'host 7', '-z', '7', '-n', 'a.example,b.example', '-V', '20260101:20260102']
  // `ssh-keygen` reads the dates of -V in local time. With UTC they match the `Date.UTC` values
  // expected below. The signing key is the one that `request` uses by default, hence the same
  // authority fingerprint.
  execFileSync('ssh-keygen', ['-q', '-s', at('login_ed25519'), ...options, `${at('host')}.pub`], { env: { TZ: 'UTC' } })
  // `ssh-keygen` derives the name host-cert.pub from host.pub. The period ended on 2 January 2026,
  // so `expired` is true.
  await expect(core.methods['keys.parseCert']({ data: read('host-cert.pub') })).resolves.toEqual({
    certType: 'host',
    keyId: 'host 7',
    serial: '7',
    principals: ['a.example', 'b.example'],
    validAfter: Date.UTC(2026, 0, 1),
    validBefore: Date.UTC(2026, 0, 2),
    expired: true,
    criticalOptions: {},
    extensions: [],
    caFingerprintSha256: info.caFingerprintSha256,
    publicKeyFingerprintSha256: execFileSync('ssh-keygen', ['-lf', at('host')], { encoding: 'utf8' }).split(' ')[1],
  })
})

test('each invalid field of a request is named in the error', async () => {
  makeKey(at('short'), '-t', 'rsa', '-b', '1024')
  const dsa = 'ssh-dss AAAAB3NzaC1kc3MAAAABAQAAAAEBAAAAAQEAAAABAQ=='
  // Each case changes one field, and that field is the one to be named. The exception is
  // `certType`: a host certificate clashes with the default extensions, so the error names those.
  const cases: [Partial<Params<'keys.signCert'>>, string][] = [
    [{ validBefore: now + 8 * HOUR_MS + 1000 }, 'validBefore'],
    [{ validBefore: 0 }, 'validBefore'],
    [{ maxValiditySec: 367 * 86_400 }, 'maxValiditySec'],
    [{ serial: '18446744073709551616' }, 'serial'],
    [{ principals: [] }, 'principals'],
    [{ certType: 'host' }, 'extensions'],
    [{ publicKey: dsa }, 'publicKey'],
    [{ publicKey: read('short.pub') }, 'publicKey'],
    [{ caPrivateKey: read('short') }, 'caPrivateKey'],
  ]
  for (const [changes, field] of cases) {
    // The second argument of `expect` shows which case failed, as all of them run in one test.
    await expect(core.methods['keys.signCert'](request(changes)), field).rejects.toMatchObject({
      code: 'INVALID_PARAMS',
      details: { field },
    })
  }
})
