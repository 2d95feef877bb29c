/*
 * Sets an account server back to a backup, or empties it, and checks which signed team statements
 * return and who is a member afterwards. A typical case backs up, lets somebody sign more, has a
 * device read that, restores the server and reads again. What was signed after the backup survives
 * on the devices that read it before the restore, so the place of each `read()` decides the
 * result. `read()` also gives the lost statements back and answers with error codes, an empty
 * array if there is nothing to report. Each test starts its own server, so they share no state.
 */
import { rmSync } from 'node:fs'
import { expect, test } from 'vitest'
import { toB64U } from '#core-model/bytes'
import { DAY_MS } from '#core-model/expiry'
import { newId } from '#core-model/ids'
import { signMembership } from '#crypto/member-keys'
import type { TeamStatementV3 } from '#crypto/statements/statement-v3'
import { crypto } from '../../../test/profile/profile.ts'
import { type Person, signUp, startAccountServer, type TestServer } from '../../../test/servers/account-server.ts'
import {
  amend,
  codeOf,
  createFirstTeam,
  createSignedTeam,
  fingerprintOf,
  join,
  stepUp,
} from '../../../test/servers/signed-team.ts'
import { trustOf } from '../../../test/servers/trusting-device.ts'
import { acceptTeam } from './decisions.ts'
import { amend as sign } from './signing.ts'
import { supersede } from './supersede.ts'

/**
 * Replaces the whole policy rather than adding to it, so the lock is `items[0]`, which is where
 * `policy` in `teamOfThree` looks for it.
 */
const lockAfter = (value: number) => (statement: TeamStatementV3) =>
  void (statement.policy.items = [{ key: 'lock.maxMinutes', value, mode: 'locked' }])

/** Ada owns the team, Ben is an admin and Eve a member. The devices of Ada and Eve are on. */
async function teamOfThree(server: TestServer) {
  // The sign-ups run at once, but `Promise.all` keeps the order of the names, so the destructuring
  // gets the right person.
  const [ada, ben, eve] = await Promise.all(['ada', 'ben', 'eve'].map((name) => signUp(server, name)))
  const { teamId } = await createSignedTeam(ada!)
  await join(ada!, teamId, ben!, 'admin')
  await join(ada!, teamId, eve!)
  // The starting value of 60 is signed by the admin before a test takes its backup, so a restored
  // server still has it.
  await amend(ben!, teamId, lockAfter(60))
  const [owner, member] = [await trustOf(server.url, ada!), await trustOf(server.url, eve!)]
  await owner.read()
  await member.read()
  await acceptTeam(member.get(), teamId)
  // Asking for the policy makes Eve's device read first. A call before a restore is therefore also
  // what gives her device the statements that the server is about to lose.
  const policy = async () => {
    await member.read()
    return member.get().headV3(teamId)?.statement.policy.items[0]?.value
  }
  // Asks the server directly, so it shows what the server holds and not what a device believes.
  const view = () => ada!.api['teams.get']({ params: { id: teamId } })
  return { ada: ada!, ben: ben!, eve: eve!, teamId, owner, member, view, policy }
}

test('any device gives a restored server what an admin had signed, whose computer is gone', async () => {
  const server = await startAccountServer()
  const { ben, teamId, member, view, policy } = await teamOfThree(server)
  const restore = server.backUp()
  // Signs 40 statements, from 59 down to 20, and all of them are newer than the backup. Eve's
  // device gets them through `policy()` below, and Ben has no trusting device here that could
  // help.
  for (let minutes = 59; minutes > 19; minutes--) await amend(ben, teamId, lockAfter(minutes))
  expect(await policy()).toBe(20)
  const { newestStatement } = await view()
  await restore()
  expect(await member.read()).toEqual([])
  expect(await view()).toMatchObject({ newestStatement })
})

