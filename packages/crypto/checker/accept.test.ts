/*
 * Feeds signed statements to checkStatement and asserts which ones are taken and how the others
 * are refused. Loading the module builds a chain of two links: a version 2 statement, then its
 * version 3 upgrade, which carries the hash of the first. The tests continue from one of these
 * links, or from none, by preparing a successor, signing it as a chosen person and checking it
 * against its predecessor.
 */
import { describe, expect, test } from 'vitest'
import { toB64U, utf8 } from '#core-model/bytes'
import {
  admin,
  DAY,
  guest,
  member,
  newPerson,
  owner,
  provider,
  rotate,
  team,
  uuid,
  type Edit,
  type Person,
} from '../../../test/profile/team.ts'
import { STATEMENT_DOMAIN } from '../labels.ts'
import { signAnyTeamStatement, type TeamStatement } from '../statements/codec.ts'
import type { TeamStatementV2 } from '../statements/statement-v2.ts'
import type { TeamStatementV3 } from '../statements/statement-v3.ts'
import { checkStatement, type AcceptContext, type TrustedStatement } from './accept.ts'
import { authorizeChange } from './check.ts'
import { nextDraft } from './drafts.ts'

/** The result of checking a statement on the device of a member who is not involved. */
const accept = (prev: TrustedStatement | null, statement: TeamStatement, signer: Person, context?: AcceptContext) =>
  checkStatement(
    provider,
    team.teamId,
    prev,
    signAnyTeamStatement(provider, statement, signer.userId, signer.signSk),
    async () => signer,
    null,
    context,
  )

/**
 * Without a predecessor, checkV2 looks only at ownership: ownerId has to be the signer, and
 * exactly one row may have the role owner, with the signer's key. The vault starts at key version
 * 2, which the upgrade then has to account for.
 */
const first: TeamStatementV2 = {
  v: 2,
  teamId: team.teamId,
  epoch: 1,
  name: 'Operations',
  ownerId: owner.userId,
  issuedAt: team.issuedAt,
  prev: null,
  members: [
    { userId: owner.userId, fp: owner.fp, role: 'owner' },
    { userId: admin.userId, fp: admin.fp, role: 'member' },
  ],
  vaults: [
    { vaultId: uuid(100), keyVersion: 2, access: [{ userId: admin.userId, permission: 'edit' }], logging: false },
  ],
  transferTo: null,
  formerOwners: [],
  recordSessions: false,
}

/** The owner's upgrade of the first statement. Existing key versions have no commitment. */
const upgraded: TeamStatementV3 = {
  ...team,
  epoch: 2,
  members: team.members.slice(0, 2),
  vaults: [{ ...first.vaults[0]!, legacyThrough: 2, keyCommits: [] }],
}

/** The next statement of a chain, as its signer creates it. */
function follow(head: TrustedStatement, edit: Edit = () => {}, signer = owner): TeamStatement {
  // The draft is dated one day after its predecessor, which the 24 h test relies on. An edit is
  // applied only to a version 3 draft; for any other draft it is silently ignored.
  const draft = nextDraft(head.statement, head.hash, head.statement.issuedAt + DAY, signer.userId)
  if (draft.v === 3) edit(draft)
  return draft
}

const start = await accept(null, first, owner)
/**
 * The upgrade has the same date as the first statement, so equal dates have to pass; only an
 * earlier date is refused.
 */
const head = await accept(start, { ...upgraded, prev: start.hash }, owner)

const invite: Edit = (draft) =>
  draft.members.push({ userId: member.userId, fp: member.fp, role: 'member', confirmedBy: admin.userId })

test("the server and devices accept a team's first statement, its upgrade, and changes by other signers", async () => {
  let trusted = head
  // The order matters. After the upgrade, key versions 1 and 2 of the vault have no commitment,
  // and R-A6 bars a signer other than the owner from granting access until they are closed, so the
  // owner closes both first. The grant by admin also needs an end, which R-A5 demands.
  const changes: [Person, Edit][] = [
    [owner, (draft) => draft.closedVersions.push({ vaultId: uuid(100), k: 1 }, { vaultId: uuid(100), k: 2 })],
    [admin, invite],
    [admin, rotate],
    [
      admin,
      (draft) =>
        draft.vaults[0]!.access.push({ userId: member.userId, permission: 'view', expiresAt: draft.issuedAt + DAY }),
    ],
    [owner, (draft) => (draft.checkpoint = true)],
  ]
  for (const [signer, edit] of changes) {
    // Each change is checked twice: here as a device does it, without a clock, and below through
    // authorizeChange with the context of a server, where null means that no rule refused it.
    const next = await accept(trusted, follow(trusted, edit, signer), signer)
    if (trusted.statement.v !== 3 || next.statement.v !== 3) throw new Error('expected version 3')
    const bytes = { prev: trusted.bytes.length, next: next.bytes.length }
    const context = { side: 'server', now: next.statement.issuedAt, signerFp: signer.fp, bytes } as const
    expect(authorizeChange(trusted.statement, next.statement, signer.userId, context)).toBeNull()
    trusted = next
  }
  // The chain starts at epoch 2 and five changes follow, which gives 7. Two members plus the
  // invited one make 3.
  expect(trusted.statement).toMatchObject({ epoch: 7, checkpoint: true, members: { length: 3 } })
})

