import { expect, test } from 'vitest'
import { refusalOf } from './rights.ts'

const personal = { permission: 'owner', teamId: null } as const
const team = { permission: 'edit', teamId: 'ops' } as const
const viewed = { permission: 'view', teamId: 'ops' } as const

test.each([
  ['edit', { type: 'host' }, team, undefined],
  ['add', { type: 'host' }, personal, undefined],
  ['add', { type: 'host' }, team, 'TEAM_POLICY_HOSTS'],
  ['add', { type: 'group' }, team, undefined],
  ['delete', { type: 'host' }, viewed, 'PERMISSION_DENIED_viewOnly'],
  ['add', { type: 'host' }, viewed, 'PERMISSION_DENIED_viewOnly'],
  ['add', { type: 'connection_history' }, viewed, undefined],
  ['add', { type: 'command_history' }, viewed, undefined],
  ['delete', { type: 'connection_history', localOnly: true }, viewed, undefined],
  ['delete', { type: 'connection_history', localOnly: false }, viewed, 'PERMISSION_DENIED_viewOnly'],
  ['edit', { type: 'host' }, undefined, 'VAULT_NOT_FOUND_gone'],
] as const)(
  'to %s %j in the vault %j is refused as %s, if members may not add hosts',
  (change, record, vault, reason) => {
    expect(refusalOf(change, record, vault, () => false)).toBe(reason)
  },
)