test('what an admin had to confirm is confirmed by the owner, and others are told until then', async () => {
  const server = await startAccountServer()
  const { ben, teamId, owner, member, policy } = await teamOfThree(server)
  const restore = server.backUp()
  // Going from 60 up to 90 needs a confirmed session, unlike the lower values in the other tests.
  await stepUp(ben)
  await amend(ben, teamId, lockAfter(90))
  expect([await policy(), await owner.read()]).toEqual([90, []])
  await restore()
  // Eve's device holds the statement with 90 but cannot get the server to take it, so her read
  // reports this. Ada's read then settles it, and Eve's next one has nothing to report.
  expect(await member.read()).toEqual(['TEAM_STATEMENTS_WITHHELD'])
  expect(await owner.read()).toEqual([])
  expect(await member.read()).toEqual([])
  expect(await policy()).toBe(90)
})

test.each([1, 3])(
  'an admin who was removed since the backup gets nowhere with a restored server (%i changes)',
  async (count) => {
    const server = await startAccountServer()
    const { ada, ben, teamId, owner, view, policy } = await teamOfThree(server)
    const restore = server.backUp()
    // Goes to the server after the backup, so the restored server lists Ben as an admin again.
    await amend(ada, teamId, (statement) => {
      statement.members = statement.members.filter(({ userId }) => userId !== ben.userId)
      statement.removed.push({ userId: ben.userId, fp: fingerprintOf(ben) })
    })
    // Ada's device has to hold the removal before the restore. Eve's does not read it, which is
    // why she follows Ben's changes below.
    await owner.read()
    await restore()
    // Both cases end at 11: a count of 1 signs just 11, a count of 3 signs 13, 12 and 11. If the
    // backup ends at epoch n, Ada's removal is n + 1. One change by Ben is n + 1 too, so the
    // server's newest does not cover Ada's head and her device sends its own. Three changes reach
    // n + 3, which counts as newer and has to be checked first.
    for (let minutes = 10 + count; minutes > 10; minutes--) await amend(ben, teamId, lockAfter(minutes))
    expect(await policy()).toBe(11)
    await owner.read()
    // The server has more statements than the team had, so the person decides.
    if (count > 1) {
      expect(owner.get().record(teamId).refused).toMatchObject({ signerId: ben.userId })
      await supersede(owner.get(), teamId)
      await owner.read()
    }
    expect((await view()).members.map(({ name }) => name)).toEqual(['ada', 'eve'])
    expect(await codeOf(amend(ben, teamId, lockAfter(2)))).toBe('FORBIDDEN')
    // Ada's head was signed on top of the 60 from before the backup, so nothing of Ben's later
    // values remains.
    expect(await policy()).toBe(60)
  },
)

test('whoever has joined since the backup is a member again, unlike whoever has left or cannot prove to be them', async () => {
  const server = await startAccountServer()
  const { ada, eve, teamId, owner, member, view } = await teamOfThree(server)
  const names = async () => (await view()).members.map(({ name }) => name)
  // Dan's account is older than the backup and survives it; just his joining is lost.
  const dan = await signUp(server, 'dan')
  const restore = server.backUp()
  await join(ada, teamId, dan)
  await owner.read()
  const newcomer = await trustOf(server.url, dan)
  await newcomer.read()
  await acceptTeam(newcomer.get(), teamId)
  await restore()
  const { signed } = newcomer.get().heads.get(teamId)!
  // The first person's session sends the statement, but the second one's key signs the membership.
  // Passing two different people gives a proof that does not fit the account.
  const send = ({ api, userId }: Person, { userKeys }: Person) => {
    const membership = toB64U(signMembership(crypto, teamId, userId, userKeys.signSk))
    return api['teams.statements.resend']({ params: { id: teamId }, body: { statement: signed, membership } })
  }
  // The first call brings the server a statement it lacks, so it succeeds even with the wrong key,
  // but does not make Dan a member. The second brings nothing new and is refused. His own device
  // then sends a proof with his key.
  expect([await codeOf(send(dan, eve)), await codeOf(send(dan, eve))]).toEqual(['ok', 'FORBIDDEN'])
  expect(await names()).toEqual(['ada', 'ben', 'eve'])
  await newcomer.read()
  expect(await names()).toEqual(['ada', 'ben', 'eve', 'dan'])

  await amend(ada, teamId, ({ policy }) => policy.items.push({ key: 'audit.retentionDays', value: 30, mode: 'locked' }))
  // Eve leaves through the server, and no later statement here takes her off the signed list. A
  // valid proof with her own key must still not bring her back.
  await eve.api['teams.members.remove']({ params: { id: teamId, userId: eve.userId }, body: { mode: 'convert' } })
  await member.read()
  expect(await codeOf(send(eve, eve))).toBe('FORBIDDEN')
  // The refusal has to outlast the server's clean-up of old data as well.
  server.advance(60 * DAY_MS)
  server.sweepOld()
  expect(await codeOf(send(eve, eve))).toBe('FORBIDDEN')
  expect(await names()).toEqual(['ada', 'ben', 'dan'])
})

