// A new device reads 500 statements of a team, signed by an admin, so that each has to be verified. People keep typing
// meanwhile, so no turn of the event loop may be long.
import { toB64U } from '#core-model/bytes'
import { nextDraft } from '#crypto/checker/drafts'
import { encodeAnyTeamStatement, signAnyTeamStatement, teamStatementHash } from '#crypto/statements/codec'
import type { TeamStatementV3 } from '#crypto/statements/statement-v3'
import { openNodeSqlite } from '#store/driver'
import { Store } from '#store/store'
import { createApiClient } from '#sync/client/api-client'
import { SessionKeys } from '#sync/client/session-keys'
import { readChain } from '#sync/team-trust/chain'
import { chainStateOf } from '#sync/team-trust/chain-state'
import { newRecord } from '#sync/team-trust/records'
import { TrustState } from '#sync/team-trust/state'
import { makeTeamPatch } from '../../server/chain/make-patch.ts'
import { admin, member, newVault, owner, provider, team, uuid } from '../../test/profile/team.ts'
import { time } from '../shared/profile.ts'

const STATEMENTS = 500
/**
 * The 500 statements do not fit one answer: a reader that goes on from the last epoch it received
 * gets 200, 200 and 100, and `more` is false with the third.
 */
const PAGE = 200

const driver = openNodeSqlite(':memory:')
const secrets = { get: async () => new Uint8Array(32), set: async () => {} }
const store = await Store.open({ driver, secrets, crypto: provider, profileId: 'default' })

// Both rounds use the one store in memory, which is why the driver is closed after the loop.
for (const [size, first] of [
  ['a small team', team],
  ['100 members with 40 vaults', large()],
] as const) {
  const { statements, anchor, hash } = makeChain(first)
  // The two people who sign: the owner signs the anchor and the admin all statements after it.
  const keys = [owner, admin].map(({ userId, boxPk, signPk }) => ({
    userId,
    boxPk: toB64U(boxPk),
    signPk: toB64U(signPk),
  }))
  const api = createApiClient({
    baseUrl: 'http://localhost',
    // Answers the client within the process, so no network time is measured. A path that does not
    // end in /statements counts as a question for the keys of the person whose id it contains.
    fetch: async (url) => {
      const { pathname, searchParams } = new URL(url)
      if (!pathname.endsWith('/statements')) return Response.json(keys.find(({ userId }) => pathname.includes(userId)))
      // A missing parameter becomes 0 as well, since Number(null) is 0. Such a first request also
      // gets the anchor, and later pages do not.
      const after = Number(searchParams.get('after'))
      const rest = statements.filter(({ epoch }) => epoch > after)
      return Response.json({
        statements: rest.slice(0, PAGE),
        more: rest.length > PAGE,
        ...(after === 0 && { anchor }),
      })
    },
  })
  const session = new SessionKeys(store)
  // Signs the member in by setting the fields directly, without a login.
  Object.assign(session, { userId: member.userId, userKeys: member })
  const ports = { store, crypto: provider, session, api, clock: Date.now }
  const state = new TrustState({ ...ports, deviceGate: () => ({ appLock: true }), live: () => false })
  const me = { userId: member.userId, keys: member }
  // An empty record, so nothing counts as verified yet and the whole chain has to be read.
  const chain = chainStateOf(newRecord(first.teamId))
  const length = Math.round(encodeAnyTeamStatement(first).length / 1024)
  const { head } = await time(`${STATEMENTS} statements of ${size}, ${length} KiB each (2 s at most)`, () =>
    readChain(state, first.teamId, undefined, { me, chain, refused: null, isStrict: true }),
  )
  // The hash is that of the last statement made, so a reader that stopped early or took another
  // path fails here instead of showing a good time.
  if (head?.hash !== hash) throw new Error('The chain led elsewhere')
}
await driver.close()

/**
 * Builds a chain in which each statement names the hash of the one before and is signed by the
 * admin. The callback carries `statement` and `bytes` from one step to the next, so the steps must
 * run in order.
 */
function makeChain(first: TeamStatementV3) {
  let statement = first
  let bytes = encodeAnyTeamStatement(first)
  const anchor = signAnyTeamStatement(provider, first, owner.userId, owner.signSk)
  const statements = Array.from({ length: STATEMENTS }, (_, n) => {
    const base = bytes
    statement = nextDraft(statement, teamStatementHash(base), statement.issuedAt + 1000, admin.userId)
    // Makes every statement differ from its predecessor: the value falls from 1440 at n = 0 to 941
    // at n = 499.
    statement.policy.items = [{ key: 'lock.maxMinutes', value: 1440 - n, mode: 'locked' }]
    bytes = encodeAnyTeamStatement(statement)
    const { body, ...signed } = signAnyTeamStatement(provider, statement, admin.userId, admin.signSk)
    const patch = makeTeamPatch(base, bytes)
    // A statement travels as its difference from the previous bytes where a patch could be made,
    // and otherwise with its full body.
    return patch ? { ...signed, patch: toB64U(patch) } : { ...signed, body }
  })
  return { statements, anchor, hash: teamStatementHash(bytes) }
}

/**
 * Copies the team's third member 100 times under new ids and adds the copies to the existing
 * members. The first 20 copies may edit each of the 40 vaults, which makes 800 grants. Ids from
 * 1000 for people and from 2000 for vaults do not overlap.
 */
function large(): TeamStatementV3 {
  const [row] = team.members.slice(2)
  const others = Array.from({ length: 100 }, (_, n) => ({ ...row!, userId: uuid(1000 + n) }))
  const access = others.slice(0, 20).map(({ userId }) => ({ userId, permission: 'edit' as const }))
  const vaults = Array.from({ length: 40 }, (_, n) => newVault(uuid(2000 + n), { access }))
  return { ...team, members: [...team.members, ...others], vaults }
}