/**
 * Details are matched loosely, so a row of the table names only those it cares about; further ones
 * such as rule or path do not make it fail.
 */
const reason = (text: string, details: object = {}) => ({
  code: 'TEAM_STATEMENT_INVALID',
  message: `The team's member list could not be verified: ${text}`,
  details: expect.objectContaining({ reason: text, ...details }),
})

/**
 * Replaces the owner and the member list together, so that the statement agrees with itself and
 * can be refused only by comparison with its predecessor.
 */
const ownedBy = ({ userId, fp }: Person) => ({ ownerId: userId, members: [{ userId, fp, role: 'owner' as const }] })

describe('an invalid statement is refused with the reason', () => {
  // The first failed check decides the reason, so a row has to pass the checks that run before its
  // own. For example, the first statement offered again after itself has epoch 1 where 2 is due,
  // and is refused for that before its prev is compared. Three rows share one text because a first
  // version 3 statement needs both the owner's signature and the owner's listed key: they break
  // both, only the key, and only the signature.
  test.each<[string, TrustedStatement | null, () => TeamStatement, Person, object?]>([
    ['it is for another team', null, () => ({ ...first, teamId: uuid(8) }), owner],
    ['it is a version 2 statement after version 3', head, () => ({ ...first, epoch: 3 }), owner, { epoch: 3 }],
    ['it is not signed by the owner it names', null, () => first, admin],
    [
      "it does not list its signer's key as the owner",
      null,
      () => ({ ...first, members: first.members.map((row) => ({ ...row, fp: guest.fp })) }),
      owner,
    ],
    [
      'it names two owners',
      null,
      () => ({ ...first, members: first.members.map((row) => ({ ...row, role: 'owner' })) }),
      owner,
    ],
    ['it skips or repeats an epoch', start, () => first, owner, { epoch: 1 }],
    ['it does not follow the statement before it', start, () => ({ ...first, epoch: 2 }), owner, { epoch: 2 }],
    [
      'it is dated before the statement before it',
      start,
      () => ({ ...follow(start), issuedAt: first.issuedAt - 1 }),
      owner,
    ],
    [
      'it is signed by someone who is not the owner',
      start,
      () => ({ ...first, ...ownedBy(admin), epoch: 2, prev: start.hash }),
      admin,
      { userId: admin.userId },
    ],

    [
      'the first statement this device takes is not signed by the owner with its listed key',
      null,
      () => ({ ...upgraded, signedBy: admin.userId }),
      admin,
    ],
    [
      'the first statement this device takes is not signed by the owner with its listed key',
      null,
      () => ({ ...upgraded, members: upgraded.members.map((row) => ({ ...row, fp: guest.fp })) }),
      owner,
    ],
    [
      'the first statement this device takes is not signed by the owner with its listed key',
      null,
      () => ({
        ...upgraded,
        signedBy: admin.userId,
        members: upgraded.members.map((row) => ({ ...row, fp: admin.fp })),
      }),
      admin,
    ],
    ['signedBy is not the signer', head, () => follow(head), admin, { epoch: 3 }],
    [
      'the upgrade is not signed by the owner',
      start,
      () => ({ ...upgraded, prev: start.hash, signedBy: admin.userId }),
      admin,
    ],
    [
      'Not one of the delays',
      head,
      () => follow(head, (draft) => (draft.governance.relaxDelayMinutes = 1)),
      owner,
      { epoch: 3, rule: 'shape', path: 'governance.relaxDelayMinutes' },
    ],
    [
      'Only the owner changes name',
      head,
      () => follow(head, (draft) => (draft.name = 'Mine'), admin),
      admin,
      { epoch: 3, rule: 'R-C4', path: 'name' },
    ],
    [
      'an unknown authz or catalogue, not signed by a signer',
      head,
      () => follow(head, (draft) => (draft.authz = 3), guest),
      guest,
    ],
  ])('%s', async (text, prev, statement, signer, details) => {
    await expect(accept(prev, statement(), signer)).rejects.toMatchObject(reason(text, details))
  })

  test('it is dated more than 24 h ahead', async () => {
    // The statement is dated team.issuedAt plus one day. With the clock at team.issuedAt it lies
    // exactly on the limit and passes; with the clock one millisecond earlier it is over the limit
    // by that millisecond.
    const accepted = (now: number) => accept(head, follow(head), owner, { now })
    await expect(accepted(team.issuedAt)).resolves.toBeDefined()
    await expect(accepted(team.issuedAt - 1)).rejects.toMatchObject(reason('it is dated more than 24 h ahead'))
  })
})