test('who lacks what a restored server has lost is a member again, and others send it', async () => {
  const server = await startAccountServer()
  const { ada, ben, teamId, owner, view } = await teamOfThree(server)
  const dan = await signUp(server, 'dan')
  const restore = server.backUp()
  await join(ada, teamId, dan)
  // Ada's device learns of the joining but not of the two changes after it, so it can return no
  // more than that.
  await owner.read()
  for (const minutes of [50, 40]) await amend(ben, teamId, lockAfter(minutes))
  const late = await trustOf(server.url, dan)
  await late.read()
  const { signed: statement } = late.get().heads.get(teamId)!
  await restore()
  await owner.read()
  const membership = toB64U(signMembership(crypto, teamId, dan.userId, dan.userKeys.signSk))
  const sent = dan.api['teams.statements.resend']({ params: { id: teamId }, body: { statement, membership } })
  // Dan's head comes after the statement with 50, which the server still lacks, so the statement
  // is refused. His proof counts nevertheless, because Ada's device has already returned the list
  // that names him.
  expect(await codeOf(sent)).toBe('TEAM_STATEMENT_EPOCH')
  expect((await view()).members.map(({ name }) => name)).toContain('dan')
})

test('whoever is invited again can follow a list that their device has refused', async () => {
  const server = await startAccountServer()
  const { ada, eve, teamId, member, policy } = await teamOfThree(server)
  const restore = server.backUp()
  await amend(ada, teamId, lockAfter(30))
  expect(await policy()).toBe(30)
  await restore()
  // Two changes are needed: the second has a higher epoch than Eve's head with 30, so her device
  // tries to follow it. It builds on 32 and not on 30, so she keeps 30 and notes the problem.
  for (const minutes of [32, 31]) await amend(ada, teamId, lockAfter(minutes))
  expect([await policy(), member.get().record(teamId).problem]).toMatchObject([30, { code: 'TEAM_STATEMENT_INVALID' }])

  const isEve = ({ userId }: { userId: string }) => userId === eve.userId
  await amend(ada, teamId, (statement) => {
    statement.removed.push({ userId: eve.userId, fp: fingerprintOf(eve) })
    statement.members = statement.members.filter((one) => !isEve(one))
  })
  await ada.api['teams.members.remove']({ params: { id: teamId, userId: eve.userId }, body: { mode: 'convert' } })
  // This read has to come before the new invitation: the team is gone for Eve and its list could
  // not be verified, so her device forgets it and can accept it afresh.
  await member.read()
  await amend(ada, teamId, (statement) => void (statement.removed = statement.removed.filter((one) => !isEve(one))))
  await join(ada, teamId, eve)
  await member.read()
  await acceptTeam(member.get(), teamId)
  expect([await policy(), member.get().record(teamId).problem]).toEqual([31, null])
})

