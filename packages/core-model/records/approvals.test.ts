/*
 * Checks when a port forward must be approved, when an earlier approval stops matching, and which
 * addresses count as loopback. The rule and vault below need no approval, and each further row of
 * the first table changes one of the two, so a different result comes from that change. The last
 * test checks the stamps of a host.
 */
import { expect, test } from 'vitest'
import { forwardApprovalKey, forwardApprovalNeeded, isLoopbackAddress } from './approvals.ts'
import type { Vault } from './entities.ts'
import type { PortForwardRule } from './forwards.ts'
import type { Host } from '../hosts/hosts.ts'
import { entityStamp } from './stamps.ts'

const id = '0190a1b2-0000-7000-8000-000000000000'
const base = { id, vaultId: id, createdAt: 1, updatedAt: 2 }
const rule: PortForwardRule = {
  ...base,
  type: 'port_forward_rule',
  label: 'web',
  kind: 'local',
  hostId: id,
  bindAddress: ' 127.0.0.1 ',
  bindPort: 8080,
  destHost: 'web1',
  destPort: 80,
  autoStart: 'none',
}
const vault: Vault = {
  id,
  kind: 'personal',
  name: 'Personal',
  teamId: null,
  permission: 'owner',
  keyVersion: 1,
  loggingEnabled: true,
  rotationRequired: false,
}

test.each([
  [rule, vault, null],
  [{ ...rule, bindAddress: '' }, vault, null],
  [{ ...rule, bindAddress: '0.0.0.0' }, vault, { exposed: true, shared: false, bindAddress: '0.0.0.0' }],
  [rule, { ...vault, permission: 'edit' as const }, { exposed: false, shared: true, vaultName: 'Personal' }],
  [rule, { ...vault, kind: 'team' as const }, { exposed: false, shared: true }],
  [rule, undefined, { exposed: false, shared: true, bindAddress: '127.0.0.1', destHost: 'web1' }],
])('%j in %j needs an approval: %j', (asked, of, approval) => {
  const needed = forwardApprovalNeeded(asked, of)
  if (approval) expect(needed).toMatchObject(approval)
  else expect(needed).toBeNull()
})

test('an approval is valid until the rule or its host changes, and survives a sync', () => {
  const target = { label: 'web1', address: 'web1', port: 22, hostKeys: ['a'] }
  const key = forwardApprovalKey(rule, target)
  // The label of the target is not part of the key, so renaming the host does not ask the person
  // again.
  expect(forwardApprovalKey({ ...rule, seq: 3, updatedBy: id }, { ...target, label: 'renamed' })).toBe(key)
  expect(forwardApprovalKey({ ...rule, destPort: 81 }, target)).not.toBe(key)
  expect(forwardApprovalKey(rule, { ...target, hostKeys: ['b'] })).not.toBe(key)
  expect(forwardApprovalKey(rule)).not.toBe(key)
})

// '127.0.0.1.example' is a host name that only begins like a loopback address, and '::' listens on
// all interfaces.
test.each([
  ['[::1]', true],
  ['LOCALHOST', true],
  ['127.1.2.3', true],
  ['127.0.0.1.example', false],
  ['::', false],
])('%s is this machine: %s', (address, isLoopback) => expect(isLoopbackAddress(address)).toBe(isLoopback))

test('a stamp differs for each version, but ignores metadata and stored passwords', () => {
  const proxy = { type: 'socks5' as const, host: 'p', port: 1080 }
  const host: Host = {
    ...base,
    type: 'host',
    label: 'a',
    address: 'a',
    parentGroupId: null,
    tagIds: [],
    notes: '',
    config: { proxy },
  }
  const stamp = entityStamp(host)
  // Passwords are left out at both depths, directly in the config and inside the proxy.
  expect(entityStamp({ ...host, seq: 9, config: { password: 'x', proxy: { ...proxy, password: 'y' } } })).toBe(stamp)
  expect(entityStamp({ ...host, updatedAt: 3 })).not.toBe(stamp)
  expect(entityStamp({ ...host, config: {} })).not.toBe(stamp)
})