test('a team can be taken over only by the member and key that it was offered to', async () => {
  const transferTo = { userId: admin.userId, fp: admin.fp }
  const offer = await accept(start, { ...first, epoch: 2, prev: start.hash, transferTo }, owner)
  // Taking over drops the offer, since transferTo is null again, and leaves the new owner as the
  // only member.
  const taken = { ...first, ...ownedBy(admin), epoch: 3, prev: offer.hash }
  expect((await accept(offer, taken, admin)).statement.ownerId).toBe(admin.userId)

  // Has the user id of admin but other keys. The forged statement lists those keys for its owner,
  // so it passes the checks of its own content and fails only against the fingerprint in the
  // offer.
  const wrongKey = { ...newPerson(2), userId: admin.userId }
  const forged = accept(offer, { ...taken, ...ownedBy(wrongKey) }, wrongKey)
  await expect(forged).rejects.toMatchObject(
    reason('the new owner signed with another key than the one ownership was offered to', { userId: admin.userId }),
  )
})

test('a new key of the owner must be accepted by the person, unless it belongs to this account', async () => {
  const changed = newPerson(1)
  // The owner's row has to list the new key as well; otherwise the statement would be refused for
  // not listing its signer before the change of key is noticed.
  const statement = follow(head, (draft) => (draft.members[0]!.fp = changed.fp))
  const wire = signAnyTeamStatement(provider, statement, owner.userId, changed.signSk)
  // Calls checkStatement directly because the accept helper passes null for self.
  const check = (self: { userId: string; keys: Person } | null) =>
    checkStatement(provider, team.teamId, head, wire, async () => changed, self)
  await expect(check(null)).rejects.toMatchObject({
    code: 'MEMBER_KEY_CHANGED',
    details: { userId: owner.userId, pinned: owner.fp, presented: changed.fp },
  })
  // As self is the signer, its own keys verify the signature and the comparison with the pinned
  // fingerprint is skipped.
  await expect(check({ userId: owner.userId, keys: changed })).resolves.toMatchObject({ statement: { epoch: 3 } })
})

test('a statement of a newer version is reported as such only if its signer may sign', async () => {
  const newer = (signer: Person) =>
    accept(
      head,
      follow(head, (draft) => (draft.authz = 3), signer),
      signer,
    )
  const code = 'TEAM_VERSION_UNKNOWN'
  await expect(newer(admin)).rejects.toMatchObject({ code, details: { epoch: 3, authz: 3, catalogue: 1 } })

  const body = toB64U(utf8('{"v":4}'))
  const version4 = (signer: Person) => {
    // Signed by hand over the domain followed by the same text as the body, so that the signature
    // verifies and only the version is unknown. A mismatch would fail as a bad signature instead.
    const signature = toB64U(provider.signDetached(utf8(`${STATEMENT_DOMAIN}{"v":4}`), signer.signSk))
    const wire = { epoch: 3, signerId: signer.userId, body, signature }
    return checkStatement(provider, team.teamId, head, wire, async () => signer, null)
  }
  // The body has no epoch, so the reported 3 comes from the message around it.
  await expect(version4(admin)).rejects.toMatchObject({ code, details: { epoch: 3 } })
  await expect(version4(guest)).rejects.toMatchObject(
    reason('a statement of an unknown version, not signed by a signer'),
  )
})

test('a body that was rebuilt from a patch replaces the one in the message', async () => {
  const { signed, bytes } = head
  // The body of the message is not decoded when the context supplies bytes. The signature is
  // verified over those bytes, and the result gets a body encoded from them, which is why it
  // equals head completely.
  const wire = { ...signed, body: '' }
  await expect(checkStatement(provider, team.teamId, start, wire, async () => owner, null, { bytes })).resolves.toEqual(
    head,
  )
})
