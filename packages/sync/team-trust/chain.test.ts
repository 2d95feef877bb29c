/*
 * Tests how devices follow a team's chain of statements when the server is honest, sends broken
 * patches, hides statements or alters a signature. Devices connect either directly or through a
 * proxy whose handlers change the answers of one route. In these tests read returns the codes of
 * the problems it found, so an empty list means that the device accepted what it was shown.
 * Handlers stay in place for the rest of a test unless they are restored, so the order of the
 * steps matters.
 */
import { expect, test } from 'vitest'
import { fromB64U, toB64U } from '#core-model/bytes'
import { HOUR_MS } from '#core-model/expiry'
import { newId } from '#core-model/ids'
import { teamStatementHash } from '#crypto/statements/codec'
import type { TeamStatementV3 } from '#crypto/statements/statement-v3'
import { type Person, signInAgain, signUp, startAccountServer } from '../../../test/servers/account-server.ts'
import { startHostileProxy } from '../../../test/servers/hostile-proxy.ts'
import { amend, createSignedTeam, join } from '../../../test/servers/signed-team.ts'
import { trustOf } from '../../../test/servers/trusting-device.ts'
import { signCheckpoint } from './checkpoint.ts'
import { noteVaultCreated } from './notes.ts'
import { ensureSigned } from './signing.ts'
import { supersede } from './supersede.ts'

/**
 * Replaces the whole policy with one item, so that each number of minutes gives a new statement
 * that is easy to tell from the others.
 */
const lockAfter =
  (minutes: number) =>
  ({ policy }: TeamStatementV3) =>
    void (policy.items = [{ key: 'lock.maxMinutes', value: minutes, mode: 'locked' }])

/** The newest statement on the server. */
async function newestOf({ api }: Person, teamId: string) {
  const { latestEpoch: epoch } = await api['teams.chain.get']({ params: { id: teamId } })
  // Starting one epoch before the latest leaves just the latest statement in the answer, and full
  // asks for its body, which the hash is computed from.
  const query = { after: epoch - 1, full: true }
  const { statements } = await api['teams.statements.list']({ params: { id: teamId }, query })
  return { epoch, hash: teamStatementHash(fromB64U(statements[0]!.body!)) }
}

async function startTeam() {
  const server = await startAccountServer()
  const proxy = await startHostileProxy(server.url)
  const [ada, ben] = await Promise.all([signUp(server, 'ada'), signUp(server, 'ben')])
  const { teamId, vault } = await createSignedTeam(ada)
  // The second person joins as an admin, so that there is someone besides the owner whose changes
  // extend the chain.
  await join(ada, teamId, ben, 'admin')
  // Gives undefined while the device has no head for the team, and otherwise the same shape as
  // newestOf, so that the two can be compared directly.
  const headOf = ({ get }: Awaited<ReturnType<typeof trustOf>>) => {
    const head = get().heads.get(teamId)
    return head && { epoch: head.statement.epoch, hash: head.hash }
  }
  return { server, proxy, ada, ben, teamId, vault, headOf }
}

test("every device reaches the server's newest statement: from the start, from where it was, and after a restart", async () => {
  const { server, proxy, ada, ben, teamId, headOf } = await startTeam()
  // Three starting points: this device reads before the amendments, the next one after two of
  // them, and the last one signs in when the chain is complete and has to start from nothing.
  const early = await trustOf(server.url, ben)
  expect(await early.read()).toEqual([])
  for (const minutes of [30, 20]) await amend(ben, teamId, lockAfter(minutes))
  const close = await trustOf(server.url, ada)
  await close.read()
  // A statement by the owner in the middle, with statements by the admin on both sides of it.
  await amend(ada, teamId, lockAfter(15))
  for (const minutes of [12, 10, 8]) await amend(ben, teamId, lockAfter(minutes))

  const asked: string[] = []
  proxy.on('teams.statements.list', ({ query }, forward) => {
    asked.push(query.toString())
    return forward()
  })
  const late = await trustOf(proxy.url, await signInAgain(server, ada))
  for (const device of [early, close, late]) {
    // The newest statement is asked for again on each pass, because a device of the owner may have
    // extended the chain during its own read.
    expect(await device.read()).toEqual([])
    // The owner's device signs a checkpoint while it reads the team.
    expect(headOf(device)).toEqual(await newestOf(ada, teamId))
  }
  const newest = headOf(late)!
  late.restart()
  await late.read()
  expect(headOf(late)).toEqual(newest)
  // One request per read: the first starts at epoch 0, and the one after the restart starts at the
  // head that was saved, so nothing is read twice.
  expect(asked).toEqual(['after=0&patches=true', `after=${newest.epoch}&patches=true`])
})

