/*
 * Exercises the encoding, decoding, signing and opening of team statements. Two samples, `old` for
 * version 2 and `full` for version 3, are already in canonical form; the tables alter one path at
 * a time with `changed` and serialise the result with `bytesOf`, which skips the encoder so that
 * disorder and unknown properties reach the decoder intact. The expected reasons depend on the
 * order of the decoder's checks, because the first failure decides the message. The last group
 * signs the imported `team` once and then varies the wire fields, the key or the size.
 */
import { describe, expect, test } from 'vitest'
import { fromB64U, toB64U, utf8 } from '#core-model/bytes'
import { canonicalJson } from '#core-model/canonical-json'
import { admin, commitment, guest, member, owner, provider, team, uuid, VAULT } from '../../../test/profile/team.ts'
import {
  decodeAnyTeamStatement,
  encodeAnyTeamStatement,
  openAnyTeamStatement,
  signAnyTeamStatement,
  teamStatementHash,
  TEAM_STATEMENT_DECODER_CAP,
} from './codec.ts'
import type { TeamStatementV2 } from './statement-v2.ts'
import type { TeamStatementV3 } from './statement-v3.ts'

/**
 * The rows stand in the order that the encoder produces, so this object can be compared directly
 * with what the decoder returns. Reversing `members`, as a case below does, makes the body
 * non-canonical. The key version 0 in `upTo` is the lowest accepted, since -1 is refused.
 */
const old: TeamStatementV2 = {
  v: 2,
  teamId: 'team',
  epoch: 1,
  name: '',
  ownerId: 'a',
  issuedAt: 0,
  prev: null,
  members: [
    { userId: 'a', fp: owner.fp, role: 'owner' },
    { userId: 'b', fp: admin.fp, role: 'member' },
  ],
  vaults: [
    {
      vaultId: 'v',
      keyVersion: 1,
      access: [
        { userId: 'a', permission: 'edit', expiresAt: 5 },
        { userId: 'b', permission: 'view' },
      ],
      logging: true,
    },
  ],
  transferTo: { userId: 'b', fp: admin.fp, leave: true },
  formerOwners: [{ userId: 'c', fp: guest.fp, upTo: [{ vaultId: 'v', keyVersion: 0 }] }],
  recordSessions: true,
}

/**
 * Fills the lists that the tests need and keeps them in canonical order. The closed versions 2 and
 * 10 show that key versions are sorted as numbers: compared as strings, "10" would come before
 * "2". The two deleted vaults have different shapes, one with key data and `purgeAfter`, the other
 * with just `purgedAt`.
 */
const full: TeamStatementV3 = {
  ...team,
  supersedes: { epoch: 3, hash: 'b'.repeat(64) },
  removed: [{ userId: uuid(5), fp: guest.fp }],
  roles: [{ roleId: 'ops', name: 'Bereitschaft é', perms: ['vaults.rotate', 'vaults.share'] }],
  deletedVaults: [
    {
      vaultId: uuid(101),
      keyVersion: 1,
      legacyThrough: 0,
      keyCommits: [{ k: 1, c: commitment('a') }],
      logging: false,
      epoch: 2,
      signedBy: owner.userId,
      purgeAfter: 9,
    },
    { vaultId: uuid(102), epoch: 2, signedBy: owner.userId, purgedAt: 9 },
  ],
  closedVersions: [
    { vaultId: VAULT, k: 2 },
    { vaultId: VAULT, k: 10 },
  ],
  policy: {
    items: [
      { key: 'ai.approvedProviders', value: ['https://a', 'https://b'], mode: 'default', reason: 'ours' },
      { key: 'lock.maxMinutes', mode: 'unset', prior: { value: 5, mode: 'locked' }, effectiveAt: 1 },
      { key: 'lock.required', value: false, mode: 'locked' },
    ],
  },
}

/** Returns a copy with another value at a path. Undefined removes the property, because canonical JSON omits it. */
function changed(value: object, path: string, to: unknown): object {
  // Takes the first segment and recurses into that property with the rest. For `roles.0.name` it
  // replaces the name in a copy of the role, that role in a copy of the list, and the list in a
  // copy of the statement, so the shared samples stay unaltered between cases.
  const [name = '', ...rest] = path.split('.')
  const next = rest.length > 0 ? changed(Reflect.get(value, name), rest.join('.'), to) : to
  // An index equal to the length of the list appends, because `toSpliced` then finds nothing to
  // remove. `formerOwners.0.upTo.1` thus adds a second row to a list of one, which is how the
  // duplicate cases are built.
  return Array.isArray(value) ? value.toSpliced(Number(name), 1, next) : { ...value, [name]: next }
}

