import { expect, test } from 'vitest'
import { newId } from '#core-model/ids'
import type { InvokeChannel } from './channels.ts'
import { invokeContract } from './invoke.ts'

const id = newId()
const record = { id, vaultId: id, createdAt: 1, updatedAt: 2 }
const row = { revision: 3, dirty: false, localOnly: true }
const key = {
  ...record,
  type: 'key',
  label: 'deploy',
  keyType: 'ed25519',
  bits: 256,
  publicKey: 'ssh-ed25519 AAAA',
  fingerprintSha256: 'SHA256:x',
  comment: '',
  encrypted: false,
  source: 'generated',
}
const identity = { ...record, type: 'identity', label: 'ops', username: 'ops', keyId: null }
const credential = { ...record, type: 'personal_credential', targetHostId: id }

test.each<[InvokeChannel, given: object, answered: object]>([
  [
    'entities.get',
    { ...key, ...row, privateKey: 'secret', passphrase: 'secret', hasPrivateKey: true },
    { ...key, ...row, hasPrivateKey: true },
  ],
  ['entities.save', { ...identity, ...row, password: 'secret' }, { ...identity, ...row }],
  ['entities.list', [{ ...credential, ...row, password: 'secret' }], [{ ...credential, ...row }]],
])('%s answers no secret that its handler left in', (channel, given, answered) => {
  expect(invokeContract[channel].out.parse(given)).toEqual(answered)
})

test.each<[InvokeChannel, payload: object]>([
  ['settings.set', { patch: {} }],
  ['entities.save', { entity: key }],
  ['entities.save', { entity: identity }],
  ['entities.moveToGroup', { ids: [id], parentGroupId: null }],
])('%s takes %j as it is', (channel, payload) => {
  expect(invokeContract[channel].in.parse(payload)).toEqual(payload)
})

test.each<[InvokeChannel, payload: unknown]>([
  ['vaults.list', {}],
  ['settings.set', { patch: { colour: 'red' } }],
  ['entities.delete', { ids: [] }],
  ['entities.moveToGroup', { ids: [id] }],
  ['entities.get', { id: null }],
])('%s refuses %j', (channel, payload) => {
  expect(invokeContract[channel].in.safeParse(payload).success).toBe(false)
})

test('a request without result refuses null', () => {
  expect(invokeContract['entities.delete']!.out.safeParse(null).success).toBe(false)
})
