/*
 * Tests the statement chain from the outside: simulated people sign, post and read statements
 * through the API of a test server, and some tests shift its clock or write to its database
 * directly. Reading goes through follow, which verifies each statement as a device would, so a
 * wrong anchor, patch or page fails there. The last test needs no server and checks the patch
 * format alone.
 */
import { DatabaseSync } from 'node:sqlite'
import { join as joinPath } from 'node:path'
import { expect, test } from 'vitest'
import type { ListTeamStatementsQuery } from '#contract/api/team-chain'
import { fromB64U } from '#core-model/bytes'
import { DAY_MS, HOUR_MS, MINUTE_MS } from '#core-model/expiry'
import { checkStatement, type TrustedStatement } from '#crypto/checker/accept'
import { jumpRefusal } from '#crypto/checker/owner-link'
import { decodePublicKeys } from '#crypto/member-keys'
import { createSodiumProvider } from '#crypto/sodium'
import { applyTeamPatch } from '#crypto/statements/patch'
import type { TeamStatementV3 } from '#crypto/statements/statement-v3'
import { serverDetails } from '#sync/client/errors'
import {
  type Person,
  signInAgain,
  signUp,
  startAccountServer,
  type TestServer,
} from '../../test/servers/account-server.ts'
import {
  amend,
  codeOf,
  createSignedTeam,
  draft,
  fingerprintOf,
  join,
  post,
  share,
  stepUp,
} from '../../test/servers/signed-team.ts'
import { makeTeamPatch } from './make-patch.ts'

const crypto = await createSodiumProvider()

/**
 * Turns an answer into a value to compare: 'ok', the bare error code, or a pair of code and
 * details if the server sent details.
 */
const refusalOf = (answer: Promise<unknown>): Promise<unknown> =>
  answer.then(
    () => 'ok',
    (error) => {
      const details = serverDetails(error)
      return details === undefined ? error.code : [error.code, details]
    },
  )
/** Writes to the database what would take too many statements to bring about. */
function write({ data }: TestServer, sql: string, ...values: (string | number)[]) {
  // Opens a second connection to the file that the server uses. Without an explicit transaction
  // the change is committed at once, so the server's next query sees it.
  const database = new DatabaseSync(joinPath(data, 'velmarch.db'))
  database.prepare(sql).run(...values)
  database.close()
}

/**
 * Replaces the whole list of policy items, so any other policy in the statement is dropped. Going
 * from 10 to 8 minutes is stricter; going from 10 to 20 is a relaxation.
 */
const lockAfter =
  (minutes: number, mode: 'locked' | 'default' = 'locked') =>
  ({ policy }: TeamStatementV3) =>
    void (policy.items = [{ key: 'lock.maxMinutes', value: minutes, mode }])

const rename = (name: string) => (statement: TeamStatementV3) => void (statement.name = name)

/** Reads a chain as a device does: page by page, from the newest statement that it can start from. */
async function follow(
  { api }: Person,
  teamId: string,
  owner: Person,
  { from = null, ...query }: ListTeamStatementsQuery & { from?: TrustedStatement | null } = {},
) {
  const { keys } = await api['teams.keys.list']({ params: { id: teamId }, query: {} })
  const keysOf = async (id: string) => decodePublicKeys(keys.find(({ userId }) => userId === id)!)
  let head = from
  for (let pages = 1; ; pages++) {
    // Each page continues after the last verified epoch; 0 stands for a device that knows nothing
    // yet.
    const after = head?.statement.epoch ?? 0
    const { anchor, statements, more } = await api['teams.statements.list']({
      params: { id: teamId },
      query: { after, patches: true, ...query },
    })
    // An anchor replaces the head, and the statements of the same page build on it. Later pages
    // have none unless the owner has signed again.
    if (anchor) {
      // The first statement has no predecessor, and must match what the device knows.
      const start = await checkStatement(crypto, teamId, null, anchor, keysOf, null)
      const context = { presentedFp: fingerprintOf(owner), ownerSignerRev: 1, seenDeleted: new Map(), now: Date.now() }
      // A device that already had a head must also be allowed to skip from it to the anchor. A new
      // device has nothing to compare.
      if (head && start.statement.v === 3) expect(jumpRefusal(head.statement, start.statement, context)).toBeNull()
      head = start
    }
    for (const { patch, body = '', ...item } of statements) {
      // A patch applies to the exact bytes of the statement before it, so the order matters and
      // the head must advance with each step. With full set, the server sends whole bodies
      // instead.
      const bytes = patch === undefined ? fromB64U(body) : applyTeamPatch(head!.bytes, fromB64U(patch))
      head = await checkStatement(crypto, teamId, head, { ...item, body }, keysOf, null, { bytes })
    }
    // This ends, because the server puts at least one statement on a page even if that exceeds
    // pageBytes.
    if (!more) return { head: head!, pages }
  }
}

