/*
 * Tests the rules with small hand-made lists and lookups, and with records from a generated
 * library where a complete one is needed. Failures are compared with their paths, because these
 * say which position in a list is wrong. Successes are mostly compared with the shared OK object
 * itself.
 */
import { expect, test } from 'vitest'
import { makeLibrary } from '../../../test/profile/library.ts'
import {
  OK,
  validateGroupParent,
  validateHostChain,
  validateTagUnique,
  validateVaultRefs,
  validateWorkspace,
} from './entity-rules.ts'
import type { LayoutNode, WorkspaceTab } from './workspace.ts'

const { groups, hosts, tags } = makeLibrary(1, 1)

test.each([
  ['a', 'a', 'A group cannot be its own parent'],
  ['a', 'c', 'A group cannot be moved under its own descendant'],
  ['c', 'a', null],
  ['a', 'gone', null],
  ['a', null, null],
  ['a', 'x', null],
])('group %s under %s: %s', (groupId, newParentId, message) => {
  // The groups x and y are already each other's parent. Moving a under x must still come to an
  // end, and is allowed because a is not in that circle.
  const parents = { a: null, b: 'a', c: 'b', x: 'y', y: 'x' }
  const list = Object.entries(parents).map(([id, parentGroupId]) => ({ id, parentGroupId }))
  const expected = message ? { ok: false, errors: [{ path: 'parentGroupId', code: 'GROUP_CYCLE', message }] } : OK
  expect(validateGroupParent(groupId, newParentId, list)).toEqual(expected)
})

test('each invalid position in a list of jump hosts is reported', () => {
  // The first x is fine. The second m is also missing, but is reported only as a repetition, since
  // each position gets one problem.
  expect(validateHostChain({ id: 'h' }, ['x', 'm', 'h', 'm', 'x'], [{ id: 'h' }, { id: 'x' }])).toEqual({
    ok: false,
    errors: [
      { path: 'config.hostChain.1', code: 'CHAIN_MISSING', message: 'Host chain references a missing host' },
      { path: 'config.hostChain.2', code: 'CHAIN_CYCLE', message: 'Host chain contains the target host' },
      { path: 'config.hostChain.3', code: 'CHAIN_CYCLE', message: 'Host chain contains a host twice' },
      { path: 'config.hostChain.4', code: 'CHAIN_CYCLE', message: 'Host chain contains a host twice' },
    ],
  })
  expect(validateHostChain({ id: 'h' }, ['x'], new Map([['x', { id: 'x' }]]))).toBe(OK)
})

test('a reference must not leave its vault, if the record exists and the reference is used', () => {
  // Only k is found, and in another vault. The tag 'gone' and the jump host h are not found, which
  // is no problem for this rule.
  const elsewhere = (id: string) => (id === 'k' ? { vaultId: 'other', type: 'key' as const } : null)
  const host = { ...hosts[0]!, tagIds: ['gone'], config: { keyId: 'k' } }
  expect(validateVaultRefs(host, elsewhere)).toEqual({
    ok: false,
    errors: [{ path: 'config.keyId', code: 'CROSS_VAULT_REF', message: 'Referenced key is in a different vault' }],
  })
  // With a personal login the saved key is not used, so its vault does not matter.
  expect(validateVaultRefs({ ...host, config: { keyId: 'k', credentialsFromPersonal: true } }, elsewhere)).toBe(OK)
  expect(validateVaultRefs({ ...groups[0]!, config: { hostChain: ['h', 'k'] } }, elsewhere)).toMatchObject({
    errors: [{ path: 'config.hostChain.1' }],
  })
})

test('a tab holds at most 16 panes', () => {
  const pane: LayoutNode = { type: 'pane', paneId: 'p', spec: { kind: 'local' } }
  // All children are the same pane object, which is enough because panes are counted by position.
  const tab = (panes: number): WorkspaceTab => ({
    title: '',
    root: { type: 'split', direction: 'row', sizes: [], children: Array(panes).fill(pane) },
    viewMode: 'split',
    focusedPaneId: 'p',
  })
  expect(validateWorkspace({ tabs: [tab(16)] })).toBe(OK)
  expect(validateWorkspace({ tabs: [tab(16), tab(17)] })).toEqual({
    ok: false,
    errors: [{ path: 'tabs.1.root', code: 'TOO_MANY_PANES', message: 'A tab can hold at most 16 panes (has 17)' }],
  })
})

test('tag names are unique within a vault', () => {
  // The name differs from 'prod' in case and spaces, but still counts as the same. The tag itself
  // is in the first list and must not clash with its own name.
  const tag = { ...tags[0]!, name: ' Prod ' }
  expect(validateTagUnique(tag, [tag, { ...tag, id: 'o', vaultId: 'other' }])).toBe(OK)
  expect(validateTagUnique(tag, [{ ...tag, id: 'o', name: 'prod' }])).toMatchObject({
    errors: [{ code: 'TAG_DUPLICATE' }],
  })
})
