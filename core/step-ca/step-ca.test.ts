/*
 * Runs the `stepca` methods of a real core against a local test CA with a password provisioner and
 * an identity provider. The tests share both servers and the key of "ann". What the CA was asked
 * to sign is read from `asked` directly after each signing, because the next signing changes it.
 * Some tests serve altered answers at a separate address instead, so the shared CA stays as it
 * was.
 */
import { execFileSync } from 'node:child_process'
import { readFileSync, writeFileSync } from 'node:fs'
import { jwtVerify } from 'jose'
import { afterAll, expect, test } from 'vitest'
import { startCore } from '../../test/core/core.ts'
import { makeKey } from '../../test/servers/sshd.ts'
import { PASSWORD, startStepCa } from '../../test/servers/step-ca.ts'

const core = await startCore()
const { address, identityUrl, provisioner, asked, at, certify, serve, authorityAnswers, stop } = await startStepCa()
const publicKey = readFileSync(`${makeKey(at('ann'))}.pub`, 'utf8').trim()
afterAll(() => {
  core.close()
  stop()
})

test('the provisioners of a CA are listed', async () => {
  await expect(core.methods['stepca.provisioners'](address)).resolves.toEqual({
    provisioners: [
      { type: 'JWK', name: 'ops' },
      { type: 'OIDC', name: 'people', clientId: 'velmarch', configurationEndpoint: identityUrl },
    ],
  })
})

test('the password of a provisioner gets a certificate', async () => {
  const request = { ...address, provisioner: 'ops', publicKey, principals: ['ann'], keyId: 'laptop', validForSec: 3600 }
  const { certificate, info } = await core.methods['stepca.sign']({ ...request, password: PASSWORD })
  expect(info).toMatchObject({ certType: 'user', keyId: 'laptop', principals: ['ann'] })
  // OpenSSH reads the certificate as well, independently of the core's own parser.
  writeFileSync(at('got-cert.pub'), certificate)
  expect(execFileSync('ssh-keygen', ['-Lf', at('got-cert.pub')], { encoding: 'utf8' })).toContain('Key ID: "laptop"')

  // Throws unless the signature, issuer, subject and audience all match, so this also proves that
  // the encrypted key was opened correctly.
  const { payload, protectedHeader } = await jwtVerify(asked.ott, provisioner.publicKey, {
    issuer: 'ops',
    subject: 'laptop',
    audience: `${address.caUrl}/1.0/ssh/sign`,
  })
  // The same options must appear twice: inside the signed token and in the body of the request.
  const ssh = { certType: 'user', keyID: 'laptop', principals: ['ann'], validBefore: '3600s' }
  expect([protectedHeader.kid, payload['step']]).toEqual(['key 1', { ssh }])
  expect(asked).toMatchObject(ssh)

  const wrong = core.methods['stepca.sign']({ ...request, password: 'wrong' })
  await expect(wrong).rejects.toMatchObject({ code: 'KEY_PASSPHRASE_WRONG' })
})

test('a sign-in in the browser gets one certificate', async () => {
  const start = { ...address, provisioner: 'people', redirectUri: 'http://127.0.0.1:1/callback' }
  const { flowId, authorizationUrl, state } = await core.methods['stepca.oidcStart'](start)
  const { searchParams } = new URL(authorizationUrl)
  // The core never sets `tenant`. It comes from the provider's own address, whose query has to
  // survive when the other parameters are added.
  expect(Object.fromEntries(searchParams)).toMatchObject({ tenant: '1', redirect_uri: start.redirectUri, state })
  // Stands in for the browser's visit to the page.
  await fetch(authorizationUrl)
  const request = { ...address, provisioner: 'people', publicKey, principals: ['ann'], keyId: 'laptop' }
  const signed = { ...request, oidcFlow: flowId, oidcCode: 'the code' }
  await expect(core.methods['stepca.sign'](signed)).resolves.toMatchObject({ info: { keyId: 'laptop' } })
  expect(asked.ott).toBe('identity for velmarch')
  // The first signing removed the flow, so the same id is now unknown.
  await expect(core.methods['stepca.sign'](signed)).rejects.toMatchObject({ code: 'NOT_FOUND' })
})

test('only a server under the given root is trusted', async () => {
  const ask = core.methods['stepca.provisioners']
  const rejected = { code: 'HOSTKEY_REJECTED' }
  // A valid fingerprint, but of a root that this CA does not have.
  const rootFingerprint = certify('other')
  await expect(ask({ ...address, rootFingerprint })).rejects.toMatchObject(rejected)
  // It shows the right root, which is public, but its own certificate is by another authority.
  certify('impostor', 'other')
  // In the second round the answer also contains the root that did sign the impostor. Only the
  // first certificate of the answer may count, so the connection must still fail.
  for (const roots of [['root'], ['root', 'other']]) {
    const caUrl = await serve(authorityAnswers([], roots), 'impostor')
    await expect(ask({ ...address, caUrl })).rejects.toMatchObject(rejected)
  }
  await expect(ask({ ...address, caUrl: 'http://ca.example' })).rejects.toMatchObject({ code: 'INVALID_PARAMS' })
})

test('an endless answer is cut off', async () => {
  // The padding alone is 1,048,576 bytes, exactly the limit for an answer. The JSON around it goes
  // over.
  const long = { provisioners: [], padding: 'x'.repeat(2 ** 20) }
  const caUrl = await serve({ ...authorityAnswers([]), '/provisioners': () => long }, 'server')
  await expect(core.methods['stepca.provisioners']({ ...address, caUrl })).rejects.toThrow('too long')
})