test('every device reaches the same head, from the start or from where it was', async () => {
  const server = await startAccountServer()
  const [ada, ben] = await Promise.all([signUp(server, 'ada'), signUp(server, 'ben')])
  const { teamId, vault } = await createSignedTeam(ada)
  await join(ada, teamId, ben, 'admin')
  const { head: early } = await follow(ben, teamId, ada)
  await share(ada, teamId, vault, { person: ben, permission: 'edit' })
  await amend(ada, teamId, rename('Operations'))
  // Statements of other signers follow the newest one of the owner.
  for (const minutes of [10, 8, 6, 4]) await amend(ben, teamId, lockAfter(minutes))

  // The new team is at epoch 2; the join, the share and the rename make 3 to 5, and ben's four
  // changes 6 to 9. So the anchor is 5, and four statements follow it.
  const { head, pages } = await follow(ben, teamId, ada)
  expect([head.statement.epoch, head.statement.name, pages]).toEqual([9, 'Operations', 1])
  const paged = await follow(ben, teamId, ada, { pageBytes: 1024 })
  expect([paged.head.hash, paged.pages > 1]).toEqual([head.hash, true])
  // The early head is at epoch 3, so this device skips over 4 to the anchor at 5.
  expect((await follow(ben, teamId, ada, { from: early })).head.hash).toBe(head.hash)
  // The complete chain, from the first statement on.
  expect((await follow(ben, teamId, ada, { full: true })).head.hash).toBe(head.hash)
  expect(await ben.api['teams.get']({ params: { id: teamId } })).toMatchObject({
    name: 'Operations',
    statementVersion: 3,
  })
  const chain = await ben.api['teams.chain.get']({ params: { id: teamId } })
  // The share does not apply, because ben is the only signer besides the owner.
  expect(chain).toMatchObject({
    latestEpoch: 9,
    anchorEpoch: 5,
    tail: { statements: 4 },
    shareApplies: false,
    signers: [{ userId: ben.userId, tailStatements: 4, bandStatements: 0 }],
  })
})

test('if two devices sign at once, only one succeeds, and the owner has priority', async () => {
  const server = await startAccountServer()
  const [ada, ben] = await Promise.all([signUp(server, 'ada'), signUp(server, 'ben')])
  const { teamId } = await createSignedTeam(ada)
  await join(ada, teamId, ben, 'admin')
  const devices = [ada, await signInAgain(server, ada)]
  // Both drafts are made before either is posted, so they claim the same epoch and one has to
  // lose.
  const drafts = await Promise.all(devices.map((device, index) => draft(device, teamId, rename(`Team ${index}`))))
  const answers = await Promise.all(drafts.map((statement, index) => codeOf(post(devices[index]!, statement))))
  expect(answers.toSorted()).toEqual(['TEAM_STATEMENT_EPOCH', 'ok'])
  const { name } = await ada.api['teams.get']({ params: { id: teamId } })
  expect(name).toBe(`Team ${answers.indexOf('ok')}`)

  // The owner's lost attempt reserves the next turn for her, so ben has to wait until her next
  // statement is accepted.
  expect(await codeOf(amend(ben, teamId, lockAfter(10)))).toBe('TEAM_OWNER_PRIORITY')
  await amend(ada, teamId, rename('Ops'))
  await amend(ben, teamId, lockAfter(10))
  // A refused checkpoint reserves nothing: ben's next change succeeds. The same draft without the
  // flag, below, does block him, until a minute has passed.
  expect(await codeOf(post(ada, { ...drafts[0]!, checkpoint: true }))).toBe('TEAM_STATEMENT_EPOCH')
  await amend(ben, teamId, lockAfter(8))
  expect(await codeOf(post(ada, drafts[0]!))).toBe('TEAM_STATEMENT_EPOCH')
  expect(await codeOf(amend(ben, teamId, lockAfter(5)))).toBe('TEAM_OWNER_PRIORITY')
  server.advance(MINUTE_MS)
  await amend(ben, teamId, lockAfter(5))
})