test('if a patch does not produce the signed statement, the whole statement is fetched', async () => {
  const { server, proxy, ada, ben, teamId, headOf } = await startTeam()
  for (const minutes of [12, 10, 8]) await amend(ben, teamId, lockAfter(minutes))
  proxy.on('teams.statements.list', async (_, forward) => {
    const answer = await forward()
    // Two kinds of damage: the first patch is replaced by zero bytes altogether, and the second
    // differs from the real one in a single bit. Each answer with patches is damaged, so asking
    // for patches again would not help.
    const [first, second] = answer.body.statements.filter(({ patch }) => patch)
    if (first) first.patch = toB64U(new Uint8Array(40))
    if (second) {
      const patch = fromB64U(second.patch!)
      patch[patch.length - 1]! ^= 1
      second.patch = toB64U(patch)
    }
    return answer
  })
  const device = await trustOf(proxy.url, await signInAgain(server, ada))
  expect(await device.read()).toEqual([])
  expect(headOf(device)).toEqual(await newestOf(ada, teamId))
  // A patch that does not fit is not held against the statement itself, so the record shows
  // neither a refusal nor a problem.
  expect(device.get().record(teamId)).toMatchObject({ problem: null, refused: null })
})

test('a server that hides statements is detected, because this device or another one of the account has seen them', async () => {
  const { server, proxy, ada, ben, teamId, headOf } = await startTeam()
  const first = await trustOf(server.url, ada)
  // Syncs the personal vault, through which the account's devices share what they have seen.
  await first.engine.syncNow()
  await first.read()
  // The second sync uploads the note about the head that was recorded while reading. The other
  // devices below learn of it when they sync the same vault.
  await first.engine.syncNow()
  const second = await trustOf(proxy.url, await signInAgain(server, ada))
  await second.engine.syncNow()
  // Taken from the first device, which talks to the server directly, so it is not affected by what
  // the proxy hides later.
  const known = headOf(first)!

  const hidden = { status: 404, body: { code: 'NOT_FOUND', message: 'No such route' } }
  // The second device synced before the route disappeared, so it knows that statements exist and
  // does not take the 404 for a server without them.
  const restore = proxy.on('teams.statements.list', async () => hidden)
  second.restart()
  expect(await second.read()).toEqual(['TEAM_STATEMENTS_WITHHELD'])
  restore()
  expect(await second.read()).toEqual([])
  expect(second.get().record(teamId).problem).toBeNull()

  // For a device that has never seen a statement, the server just looks like an older version.
  proxy.on('teams.statements.list', async () => hidden)
  const member = await trustOf(proxy.url, ben)
  expect(await member.read()).toEqual([])
  expect(member.get().isLegacy(teamId)).toBe(true)
  // A note about a created vault must not turn into a reported problem while the team counts as
  // legacy.
  await noteVaultCreated(member.get(), teamId, newId())
  expect(await member.read()).toEqual([])

  // Another device of the account has seen the newest statement; this one is shown an older list.
  const third = await trustOf(proxy.url, await signInAgain(server, ada))
  proxy.on('teams.statements.list', async ({ query }, forward) => {
    const answer = await forward()
    // With a known epoch of 5, the device is shown statements up to 4 and no anchor. Requests for
    // full statements pass unchanged, as do answers that have no anchor.
    const isOld = ({ epoch }: { epoch: number }) => epoch < known.epoch
    const { anchor, ...body } = answer.body
    if (query.has('full') || !anchor) return answer
    return { ...answer, body: { ...body, statements: body.statements.filter(isOld) } }
  })
  // This sync brings in the note of the first device. Without it, the shortened list would have
  // nothing to contradict it.
  await third.engine.syncNow()
  expect(await third.read()).toEqual(['TEAM_STATEMENTS_WITHHELD'])
  expect(third.get().record(teamId).problem).toMatchObject({ code: 'TEAM_STATEMENTS_WITHHELD' })
})

