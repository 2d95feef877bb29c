/*
 * Checks what a window says in advance about team policies. The table puts questions to plain
 * data, without a bridge or React: undefined means allowed, and an object names the policy in the
 * way. The last test runs the hooks over a fake bridge and holds back the list of vaults, to see
 * what they claim before it arrives.
 */
import { QueryClientProvider } from '@tanstack/react-query'
import type { ReactNode } from 'react'
import { expect, test } from 'vitest'
import { renderHook } from 'vitest-browser-react'
import type { Vault } from '#core-model/records/entities'
import type { DevicePolicies } from '#core-model/policy/policy-catalogue'
import { installFakeBridge } from '../../../test/window/bridge.ts'
import { policyQuestions } from './policy-blocks.ts'
import { createQueryClient } from './queries.ts'
import { usePersonalCredentials } from './entities.ts'
import { useTeamPolicy } from './team-policy.ts'

/**
 * The policies of the first team are known; those of the second are listed as unavailable.
 */
const [strict, unread] = [crypto.randomUUID(), crypto.randomUUID()]

function vault(kind: Vault['kind'], teamId: string | null, permission: Vault['permission'] = 'edit'): Vault {
  return {
    id: crypto.randomUUID(),
    kind,
    name: kind,
    teamId,
    permission,
    keyVersion: 1,
    loggingEnabled: false,
    rotationRequired: false,
  }
}
const [local, personal] = [vault('local', null), vault('personal', null)]
/**
 * Only "ops" can be edited in the strict team. "archive" is read-only, so it can be a source but
 * not a target.
 */
const [ops, archive, foreign] = [vault('team', strict), vault('team', strict, 'view'), vault('team', unread)]
const vaults = [local, personal, ops, archive, foreign]

const policies: DevicePolicies = {
  teams: [
    {
      teamId: strict,
      teamName: 'Ops',
      items: [
        { key: 'items.copyOut', mode: 'locked', value: 'sameTeamOnly', reason: 'Audit' },
        { key: 'export.plaintext', mode: 'default', value: 'blocked' },
        { key: 'hosts.keysOnly', mode: 'locked', value: false },
      ],
    },
  ],
  personalOptIn: [strict],
  unavailable: [unread],
}
/**
 * The name "Other" can only come from this list of teams, because an unavailable team has no name
 * in the policies.
 */
const ask = policyQuestions(policies, vaults, [{ id: unread, name: 'Other' }])
/**
 * The expected answer to a refused copy. It carries the reason, but not the value of the policy.
 */
const KEPT = { teamId: strict, teamName: 'Ops', key: 'items.copyOut', mode: 'locked', reason: 'Audit' }

// One source in the team is enough to refuse a copy out of it. From "ops" no editable vault of the
// team is left, while from "archive" there is still "ops". A locked value of false forbids
// nothing, yet the override question returns it. A policy that cannot be read counts as a block.
test.each([
  ['a copy into a team', ask.copyOut([personal.id], ops.id), undefined],
  ['a copy within the team', ask.copyOut([archive.id], ops.id), undefined],
  ['a copy out of the team', ask.copyOut([local.id, ops.id], personal.id), KEPT],
  ['a copy with only a read-only vault left in the team', ask.copyOutNowhere([ops.id]), KEPT],
  ['a copy with a vault left in the team', ask.copyOutNowhere([archive.id]), undefined],
  ['a suggested ban', ask.plaintextExport([personal.id, ops.id])?.mode, 'default'],
  ['a value that allows', ask.keysOnly(ops.id), undefined],
  ['any value, for an override', ask.override(ops.id, 'hosts.keysOnly')?.mode, 'locked'],
  [
    'a policy that cannot be read',
    ask.keysOnly(foreign.id),
    { teamId: unread, teamName: 'Other', key: 'hosts.keysOnly', unavailable: true },
  ],
])('%s', (_, block, expected) => {
  expect(block).toEqual(expected)
})

test('policies count as loaded, and credentials are asked for, only when the vaults are known', async () => {
  // Resolved by hand further down, so that the policies arrive first.
  const listed = Promise.withResolvers<Vault[]>()
  const bridge = installFakeBridge({
    'policy.device': () => policies,
    'vaults.list': () => listed.promise,
    'entities.list': () => [],
  })
  const client = createQueryClient()
  const wrapper = ({ children }: { children: ReactNode }) => (
    <QueryClientProvider client={client}>{children}</QueryClientProvider>
  )
  const { result, rerender } = await renderHook(() => ({ policy: useTeamPolicy(), own: usePersonalCredentials() }), {
    wrapper,
  })
  // Reads the cache under the key that useTeamPolicy uses. Without this wait, "not loaded" could
  // just mean that the policies were still on their way.
  await expect.poll(() => client.getQueryData(['teams', 'policy', 'device'])).toBeDefined()
  await rerender()
  expect(result.current.policy.loaded).toBe(false)

  listed.resolve(vaults)
  await expect.poll(() => result.current.policy.loaded).toBe(true)
  expect(result.current.policy.keyStaysInTeam(ops.id)).toEqual(KEPT)
  // The exact list also shows that no request went out earlier without a vault, and none for the
  // other vaults.
  await expect
    .poll(() => bridge.asked('entities.list'))
    .toEqual([{ type: 'personal_credential', vaultId: personal.id }])
})