test('a statement that devices would refuse is refused, and changes nothing', async () => {
  const server = await startAccountServer()
  const [ada, ben, eve] = await Promise.all(['ada', 'ben', 'eve'].map((name) => signUp(server, name)))
  const { teamId, vault } = await createSignedTeam(ada!)
  await join(ada!, teamId, ben!, 'admin')
  await join(ada!, teamId, eve!)
  await share(ada!, teamId, vault, { person: ben!, permission: 'edit' })
  await amend(ada!, teamId, (statement) => {
    statement.governance.relaxDelayMinutes = 60
    lockAfter(10)(statement)
  })
  const before = await ada!.api['teams.chain.get']({ params: { id: teamId } })
  /** Dated by a device's clock, which may be slow. */
  const relaxed = (now: number) => (statement: TeamStatementV3) => {
    statement.issuedAt = Math.max(statement.issuedAt, now)
    // Takes effect one hour after it was issued, which is exactly the delay of 60 minutes set
    // above.
    const pending = { prior: { value: 10, mode: 'locked' as const }, effectiveAt: statement.issuedAt + HOUR_MS }
    statement.policy.items = [{ key: 'lock.maxMinutes', value: 20, mode: 'locked', ...pending }]
  }
  const deleted = (statement: TeamStatementV3) => {
    const { access: _, ...row } = statement.vaults.pop()!
    const { epoch, issuedAt, signedBy } = statement
    statement.deletedVaults.push({ ...row, epoch, signedBy, purgeAfter: issuedAt + 30 * DAY_MS })
  }
  // The first three break a rule of the content. The last two are valid changes, but relax a
  // policy or delete a vault without a step-up.
  const cases: [Person, (statement: TeamStatementV3) => void, unknown][] = [
    [ben!, rename('Mine'), ['TEAM_CHANGE_NOT_ALLOWED', { rule: 'R-C4', path: 'name' }]],
    [ada!, rename(''), ['TEAM_CHANGE_NOT_ALLOWED', { rule: 'shape', path: 'name' }]],
    [
      ada!,
      (statement) => (statement.prev = 'a'.repeat(64)),
      ['TEAM_CHANGE_NOT_ALLOWED', { rule: 'shape', path: 'body' }],
    ],
    [ada!, lockAfter(20), 'STEP_UP_REQUIRED'],
    [ada!, deleted, 'STEP_UP_REQUIRED'],
  ]
  for (const [person, edit, refusal] of cases) expect(await refusalOf(amend(person, teamId, edit))).toEqual(refusal)
  const statement = await draft(ada!, teamId, rename('Theirs'))
  // The owner's draft does not help eve, who may not sign for the team.
  expect(await codeOf(post(eve!, statement))).toBe('FORBIDDEN')
  // Signed by one account, sent by another.
  expect(await refusalOf(post({ ...ben!, userId: ada!.userId }, statement))).toBe('FORBIDDEN')
  expect(await ada!.api['teams.chain.get']({ params: { id: teamId } })).toEqual(before)

  // The server now runs ten minutes ahead of Date.now(). It accepts effects from 60 - 5 = 55
  // minutes after its own time, which is 65 on the device's clock. A relaxation dated by
  // Date.now() takes effect at 60 and is too early; one dated by server.now() takes effect at 70.
  server.advance(10 * MINUTE_MS)
  await stepUp(ben!)
  expect(await codeOf(amend(ben!, teamId, relaxed(Date.now())))).toBe('TEAM_RELAX_TOO_EARLY')
  await amend(ben!, teamId, relaxed(server.now()))
})

