/*
 * Runs the certificate authority service against a real core process, which generates the keys and
 * signs, while the records live in an in-memory profile. One core serves all tests, and a new
 * profile is opened for each, so no record passes from one test to the next. Most tests first turn
 * a saved key into an authority, then vary one field of a valid request. The first also lets real
 * OpenSSH programs judge the certificate.
 */
import { execFileSync } from 'node:child_process'
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterAll, afterEach, beforeAll, beforeEach, expect, onTestFinished, test } from 'vitest'
import type { Vault } from '#core-model/records/entities'
import type { CoreClient } from '#rpc/client'
import { startCore } from '../../../test/core/core.ts'
import { openProfile, type Profile } from '../../../test/profile/profile.ts'
import { hostIn, keyIn } from '../../../test/profile/records.ts'
import { startSshServer } from '../../../test/servers/sshd.ts'
import type { CertificateAuthorityService } from './certificate-authority.ts'

const DAY_SEC = 86_400

let core: CoreClient
let profile: Profile
let service: CertificateAuthorityService
beforeAll(async () => void (core = await startCore()))
afterAll(() => core.close())
beforeEach(async () => {
  profile = await openProfile(':memory:', { signCert: (request) => core.request('keys.signCert', request) })
  // The profile's clock starts at the real time, because sshd checks a certificate's validity
  // against the system clock.
  profile.state.now = Date.now()
  service = profile.app.certificateAuthority
})
afterEach(() => profile.app.close())

async function newKey(vault: Vault) {
  const { privateKey, publicKey } = await core.request('keys.generate', { type: 'ed25519' })
  return profile.entities.save(keyIn(vault, { privateKey, publicKey }))
}

/**
 * The request is valid as it stands, so a test that spreads it and overrides one field knows which
 * field caused a refusal.
 */
async function authorityIn(vault: Vault, subjectVault = vault) {
  const authority = await service.makeAuthority((await newKey(vault)).id, 7 * DAY_SEC)
  const subject = await newKey(subjectVault)
  const request = { caKeyId: authority.id, subjectKeyId: subject.id, certType: 'user' as const, principals: ['ann'] }
  return { authority, subject, request }
}

test('OpenSSH accepts a certificate that was signed here', async () => {
  const { authority, subject, request } = await authorityIn(profile.personal)
  // This server only provides a folder: the public key of the authority must be on disk before the
  // second server starts with a config that names it.
  const first = await startSshServer()
  onTestFinished(first.stop)
  const at = (name: string) => join(first.folder, name)
  writeFileSync(at('ca.pub'), service.publicLine(authority))
  const server = await startSshServer({ config: [`TrustedUserCAKeys ${at('ca.pub')}`] })
  onTestFinished(server.stop)

  const { certificate } = await service.sign({ ...request, principals: [server.username], forceCommand: 'echo in' })
  // ssh ignores a private key that others can read, and finds the certificate by the key's name
  // with "-cert.pub" added.
  writeFileSync(at('ann'), subject.privateKey, { mode: 0o600 })
  writeFileSync(at('ann-cert.pub'), certificate)
  // BatchMode makes ssh fail at once instead of waiting for a password that nobody types.
  const options = ['BatchMode=yes', 'StrictHostKeyChecking=no', 'UserKnownHostsFile=/dev/null', 'LogLevel=error']
  const target = `ssh://${server.username}@${server.host}:${server.port}`
  // The client asks for `id` but gets "in", so the login worked and the forced command in the
  // certificate replaced the requested one.
  expect(String(execFileSync('ssh', ['-i', at('ann'), ...options.map((option) => `-o${option}`), target, 'id']))).toBe(
    'in\n',
  )
  // Signing in the personal vault leaves no issue record, unlike in the team vault below.
  expect(await profile.entities.listAll('ca_issued')).toEqual([])
})

