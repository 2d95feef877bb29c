import { execFileSync } from 'node:child_process'
import { createHash, X509Certificate } from 'node:crypto'
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { createServer, type RequestListener, type Server } from 'node:http'
import { createServer as createHttpsServer } from 'node:https'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { text } from 'node:stream/consumers'
import { CompactEncrypt, exportJWK, generateKeyPair, jwtVerify } from 'jose'
import { afterAll, beforeAll, expect, test } from 'vitest'
import type { CoreClient } from '#rpc/client'
import { startCore } from '../../test/core.ts'
import { makeKey } from '../../test/sshd.ts'

const PASSWORD = 'provisioner password'
const folder = mkdtempSync(join(tmpdir(), 'velmarch-step-'))
const at = (name: string): string => join(folder, name)
const read = (name: string): string => readFileSync(at(name), 'utf8')

/** Makes a certificate: a root, or one by `authority` for a server on this computer. */
function certify(name: string, authority?: string): string {
  const signer = authority ? ['-CA', at(`${authority}.crt`), '-CAkey', at(`${authority}.key`)] : []
  const options = [
    '-newkey',
    'ec',
    '-pkeyopt',
    'ec_paramgen_curve:P-256',
    '-nodes',
    '-subj',
    `/CN=${name}`,
    '-addext',
    'subjectAltName=IP:127.0.0.1',
  ]
  const files = ['-keyout', at(`${name}.key`), '-out', at(`${name}.crt`)]
  execFileSync('openssl', ['req', '-x509', ...signer, ...options, ...files], { stdio: 'ignore' })
  return new X509Certificate(read(`${name}.crt`)).fingerprint256
}

const provisioner = await generateKeyPair('ES256', { extractable: true })
const encryptedKey = await new CompactEncrypt(Buffer.from(JSON.stringify(await exportJWK(provisioner.privateKey))))
  .setProtectedHeader({ alg: 'PBES2-HS256+A128KW', enc: 'A256GCM' })
  .setKeyManagementParameters({ p2c: 100_000 })
  .encrypt(Buffer.from(PASSWORD))

type Answers = Record<string, (body: string, url: URL) => unknown>
const servers: Server[] = []
/** Starts a server that answers each path with what its function gives. Without a certificate it speaks plain http. */
async function serve(answers: Answers, certificate?: string): Promise<string> {
  const answer: RequestListener = async (request, response) => {
    const url = new URL(request.url!, 'http://localhost')
    const json = await answers[url.pathname]?.(await text(request), url)
    response.writeHead(json === undefined ? 404 : 200).end(JSON.stringify(json ?? { message: 'not found' }))
  }
  const server = certificate
    ? createHttpsServer({ key: read(`${certificate}.key`), cert: read(`${certificate}.crt`) }, answer)
    : createServer(answer)
  servers.push(server)
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
  return `${certificate ? 'https' : 'http'}://127.0.0.1:${(server.address() as AddressInfo).port}`
}

let core: CoreClient
let address: { caUrl: string; rootFingerprint: string }
let publicKey: string
let identityUrl: string
/** What the last request for a certificate held. */
let asked: Record<string, unknown> & { ott: string; publicKey: string }

beforeAll(async () => {
  core = await startCore()
  makeKey(at('ca'))
  publicKey = readFileSync(`${makeKey(at('ann'))}.pub`, 'utf8').trim()
  let challenge: string | null = null
  identityUrl = await serve({
    '/.well-known/openid-configuration': () => ({
      authorization_endpoint: `${identityUrl}/authorize?tenant=1`,
      token_endpoint: `${identityUrl}/token`,
    }),
    '/authorize': (_, { searchParams }) => ({ challenge: (challenge = searchParams.get('code_challenge')) }),
    '/token'(body) {
      const form = new URLSearchParams(body)
      const proof = createHash('sha256').update(form.get('code_verifier')!).digest('base64url')
      if (proof !== challenge || form.get('code') !== 'the code') return { error: 'invalid_grant' }
      return { id_token: `identity for ${form.get('client_id')}` }
    },
  })
  const rootFingerprint = certify('root')
  certify('server', 'root')
  const provisioners = [
    { type: 'ACME', name: 'machines' },
    { type: 'JWK', name: 'ops', key: { kid: 'key 1', alg: 'ES256' }, encryptedKey },
    { type: 'OIDC', name: 'people', clientID: 'velmarch', configurationEndpoint: identityUrl },
  ]
  const caUrl = await serve(authorityAnswers(provisioners), 'server')
  address = { caUrl, rootFingerprint }
})
afterAll(() => {
  core.close()
  for (const server of servers) server.close()
  rmSync(folder, { recursive: true })
})