test.each([false, true])(
  'a team that was never upgraded goes on, however much the server has lost (changed meanwhile: %s)',
  async (isChanged) => {
    const server = await startAccountServer()
    const ada = await signUp(server, 'ada')
    const { teamId } = await createFirstTeam(ada)
    const owner = await trustOf(server.url, ada)
    await owner.read()
    // What a device keeps of the chain is limited.
    const member = () => ({ userId: newId(), fp: '0'.repeat(64), role: 'member' as const, confirmedBy: ada.userId })
    // A thousand members make each statement long, so the eight renames below exceed what a device
    // keeps and Ada's device cannot resend them all.
    const others = Array.from({ length: 1000 }, member)
    await sign(owner.get(), teamId, (draft) => void draft.members.push(...others))
    const late = await trustOf(server.url, ada)
    await late.read()
    const restore = server.backUp()
    const rename = ({ get }: typeof owner, name: string) => sign(get(), teamId, (draft) => void (draft.name = name))
    for (let change = 0; change < 8; change++) await rename(owner, `Ops ${change}`)
    await restore()
    // The second device still has the state of the backup, so its rename competes with the first
    // of the eight lost ones.
    if (isChanged) await rename(late, 'Changed meanwhile')
    expect(await owner.read()).toEqual([])
    await rename(owner, 'Ops')
    expect(await late.read()).toEqual([])
    expect(late.get().heads.get(teamId)?.statement.name).toBe('Ops')
  },
)

test('a team that was deleted long ago does not return with a device that has slept since', async () => {
  const server = await startAccountServer()
  const ada = await signUp(server, 'ada')
  const { teamId } = await createSignedTeam(ada)
  const asleep = await trustOf(server.url, ada)
  await asleep.read()
  await stepUp(ada)
  await ada.api['teams.delete']({ params: { id: teamId }, body: { name: 'Ops' } })
  server.advance(365 * DAY_MS)
  server.sweepOld()
  // The server no longer lists the deletion by now, so the empty team list below does not depend
  // on that entry.
  expect(await ada.api['teams.deleted']()).toEqual({ teams: [] })
  await asleep.read()
  expect(await ada.api['teams.list']()).toEqual([])
})

test('on an emptied server, nobody brings back a team in the name of its owner', async () => {
  const server = await startAccountServer()
  const { ada, eve, teamId, member } = await teamOfThree(server)
  // The newest statement has to be the owner's, since an emptied server starts a team with one of
  // those. Before this, Ben's was the last.
  await amend(ada, teamId, lockAfter(30))
  await member.read()
  const { signed: statement } = member.get().heads.get(teamId)!
  await server.restart(() => rmSync(`${server.data}/velmarch.db`))
  // All members know the ids and public keys of the others.
  const claims = ({ userId, userKeys: { boxPk, signPk } }: Person) => ({
    userId,
    boxPk: toB64U(boxPk),
    signPk: toB64U(signPk),
  })
  // Takes the person whose id is claimed, the account that sends, and the owner of the signing key
  // separately, so each can be wrong on its own.
  const send = async (claimed: Person, { api }: Person, { userKeys }: Person) => {
    const membership = toB64U(signMembership(crypto, teamId, claimed.userId, userKeys.signSk))
    return codeOf(api['teams.statements.resend']({ params: { id: teamId }, body: { statement, membership } }))
  }
  const owner = await signUp(server, 'ada', undefined, false, claims(ada))
  const colleague = await signUp(server, 'eve', undefined, false, claims(eve))
  // The calls run in this order, so the accepted one comes last and the refusals meet a server
  // without the team. Eve's own proof fails because she is not the owner, and Ada's id fails with
  // Eve's key.
  const answers = [await send(eve, colleague, eve), await send(ada, owner, eve), await send(ada, owner, ada)]
  expect(answers).toEqual(['TEAM_CHANGE_NOT_ALLOWED', 'TEAM_CHANGE_NOT_ALLOWED', 'ok'])
})
