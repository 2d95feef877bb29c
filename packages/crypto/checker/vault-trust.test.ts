/*
 * Checks what a signed statement allows: which senders may have sealed a version of a vault key,
 * and which permission a user has at a given time. Both tests work on a changed copy of the
 * fixture statement.
 */
import { expect, test } from 'vitest'
import { admin, guest, member, owner, team, uuid, VAULT, type Person } from '../../../test/profile/team.ts'
import { envelopeAllowed, signedVaultPolicy } from './vault-trust.ts'

test('keys are accepted from the owner, and from former owners up to their last version', () => {
  const statement = {
    ...team,
    vaults: [{ ...team.vaults[0]!, keyVersion: 5 }],
    formerOwners: [{ userId: guest.userId, fp: guest.fp, upTo: [{ vaultId: VAULT, keyVersion: 3 }] }],
  }
  // Probes versions on both sides of the former owner's limit of 3 and the vault's current version
  // 5, and returns those that are accepted.
  const versions = ({ userId }: Person, fp: string, vaultId = VAULT) =>
    [0, 1, 3, 4, 5, 6].filter((version) => envelopeAllowed(statement, vaultId, version, userId, fp))
  expect(versions(owner, owner.fp)).toEqual([0, 1, 3, 4, 5])
  expect(versions(owner, admin.fp)).toEqual([])
  expect(versions(guest, guest.fp)).toEqual([0, 1, 3])
  expect(versions(guest, owner.fp)).toEqual([])
  expect(versions(admin, admin.fp)).toEqual([])
  // Even the owner is refused for a vault that the statement does not list.
  expect(versions(owner, owner.fp, uuid(101))).toEqual([])
})

test('a member has the access of the signed statement until it expires', () => {
  const [vault] = structuredClone(team.vaults)
  vault!.access[1]!.expiresAt = 10
  const statement = { ...team, vaults: [vault!] }
  const permission = ({ userId }: Person, now: number) => signedVaultPolicy(statement, VAULT, userId, now)?.permission
  expect(permission(owner, 0)).toBe('owner')
  expect(permission(admin, 10)).toBe('edit')
  expect(permission(member, 9)).toBe('view')
  // Access ends at expiresAt itself: valid at 9, gone at 10.
  expect(permission(member, 10)).toBeUndefined()
  expect(permission(guest, 0)).toBeUndefined()
  expect(signedVaultPolicy(statement, uuid(101), owner.userId, 0)).toBeNull()
})
