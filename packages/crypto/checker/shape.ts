/*
 * Checks one statement for contradictions within itself. mustHaveShape runs the checks in a fixed
 * order and throws at the first violation, while checkShape turns that throw into a returned
 * Refusal. vaults and keys cover the vault lists, and no gives these refusals the rule name
 * 'shape'.
 */
import { byUser } from '../statements/shared-rows.ts'
import { KEY_VERSION_MAX, type KeyHistory, type TeamStatementV3 } from '../statements/statement-v3.ts'
import { refusalOf, refuse, type Refusal } from './refusal.ts'

/**
 * In minutes, from none to one day. Values in between, such as 30, are refused.
 */
const RELAX_DELAYS: readonly number[] = [0, 15, 60, 240, 1440]
const TOMBSTONE_FIELDS = ['vaultId', 'epoch', 'signedBy', 'purgedAt']

/** The rules that a version 3 statement must follow on its own, without its predecessor. */
export function checkShape(statement: TeamStatementV3): Refusal | null {
  return refusalOf(() => mustHaveShape(statement))
}

export function mustHaveShape(s: TeamStatementV3): void {
  const owners = s.members.filter(({ role }) => role === 'owner').map(byUser)
  if (owners.length !== 1 || owners[0] !== s.ownerId) no('members', 'Exactly one owner row, the ownerId')
  vaults(s)
  if (!RELAX_DELAYS.includes(s.governance.relaxDelayMinutes)) {
    no('governance.relaxDelayMinutes', 'Not one of the delays')
  }
  for (const { key, mode, value, prior, effectiveAt } of s.policy.items) {
    const path = `policy.items[${key}]`
    const isRemoval = mode === 'unset'
    // An item is either settled, with neither field, or waiting, with both.
    if ((prior === undefined) !== (effectiveAt === undefined)) no(path, 'prior and effectiveAt come together')
    if (isRemoval !== (value === undefined)) no(path, 'Only a pending removal has no value')
    if (isRemoval && !prior) no(path, 'unset exists only while a removal is pending')
  }
  if (s.checkpoint && s.supersedes) no('checkpoint', 'A checkpoint does not supersede')
  // An equal epoch is refused too, because a statement cannot replace itself.
  if (s.supersedes && s.supersedes.epoch >= s.epoch) no('supersedes.epoch', 'supersedes names a later epoch')
}

function vaults(s: TeamStatementV3): void {
  // Shared by both lists, so an id that is live and deleted at once is also a duplicate.
  const seen = new Set<string>()
  for (const vault of [...s.vaults, ...s.deletedVaults]) {
    const { vaultId } = vault
    if (seen.has(vaultId)) no(`vaults[${vaultId}]`, 'A vault listed twice')
    seen.add(vaultId)
    // Live vaults and deletion records both carry a key history. Only a tombstone has purgedAt.
    if (!('purgedAt' in vault)) keys(vault)
    else if (Object.keys(vault).some((field) => !TOMBSTONE_FIELDS.includes(field))) {
      no(`deletedVaults[${vaultId}]`, 'A tombstone holds only vaultId, epoch, signedBy and purgedAt')
    }
  }
  const members = new Set(s.members.map(byUser))
  for (const { vaultId, access } of s.vaults) {
    const stranger = access.find(({ userId }) => !members.has(userId))
    if (stranger) no(`vaults[${vaultId}].access[${stranger.userId}]`, 'Access for someone not in the team')
  }
}

function keys({ vaultId, keyVersion, legacyThrough, keyCommits }: KeyHistory): void {
  const path = `vaults[${vaultId}]`
  if (keyVersion > KEY_VERSION_MAX) no(`${path}.keyVersion`, 'keyVersion above KEY_VERSION_MAX')
  // With keyVersion 4, legacyThrough may be 0 to 4, and the k of a commitment 1 to 4.
  if (legacyThrough < 0 || legacyThrough > keyVersion) no(`${path}.legacyThrough`, 'legacyThrough above keyVersion')
  if (keyCommits.some(({ k }) => k < 1 || k > keyVersion)) {
    no(`${path}.keyCommits`, 'A commitment for a version that does not exist')
  }
}

function no(path: string, message: string): never {
  return refuse('shape', path, message)
}