test('while many changes wait for the owner, each signer has a share of the limit, and safety changes have room', async () => {
  const server = await startAccountServer()
  const [ada, ben, eve] = await Promise.all(['ada', 'ben', 'eve'].map((name) => signUp(server, name)))
  const { teamId } = await createSignedTeam(ada!)
  await join(ada!, teamId, ben!, 'admin')
  await join(ada!, teamId, eve!, 'admin')
  const policy = (key: string) => (statement: TeamStatementV3) =>
    void statement.policy.items.push({ key, value: true, mode: 'locked' })
  await amend(ben!, teamId, lockAfter(10))
  // Swaps the patch of ben's newest statement for filler, which changes its counted size but not
  // its body. Base64 writes 3 bytes as 4 characters, so a share of 0.5 gives 2,500,000 bytes in
  // about 3,333,333 characters.
  const fill = (share: number) =>
    write(
      server,
      'UPDATE statements SET patch = ? WHERE epoch = (SELECT max(epoch) FROM statements WHERE signer_id = ?)',
      'A'.repeat((share * 5_000_000 * 4) / 3),
      ben!.userId,
    )

  // With two signers besides the owner, each may use half. Ben is at his half already, while eve
  // has used nothing and can still sign.
  fill(0.5)
  expect(await codeOf(amend(ben!, teamId, policy('hosts.keysOnly')))).toBe('TEAM_SIGNER_TAIL_SHARE')
  await amend(eve!, teamId, policy('hosts.keysOnly'))
  fill(1)
  expect(await codeOf(amend(eve!, teamId, policy('forwards.loopbackOnly')))).toBe('TEAM_CHECKPOINT_NEEDED')
  // Edits the item in place, since lockAfter would also drop hosts.keysOnly. A change that is
  // purely stricter is counted in the band, which still has room although the tail is full.
  await amend(eve!, teamId, ({ policy: { items } }) => {
    items.find(({ key }) => key === 'lock.maxMinutes')!.value = 5
  })
  const chain = () => ada!.api['teams.chain.get']({ params: { id: teamId } })
  expect(await chain()).toMatchObject({ tail: { statements: 2 }, band: { statements: 1 }, shareApplies: true })
  // The owner's statement starts a new tail and band, so the policy that was refused above is
  // accepted below.
  await amend(ada!, teamId, rename('Checked'))
  expect(await chain()).toMatchObject({ tail: { statements: 0 }, band: { statements: 0 } })
  await amend(eve!, teamId, policy('forwards.loopbackOnly'))
})

test('a chain that is too long loses its oldest statements, and new devices can still join', async () => {
  const server = await startAccountServer()
  const ada = await signUp(server, 'ada')
  const { teamId } = await createSignedTeam(ada)
  // Copies epoch 2 to the epochs 3 to 10100. The copies carry its signature and a dummy body, so
  // they can be listed but not verified, and follow cannot be used here.
  write(
    server,
    `INSERT INTO statements (team_id, epoch, signer_id, signature, received_at, owner_revision, body)
     WITH RECURSIVE epochs (epoch) AS (SELECT 3 UNION ALL SELECT epoch + 1 FROM epochs WHERE epoch < 10100)
     SELECT team_id, epochs.epoch, signer_id, signature, received_at, 1, 'e30' FROM epochs JOIN statements
     WHERE team_id = ? AND statements.epoch = 2`,
    teamId,
  )
  server.sweep()
  const list = (query: ListTeamStatementsQuery) => ada.api['teams.statements.list']({ params: { id: teamId }, query })
  // The sweep left the newest 10,000 statements, 101 to 10100. Reading on from 0 would miss some,
  // but from 100 the next one is still there.
  expect(await refusalOf(list({ after: 0, full: true }))).toEqual(['TEAM_HISTORY_PRUNED', { oldest: 101 }])
  expect(await list({ after: 100, full: true })).toMatchObject({ statements: { length: 200 }, more: true })
  expect(await list({ after: 2 })).toMatchObject({ anchor: { epoch: 10100 }, statements: [], more: false })
})

test('a small patch is enough to rebuild a long statement', () => {
  // The é takes two bytes in UTF-8, so a patch that counted characters would copy from the wrong
  // places. The access lists repeat every seven rows, so the same piece occurs at many positions.
  const row = (index: number, end = '') =>
    `{"access":[{"permission":"edit","userId":"u${index % 7}"}],"id":"é${index}${end}"}`
  const body = (rows: string[]) => Buffer.from(`{"vaults":[${rows.join()}]}`)
  const rows = Array.from({ length: 5000 }, (_, index) => row(index))
  // Replaces the first row, changes row 2000 and removes rows 2001 to 2499. The base has more than
  // 300,000 bytes, but long runs of unchanged rows merge into single copy operations.
  const [base, next] = [body(rows), body([row(-1), ...rows.slice(1, 2000), row(2000, '!'), ...rows.slice(2500)])]
  const patch = makeTeamPatch(base, next)!
  expect(Buffer.from(applyTeamPatch(base, patch))).toEqual(next)
  expect(patch.length).toBeLessThan(500)
})