function authorityAnswers(provisioners: unknown[]): Answers {
  return {
    [`/root/${new X509Certificate(read('root.crt')).fingerprint256.replaceAll(':', '').toLowerCase()}`]: () => ({
      ca: read('root.crt'),
    }),
    // One on each page.
    '/provisioners'(_, { searchParams }) {
      const page = Number(searchParams.get('cursor'))
      return { provisioners: [provisioners[page]], nextCursor: provisioners[page + 1] ? String(page + 1) : '' }
    },
    '/ssh/sign'(body) {
      asked = JSON.parse(body) as typeof asked
      writeFileSync(at('asked.pub'), `ssh-ed25519 ${asked.publicKey}`)
      execFileSync('ssh-keygen', ['-q', '-s', at('ca'), '-I', String(asked['keyID']), '-n', 'ann', at('asked.pub')])
      return { crt: read('asked-cert.pub').split(' ')[1] }
    },
  }
}

test('the provisioners of a CA', async () => {
  await expect(core.methods['stepca.provisioners'](address)).resolves.toEqual({
    provisioners: [
      { type: 'JWK', name: 'ops' },
      { type: 'OIDC', name: 'people', clientId: 'velmarch', configurationEndpoint: identityUrl },
    ],
  })
})

test('a certificate by the password of a provisioner', async () => {
  const request = { ...address, provisioner: 'ops', publicKey, principals: ['ann'], keyId: 'laptop', validForSec: 3600 }
  const { certificate, info } = await core.methods['stepca.sign']({ ...request, password: PASSWORD })
  expect(info).toMatchObject({ certType: 'user', keyId: 'laptop', principals: ['ann'] })
  writeFileSync(at('got-cert.pub'), certificate)
  expect(execFileSync('ssh-keygen', ['-Lf', at('got-cert.pub')], { encoding: 'utf8' })).toContain('Key ID: "laptop"')

  const { payload, protectedHeader } = await jwtVerify(asked.ott, provisioner.publicKey, {
    issuer: 'ops',
    subject: 'laptop',
    audience: `${address.caUrl}/1.0/ssh/sign`,
  })
  const ssh = { certType: 'user', keyID: 'laptop', principals: ['ann'], validBefore: '3600s' }
  expect([protectedHeader.kid, payload['step']]).toEqual(['key 1', { ssh }])
  expect(asked).toMatchObject(ssh)

  const wrong = core.methods['stepca.sign']({ ...request, password: 'wrong' })
  await expect(wrong).rejects.toMatchObject({ code: 'KEY_PASSPHRASE_WRONG' })
})

test('a certificate by a sign-in in the browser, once', async () => {
  const start = { ...address, provisioner: 'people', redirectUri: 'http://127.0.0.1:1/callback' }
  const { flowId, authorizationUrl, state } = await core.methods['stepca.oidcStart'](start)
  const { searchParams } = new URL(authorizationUrl)
  expect(Object.fromEntries(searchParams)).toMatchObject({ tenant: '1', redirect_uri: start.redirectUri, state })
  await fetch(authorizationUrl)
  const request = { ...address, provisioner: 'people', publicKey, principals: ['ann'], keyId: 'laptop' }
  const signed = { ...request, oidcFlow: flowId, oidcCode: 'the code' }
  await expect(core.methods['stepca.sign'](signed)).resolves.toMatchObject({ info: { keyId: 'laptop' } })
  expect(asked.ott).toBe('identity for velmarch')
  await expect(core.methods['stepca.sign'](signed)).rejects.toMatchObject({ code: 'NOT_FOUND' })
})

test('only a server under the root that was named', async () => {
  const ask = core.methods['stepca.provisioners']
  const rejected = { code: 'HOSTKEY_REJECTED' }
  const rootFingerprint = certify('other')
  await expect(ask({ ...address, rootFingerprint })).rejects.toMatchObject(rejected)
  // It shows the right root, which everybody knows, but its own certificate is by another.
  certify('impostor', 'other')
  const caUrl = await serve(authorityAnswers([]), 'impostor')
  await expect(ask({ ...address, caUrl })).rejects.toMatchObject(rejected)
  await expect(ask({ ...address, caUrl: 'http://ca.example' })).rejects.toMatchObject({ code: 'INVALID_PARAMS' })
})

test('an answer without end', async () => {
  const long = { provisioners: [], padding: 'x'.repeat(2 ** 20) }
  const caUrl = await serve({ ...authorityAnswers([]), '/provisioners': () => long }, 'server')
  await expect(core.methods['stepca.provisioners']({ ...address, caUrl })).rejects.toThrow('too long')
})