/**
 * Canonical JSON without the sorting and filtering of the statement encoder, so a list in the
 * wrong order keeps that order in the bytes.
 */
const bytesOf = (value: unknown): Uint8Array => utf8(canonicalJson(value))
/**
 * Matches the error that `must` in `fields.ts` throws. Comparing the whole message ensures that a
 * case fails for the intended reason and not for an earlier one.
 */
const malformed = (reason: string) => ({
  code: 'CRYPTO_BAD_SIGNATURE',
  message: `Team statement is malformed: ${reason}`,
})

// Version 1 is covered by relabelling the version 2 sample, which works because a version 1 body
// may also contain the recording and logging fields.
test.each([old, { ...old, v: 1 } as const, team, full])('decoding and encoding returns the same bytes', (statement) => {
  const bytes = encodeAnyTeamStatement(statement)
  expect(decodeAnyTeamStatement(bytes)).toEqual(statement)
  expect(encodeAnyTeamStatement(decodeAnyTeamStatement(bytes))).toEqual(bytes)
})

test('lists are sorted, and unknown properties are omitted', () => {
  // Reversing is enough to disturb each list here that has at least two rows. The extra `note` has
  // to vanish on encoding; a received body that contains such a property is refused instead, as
  // the `note` case of version 2 shows.
  const shuffled: TeamStatementV3 = {
    ...full,
    members: full.members.toReversed().map((row) => ({ ...row, note: 'x' })),
    roles: full.roles.map((role) => ({ ...role, perms: role.perms.toReversed() })),
    deletedVaults: full.deletedVaults.toReversed(),
    closedVersions: full.closedVersions.toReversed(),
    policy: { items: full.policy.items.toReversed() },
  }
  expect(encodeAnyTeamStatement(shuffled)).toEqual(encodeAnyTeamStatement(full))
})

test('the oldest bodies have no fields for recording and logging', () => {
  // Setting a property to undefined leaves it out of the canonical JSON, so these bytes contain
  // neither `logging` nor `recordSessions`.
  const vaults = old.vaults.map((vault) => ({ ...vault, logging: undefined }))
  const bare = { ...old, v: 1, vaults, recordSessions: undefined }
  const decoded = decodeAnyTeamStatement(bytesOf(bare))
  expect(decoded).toEqual({ ...old, v: 1, recordSessions: false, vaults: [{ ...old.vaults[0], logging: false }] })
  // Decoding fills in false for the absent fields, and encoding then writes them out. The bytes
  // therefore differ from those received, which is why a hash or signature check must use the
  // received bytes.
  expect(encodeAnyTeamStatement(decoded)).not.toEqual(bytesOf(bare))
  // Here `recordSessions` is absent while the vault has `logging`. The fields may be missing
  // together, but not in this mixture.
  const mixed = changed(bare, 'vaults.0.logging', false)
  expect(() => decodeAnyTeamStatement(bytesOf(mixed))).toThrow(expect.objectContaining(malformed('vault')))
})