test('nothing is saved if the person declines, or if the authority changes meanwhile', async () => {
  const { authority, request } = await authorityIn(profile.team)
  await expect(service.sign(request, async () => false)).rejects.toMatchObject({ code: 'CANCELLED' })
  // Confirms the signing, but changes the authority's limit to 60 seconds first, so the authority
  // read before the question is out of date.
  const shorten = async () => Boolean(await service.makeAuthority(authority.id, 60))
  await expect(service.sign(request, shorten)).rejects.toThrow('was changed while the certificate was signed')
  expect(await profile.store.listItems({ type: ['certificate', 'ca_issued'] })).toEqual([])
})

test("a member can sign within the team's rules, and each signing stays recorded long after the certificate has expired", async () => {
  const { team, personal, entities, state } = profile
  const { request } = await authorityIn(team)
  const own = await newKey(personal)
  await profile.addVault({ ...team, permission: 'edit' })
  await profile.setPolicy(team, { 'grants.maxDays': 1, 'items.copyOut': 'sameTeamOnly' })

  await expect(service.sign({ ...request, subjectKeyId: own.id })).rejects.toMatchObject({ code: 'POLICY_LOCKED' })
  // The team's limit of one day wins over the seven days of the authority: 86,401 seconds is one
  // too many.
  await expect(service.sign({ ...request, validitySec: DAY_SEC + 1 })).rejects.toMatchObject({
    details: { fields: { validity: 'forms:errors.certValidity' } },
  })
  // The first signing happens 31 days in the past. Once the clock is back, the next signing leaves
  // only its own record, as the array match also compares lengths.
  state.now -= 31 * DAY_SEC * 1000
  const old = await service.sign({ ...request, certType: 'host', forceCommand: 'left out' })
  expect(await entities.listAll('ca_issued')).toMatchObject([{ serial: old.serial, device: 'test' }])
  state.now = Date.now()
  const { serial } = await service.sign(request)
  expect(await entities.listAll('ca_issued')).toMatchObject([{ serial }])
  expect(await entities.get(request.caKeyId)).toMatchObject({ ca: { lastSerial: serial } })
})

test('a key that is used for logins cannot sign certificates', async () => {
  const key = await newKey(profile.personal)
  // The host has to be saved first, since its reference to the key is what makes the key unfit as
  // an authority.
  await profile.save(hostIn(profile.personal, { config: { keyId: key.id } }))
  await expect(service.makeAuthority(key.id, 60)).rejects.toThrow('Hosts log in with this key')
})

test('in a shared vault, no authority can be trusted for all hosts', async () => {
  const { team, personal } = profile
  const { authority } = await authorityIn(personal)
  // In a list such as "web,*", one part that matches everything is enough for a refusal.
  for (const pattern of ['*', '**', '?*', '*.*', 'web,*'])
    await expect(service.trustAsHostCa(authority.id, team.id, pattern)).rejects.toThrow('would cover every host')
  const entry = await service.trustAsHostCa(authority.id, team.id, ' *.example.com')
  // The pattern is trimmed before it is compared, so trusting it again returns the existing entry
  // instead of a second one.
  expect(await service.trustAsHostCa(authority.id, team.id, '*.example.com')).toEqual(entry)
  expect(await service.trustAsHostCa(authority.id, personal.id, '*')).toMatchObject({ marker: 'cert-authority' })
})

test('the URL of a step-ca server is normalized, and http is allowed only for this computer', async () => {
  const { id } = await newKey(profile.personal)
  // The 32 pairs with colons become 64 lower-case digits; the spaces, the empty principal and the
  // final slash of the URL are dropped as well.
  const link = {
    rootFingerprint: 'AB:'.repeat(32),
    provisioner: ' ops',
    provisionerType: 'JWK' as const,
    principals: [' ann', ''],
  }
  await expect(service.setStepCa(id, { ...link, url: 'http://ca.example.com' })).rejects.toThrow('https://')
  expect((await service.setStepCa(id, { ...link, url: 'http://127.0.0.1:9000/' })).stepCa).toEqual({
    url: 'http://127.0.0.1:9000',
    rootFingerprint: 'ab'.repeat(32),
    provisioner: 'ops',
    provisionerType: 'JWK',
    principals: ['ann'],
  })
  expect((await service.setStepCa(id, null)).stepCa).toBeUndefined()
})
