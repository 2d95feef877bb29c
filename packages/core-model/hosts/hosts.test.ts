/*
 * Parses sample records with the schemas for hosts, cloud sync and SSH keys. Each valid record is
 * checked first, then copies with a single fault, so that a refusal can only come from that fault.
 */
import { expect, test } from 'vitest'
import { SshKey } from '../keys/credentials.ts'
import { CloudSyncConfig, Host } from './hosts.ts'
import { newId } from '../ids.ts'

const base = { id: newId(), vaultId: newId(), createdAt: 1, updatedAt: 1 }

test('a host is normalized and its limits are checked', () => {
  const host = {
    ...base,
    type: 'host',
    label: 'web',
    address: ' [2001:db8::1] ',
    parentGroupId: null,
    tagIds: [],
    notes: '',
    config: {},
    colour: 'red',
  }
  // The address loses its spaces and brackets, and the unknown field is dropped. toEqual treats an
  // undefined property like an absent one.
  expect(Host.parse(host)).toEqual({ ...host, address: '2001:db8::1', colour: undefined })
  // 129 emoji are 258 UTF-16 units, so this label is over the limit of 256 although it has fewer
  // characters. The parent must be given as null for a host at the top level; leaving it out is
  // refused.
  for (const fault of [
    { label: '' },
    { label: 'x'.repeat(257) },
    { label: '😀'.repeat(129) },
    { notes: 'x'.repeat(10_001) },
    { tagIds: Array.from({ length: 65 }, newId) },
    { config: undefined },
    { parentGroupId: undefined },
  ])
    expect(Host.safeParse({ ...host, ...fault }).success).toBe(false)
})

test('cloud regions are validated by the rules of their provider', () => {
  // Gives undefined if the configuration is valid, as there is no error then.
  const regions = (provider: string, ...names: string[]) =>
    CloudSyncConfig.safeParse({ provider, enabled: true, regions: names }).error?.issues
  expect(regions('aws-ec2', 'eu-west-2')).toBeUndefined()
  expect(regions('digitalocean', 'nyc3')).toBeUndefined()
  // The path has the index of the faulty region, so the valid one before it is not blamed.
  expect(regions('aws-ec2', 'eu-west-2', 'eu_west')).toMatchObject([
    { path: ['regions', 1], message: 'Invalid region name' },
  ])
})

test('the settings of a key as an authority, and of its certificate server, are validated', () => {
  const stepCa = {
    url: 'https://ca.example',
    rootFingerprint: 'a'.repeat(64),
    provisioner: 'me',
    provisionerType: 'JWK',
    principals: ['me'],
  }
  const key = {
    ...base,
    type: 'key',
    label: 'work',
    keyType: 'ed25519',
    bits: 256,
    privateKey: '',
    publicKey: '',
    fingerprintSha256: '',
    comment: '',
    encrypted: false,
    passphrase: null,
    source: 'generated',
    ca: { maxValiditySec: 31_622_400, lastSerial: '18446744073709551615' },
    stepCa,
  }
  // The serial is the largest unsigned 64-bit number. It is kept as text because a JavaScript
  // number would round it.
  expect(SshKey.parse(key)).toEqual(key)
  for (const fault of [
    { ca: { maxValiditySec: 59, lastSerial: '1' } },
    { ca: { maxValiditySec: 31_622_401, lastSerial: '1' } },
    { ca: { maxValiditySec: 60, lastSerial: '1a' } },
    { stepCa: { ...stepCa, rootFingerprint: 'A'.repeat(64) } },
    { stepCa: { ...stepCa, principals: [] } },
  ])
    expect(SshKey.safeParse({ ...key, ...fault }).success).toBe(false)
})