test('after a refused statement, a device accepts only a repair by the owner that continues from a verified statement', async () => {
  const { server, proxy, ada, ben, teamId, headOf } = await startTeam()
  let ahead = 0
  const device = await trustOf(proxy.url, await signInAgain(server, ada), () => Date.now() + ahead)
  await device.read()
  // The last statement that was verified before the trouble starts. The head has to stay here
  // until the owner repairs the chain.
  const base = device.get().headV3(teamId)!
  await amend(ben, teamId, lockAfter(12))
  const refusedEpoch = base.statement.epoch + 1
  proxy.on('teams.statements.list', async (_, forward) => {
    const answer = await forward()
    const refused = answer.body.statements.find(({ epoch }) => epoch === refusedEpoch)
    // Applied to each answer that contains this epoch, so the statement stays unacceptable to this
    // device even after the repair.
    if (refused) refused.signature = toB64U(new Uint8Array(64))
    return answer
  })
  await device.read()
  expect(headOf(device)).toEqual({ epoch: base.statement.epoch, hash: base.hash })
  const refused = { epoch: refusedEpoch, signerId: ben.userId, code: 'CRYPTO_BAD_SIGNATURE' }
  expect(device.get().record(teamId)).toMatchObject({ refused, problem: { code: refused.code, epoch: refusedEpoch } })

  // A later statement does not repair the chain, unless the owner signed it.
  await amend(ben, teamId, lockAfter(10))
  await device.read()
  expect(headOf(device)?.epoch).toBe(base.statement.epoch)

  // While a statement is refused, the normal ways of signing are closed: no checkpoint is made,
  // and ensureSigned fails with the code of the refusal.
  expect(await signCheckpoint(device.get(), teamId, true)).toBe(false)
  await expect(ensureSigned(device.get(), teamId)).rejects.toMatchObject({ code: refused.code })
  await supersede(device.get(), teamId)
  const repaired = device.get().headV3(teamId)!.statement
  // With a base at epoch 2, the refused statement is 3, the admin's later one 4 and the repair 5.
  // The policy is empty because the repair builds on the base and carries over neither of the
  // admin's locks.
  expect(repaired).toMatchObject({ epoch: refusedEpoch + 2, policy: { items: [] } })
  // The admin's device reads from the server directly and saw both statements unaltered, yet it
  // has to accept the repair as well.
  const member = await trustOf(server.url, ben)
  for (const each of [device, member]) {
    expect(await each.read()).toEqual([])
    expect(headOf(each)).toEqual(await newestOf(ada, teamId))
  }
  expect(device.get().record(teamId)).toMatchObject({ refused: null, problem: null })

  // Devices that have followed the repair can start from a checkpoint.
  ahead = HOUR_MS
  expect(await device.read()).toEqual([])
  expect(device.get().headV3(teamId)?.statement).toMatchObject({ epoch: repaired.epoch + 1, checkpoint: true })
  // Reading once more must not add another checkpoint, so the epoch stays one above the repair.
  await device.read()
  expect(headOf(device)?.epoch).toBe(repaired.epoch + 1)
})
