/*
 * Checks the rules that a statement must meet without a predecessor. Each row edits a copy of the
 * valid fixture team and names the path that checkShape must report, or undefined if the statement
 * stays valid. Only the path is compared, not the message.
 */
import { expect, test } from 'vitest'
import { guest, newVault, owner, team, uuid, VAULT, type Edit } from '../../../test/profile/team.ts'
import { checkShape } from './shape.ts'
import { deletionOf } from './vaults.ts'

const vault = team.vaults[0]!
/**
 * Has exactly the four permitted fields, under an id that no fixture vault uses.
 */
const tombstone = { vaultId: uuid(101), epoch: 1, signedBy: owner.userId, purgedAt: 1 }
const V = `vaults[${VAULT}]`
/**
 * The item has neither value nor prior until a row adds them, so policy({}) is refused for its
 * missing value.
 */
const policy =
  (item: object): Edit =>
  (s) =>
    (s.policy.items = [{ key: 'ai.mode', mode: 'locked', ...item }])
const prior = { value: 'off', mode: 'locked' } as const

// Some limits are tested from both sides: superseding the epoch just below is valid, superseding
// the statement's own epoch is not.
test.each<[string | undefined, Edit]>([
  [undefined, (s) => s.deletedVaults.push(tombstone)],
  [undefined, policy({ mode: 'unset', prior, effectiveAt: 1 })],
  [undefined, (s) => (s.supersedes = { epoch: team.epoch - 1, hash: '' })],
  ['members', (s) => (s.members[0]!.role = 'admin')],
  ['members', (s) => (s.ownerId = guest.userId)],
  [V, (s) => s.deletedVaults.push(deletionOf(vault, 1, owner.userId, 0))],
  [`deletedVaults[${uuid(101)}]`, (s) => s.deletedVaults.push(Object.assign({ logging: true }, tombstone))],
  [`${V}.keyVersion`, (s) => (s.vaults[0]!.keyVersion = 2 ** 20 + 1)],
  [`${V}.legacyThrough`, (s) => (s.vaults[0]!.legacyThrough = 2)],
  [`${V}.keyCommits`, (s) => (s.vaults[0]!.keyCommits[0]!.k = 2)],
  [`${V}.access[${uuid(7)}]`, (s) => s.vaults[0]!.access.push({ userId: uuid(7), permission: 'view' })],
  // A duplicate is reported before a limit that is checked later.
  [V, (s) => s.vaults.push(vault, newVault(uuid(102), { keyVersion: 2 ** 21 }))],
  ['governance.relaxDelayMinutes', (s) => (s.governance.relaxDelayMinutes = 30)],
  ['policy.items[ai.mode]', policy({ value: 'on', effectiveAt: 1 })],
  ['policy.items[ai.mode]', policy({ mode: 'unset' })],
  ['policy.items[ai.mode]', policy({})],
  ['checkpoint', (s) => Object.assign(s, { checkpoint: true, supersedes: { epoch: 1, hash: '' } })],
  ['supersedes.epoch', (s) => (s.supersedes = { epoch: team.epoch, hash: '' })],
])('a statement is refused by itself: %s (%#)', (path, edit) => {
  const statement = structuredClone(team)
  edit(statement)
  expect(checkShape(statement)?.path).toBe(path)
})