describe('a body is refused with the first reason', () => {
  // Each row gives the expected reason, the path and the new value. The versions '1', 0 and 3.5
  // are not integers from 4 upwards, so they don't count as newer and end in the older decoder.
  // Undefined tests a missing property: `prev` may be null, as in the sample, but not absent.
  test.each<[string, string, unknown]>([
    ['unknown version', 'v', '1'],
    ['unknown version', 'v', 0],
    ['unknown version', 'v', 3.5],
    ['header', 'recordSessions', undefined],
    ['prev', 'prev', undefined],
    ['lists', 'vaults', {}],
    ['member', 'members.0.fp', owner.fp.toUpperCase()],
    ['vault', 'vaults.0.logging', undefined],
    ['access', 'vaults.0.access.0.permission', 'owner'],
    ['access end', 'vaults.0.access.0.expiresAt', 0],
    ['access listed twice', 'vaults.0.access.1.userId', 'a'],
    ['former owner keys', 'formerOwners.0.upTo.0.keyVersion', -1],
    ['former owner vault listed twice', 'formerOwners.0.upTo.1', { vaultId: 'v', keyVersion: 1 }],
    ['member listed twice', 'members.1.userId', 'a'],
    ['transferTo', 'transferTo', undefined],
    ['transferTo', 'transferTo.leave', false],
    ['not canonical', 'members', old.members.toReversed()],
    ['not canonical', 'note', 1],
  ])('version 2: %s, %s', (reason, path, value) => {
    const decode = () => decodeAnyTeamStatement(bytesOf(changed(old, path, value)))
    expect(decode).toThrow(expect.objectContaining(malformed(reason)))
  })

  // Several rows sit one step beyond a limit, such as key version 2 ** 20 + 1 or 257 policy items.
  // The name limit counts an emoji once although it takes two UTF-16 units: 281 are refused, while
  // 280, or 560 units, pass below. A decomposed accent and a text direction control are refused
  // too. A `keyVersion` on the purged vault is reported as not canonical, because the row itself
  // is accepted and the property is lost on encoding again.
  test.each<[string, string, unknown]>([
    ['header', 'checkpoint', false],
    ['prev', 'prev', undefined],
    ['supersedes', 'supersedes.hash', undefined],
    ['closedVersions', 'closedVersions', null],
    ['member', 'members.0.userId', 'AAAAAAAA-0000-4000-8000-000000000001'],
    ['member role', 'members.0.roleId', 'x'.repeat(257)],
    ['tombstone', 'removed.0.fp', null],
    ['role', 'roles.0.name', '😀'.repeat(281)],
    ['role', 'roles.0.name', 'e\u0301'],
    ['role', 'roles.0.name', 'a\u202eb'],
    ['role perm listed twice', 'roles.0.perms', ['a', 'a']],
    ['role', 'roles.0.perms', Array.from({ length: 65 }, (_, i) => `p${i}`)],
    ['governance', 'governance.relaxApproval', undefined],
    ['vault key version', 'vaults.0.keyVersion', 2 ** 20 + 1],
    ['vault key version', 'vaults.0.legacyThrough', 2],
    ['access end', 'vaults.0.access.0.expiresAt', 0],
    ['commitment', 'vaults.0.keyCommits', undefined],
    ['commitment', 'vaults.0.keyCommits.0.c', 'short'],
    ['commitment listed twice', 'vaults.0.keyCommits.1', { k: 1, c: commitment('b') }],
    ['deleted vault', 'deletedVaults.0.legacyThrough', 2],
    ['deleted commitment listed twice', 'deletedVaults.0.keyCommits.1', { k: 1, c: commitment('b') }],
    ['deleted vault', 'deletedVaults.1.purgedAt', -1],
    ['not canonical', 'deletedVaults.1.keyVersion', 1],
    ['vault listed twice', 'deletedVaults.0.vaultId', VAULT],
    ['closed version listed twice', 'closedVersions.1.k', 2],
    ['policy', 'policy.items', Array.from({ length: 257 }, (_, i) => ({ key: `k${i}`, value: 1, mode: 'locked' }))],
    ['policy key', 'policy.items.0.key', 'a..b'],
    ['policy key', 'policy.items.0.key', '1a'],
    ['policy key', 'policy.items.0.key', 'a'.repeat(65)],
    ['policy reason', 'policy.items.0.reason', ''],
    ['policy value entry listed twice', 'policy.items.0.value', ['b', 'b']],
    ['not canonical', 'policy.items.0.value', ['b', 'a']],
    ['policy value', 'policy.items.2.value', 1.5],
    ['policy value', 'policy.items.1.prior.value', undefined],
    ['policy prior', 'policy.items.1.prior.mode', 'unset'],
    ['not canonical', 'roles.0.perms', ['b', 'a']],
  ])('version 3: %s, %s', (reason, path, value) => {
    const decode = () => decodeAnyTeamStatement(bytesOf(changed(full, path, value)))
    expect(decode).toThrow(expect.objectContaining(malformed(reason)))
  })

  // The accepted side of the limits above. The policy value -5 passes where 1.5 fails, so numbers
  // must be whole but may be negative, and an `unset` item may lack its `prior`.
  test.each<[string, unknown]>([
    ['vaults.0.keyVersion', 2 ** 20],
    ['vaults.0.legacyThrough', 1],
    ['roles.0.name', '😀'.repeat(280)],
    ['policy.items.2.value', -5],
    ['policy.items.1.prior', undefined],
    ['name', ''],
  ])('version 3, another %s passes', (path, value) => {
    expect(() => decodeAnyTeamStatement(bytesOf(changed(full, path, value)))).not.toThrow()
  })
})

// Apart from the first, these texts parse to the same statement as `team` and differ only in their
// bytes. With the duplicate `epoch`, the last value wins and gives 7 again. Only the comparison
// with the encoded form can detect them.
test.each([
  ['{', 'not JSON'],
  [`${canonicalJson(team)} `, 'not canonical'],
  [`\ufeff${canonicalJson(team)}`, 'not canonical'],
  [canonicalJson(team).replace('"epoch":7', '"epoch":7.0'), 'not canonical'],
  [canonicalJson(team).replace('"epoch":7', '"epoch":6,"epoch":7'), 'not canonical'],
])('only canonical values are accepted', (text, reason) => {
  expect(() => decodeAnyTeamStatement(utf8(text))).toThrow(expect.objectContaining(malformed(reason)))
})

