/*
 * Compares a changed connection with the unchanged one, and expects a common mark only if the
 * route, or host id, user name and host key together, stay the same.
 */
import { expect, test } from 'vitest'
import { isSameMachine, machineOf } from './machine.ts'

const connection = ({ hostId = 'web', host = 'old.example', username = 'ann', hostKeyFingerprint = 'its key' }) => ({
  hostId,
  built: { spec: { hops: [{ label: 'web', endpoint: { host, port: 22 }, auth: { username, allowPrompt: true } }] } },
  result: { hops: [{ hostKeyFingerprint }] },
})

// In the first case the routes differ, and "web ann its key" is the mark in common.
test.each([
  ['another address', { host: 'new.example' }, true],
  ['another account', { username: 'root' }, false],
  ['another address and key', { host: 'new.example', hostKeyFingerprint: 'another' }, false],
  ['another address, as a clone of it', { host: 'new.example', hostId: 'clone' }, false],
])('whether a host that has %s is still the same machine', (_, change, isSame) => {
  expect(isSameMachine(machineOf(connection(change)), machineOf(connection({})))).toBe(isSame)
})
