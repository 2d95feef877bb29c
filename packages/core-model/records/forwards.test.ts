/*
 * Checks that the port forward schema fills in the loopback bind address and demands a destination
 * from a local forward.
 */
import { expect, test } from 'vitest'
import { PortForwardRule } from './forwards.ts'
import { newId } from '../ids.ts'

test('a forward needs a destination unless it is dynamic', () => {
  const rule = {
    id: newId(),
    vaultId: newId(),
    createdAt: 1,
    updatedAt: 1,
    type: 'port_forward_rule',
    label: '',
    kind: 'dynamic',
    hostId: newId(),
    bindPort: 1080,
    autoStart: 'none',
  }
  expect(PortForwardRule.parse(rule)).toEqual({ ...rule, bindAddress: '127.0.0.1' })
  const local = { ...rule, kind: 'local', destHost: 'db', destPort: 5432 }
  expect(PortForwardRule.safeParse(local).success).toBe(true)
  // Either gap gives exactly one issue, and it sits on `destHost` even when only the port is
  // missing.
  for (const missing of [{ destHost: '' }, { destPort: undefined }])
    expect(PortForwardRule.safeParse({ ...local, ...missing }).error?.issues).toMatchObject([
      { path: ['destHost'], message: 'Destination required' },
    ])
})