/** A team whose body has exactly this length in bytes. */
function sized<T extends TeamStatementV2 | TeamStatementV3>(statement: T, length: number): T {
  // Each `x` takes one byte, so the name makes up the difference to the size with an empty name.
  // The length must not be below that size, because `repeat` throws on a negative count.
  return { ...statement, name: 'x'.repeat(length - bytesOf({ ...statement, name: '' }).length) }
}

test('a body whose canonical form exceeds the limit is reported as malformed, and not as a newer version', () => {
  const large = sized({ ...team, issuedAt: 1e12 }, TEAM_STATEMENT_DECODER_CAP + 1)
  // Writing the number as `1e12` saves 9 characters, so a body of cap + 1 bytes shrinks to cap - 8
  // and passes the size check. Encoding it again restores the long form and exceeds the cap. The
  // decoder must then report a mismatch, not the `CRYPTO_BAD_VERSION` of the size check in the
  // encoder.
  const body = utf8(canonicalJson(large).replace(':1000000000000', ':1e12'))
  expect(() => decodeAnyTeamStatement(body)).toThrow(expect.objectContaining(malformed('not canonical')))
})

describe('a signed statement', () => {
  // Shared by the tests below, which spread it into a new object instead of changing it.
  const signed = signAnyTeamStatement(provider, team, owner.userId, owner.signSk)

  test('can be opened with the key of its signer, and its hash is that of the signed bytes', () => {
    const { statement, bytes } = openAnyTeamStatement(provider, signed, owner.signPk)
    expect(statement).toEqual(team)
    expect(bytes).toEqual(fromB64U(signed.body))
    // The well-known SHA-256 test value for `abc` fixes both the algorithm and the lower-case
    // hexadecimal output.
    expect(teamStatementHash(utf8('abc'))).toBe('ba7816bf8f01cfea414140de5dae2223b00361a396177a9cb410ff61f20015ad')
    const open = () => openAnyTeamStatement(provider, signed, member.signPk)
    expect(open).toThrow(expect.objectContaining({ details: { signerId: owner.userId } }))
  })

  test('is accepted only with the epoch in its body', () => {
    // The signature covers the body but not the epoch beside it. The signature is therefore still
    // valid here, and only the comparison of 8 with the 7 in the body refuses the statement.
    const open = () => openAnyTeamStatement(provider, { ...signed, epoch: 8 }, owner.signPk)
    expect(open).toThrow(expect.objectContaining(malformed('epoch differs from the wire')))
  })

  test('of a newer version is reported as such only if its signature is valid', () => {
    const body = bytesOf({ v: 4 })
    // Signed by hand, because the encoder has no format for version 4. The prefix is written out
    // instead of imported, so a change to the signing domain, which would invalidate existing
    // signatures, makes this test fail.
    const signature = provider.signDetached(
      utf8(`velmarch:v1:team-statement|${new TextDecoder().decode(body)}`),
      owner.signSk,
    )
    const newer = { ...signed, body: toB64U(body), signature: toB64U(signature) }
    expect(() => openAnyTeamStatement(provider, newer, owner.signPk)).toThrow(
      expect.objectContaining({
        code: 'CRYPTO_BAD_VERSION',
        message: 'Team statement version 4 is unknown to this build',
      }),
    )
    // With the wrong key, the signature error must come first: the version in an unverified body
    // says nothing reliable.
    expect(() => openAnyTeamStatement(provider, newer, member.signPk)).toThrow('Team statement signature invalid')
  })

  test('is never larger than all readers accept', () => {
    const cap = TEAM_STATEMENT_DECODER_CAP
    expect(decodeAnyTeamStatement(encodeAnyTeamStatement(sized(team, cap)))).toMatchObject({ epoch: 7 })
    expect(() => encodeAnyTeamStatement(sized(team, cap + 1))).toThrow(
      expect.objectContaining({ code: 'CRYPTO_BAD_VERSION', details: { bytes: cap + 1 } }),
    )
    // The encoder applies the cap to version 3 alone, so it returns this oversized version 2 body.
    // Opening refuses it by size before it looks at the signature.
    const tooLarge = encodeAnyTeamStatement(sized(old, cap + 1))
    const wire = { ...signed, body: toB64U(tooLarge), signature: '' }
    expect(() => openAnyTeamStatement(provider, wire, owner.signPk)).toThrow('above the decoder cap')
  })
})
