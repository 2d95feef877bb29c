// Team statements of nearly the maximum size (512 KiB), parsed and checked like on the account server and every device.
// The reference is what cannot be avoided: parsing and serializing the JSON.
import { canonicalJson } from '#core-model/canonical-json'
import { authorizeChange } from '#crypto/checker/check'
import { decodeAnyTeamStatement, encodeAnyTeamStatement } from '#crypto/statements/codec'
import type { Access } from '#crypto/statements/shared-rows'
import type { TeamStatementV3 } from '#crypto/statements/statement-v3'
import { admin, commitment, newVault, owner, rotate, signedBy, team, uuid, type Edit } from '../../test/profile/team.ts'

/**
 * Builds three team statements that are each large in another way: in members, in key versions and
 * in rows of access. An admin signs a sweeping change to each. The loop then times decoding the
 * statement and authorizing the change, and compares the sum with parsing and writing the same
 * text as plain JSON. Exceeding the bar only changes the printed word, whereas a refused change
 * stops the run.
 */
const BAR_MS = 50

/** The team with this many more members, and vaults that this many of them can read. */
function fullTeam(memberCount: number, vaultCount: number, readers: number, versions: number): TeamStatementV3 {
  // Members are numbered from 1000 and vaults from 100,000, so their ids stay apart as long as
  // there are fewer than 99,000 members.
  const members = Array.from({ length: memberCount }, (_, i) => {
    return { userId: uuid(1000 + i), fp: 'f'.repeat(64), role: 'member' as const, confirmedBy: owner.userId }
  })
  // There can be no more readers than new members. 500 readers in 10 vaults make the 5,000 rows of
  // the last case.
  const access = members.slice(0, readers).map(({ userId }): Access => ({ userId, permission: 'view' }))
  const vaults = Array.from({ length: vaultCount }, (_, i) => {
    // Versions count from 1 without gaps, so the last `k` equals `keyVersion`: 49 versions give 1
    // to 49.
    const keyCommits = Array.from({ length: versions }, (_, k) => ({ k: k + 1, c: commitment('a') }))
    const own: Access = { userId: admin.userId, permission: 'edit' }
    // The admin's row must stay first, because `revokeAll` keeps only the first row of each vault.
    return newVault(uuid(100_000 + i), { keyVersion: versions, keyCommits, access: [own, ...access] })
  })
  // New members follow the team's own, which `removeAll` relies on. The vaults replace those of
  // the team.
  return { ...team, members: [...team.members, ...members], vaults }
}

const removeAll: Edit = (next) => {
  // `splice` cuts the list after the first four members and returns the rest, so one step both
  // removes them and lists them as removed.
  next.removed = next.members.splice(4).map(({ userId, fp }) => ({ userId, fp }))
}
const revokeAll: Edit = ({ vaults }) => {
  for (const vault of vaults) vault.access.length = 1
}

for (const [name, statement, edit] of [
  ['2,350 members, all removed', fullTeam(2350, 0, 0, 0), removeAll],
  ['165 vaults of 49 versions, all rotated', fullTeam(0, 165, 0, 49), rotate],
  ['5,000 rows of access, all revoked', fullTeam(500, 10, 500, 1), revokeAll],
] as const) {
  const next = signedBy(admin, edit, statement)
  const bytes = encodeAnyTeamStatement(statement)
  const text = new TextDecoder().decode(bytes)
  // A larger statement is also checked for containing only changes that increase safety.
  const context = { signerFp: admin.fp, bytes: { prev: 0, next: 2 ** 19 } }
  // Tried once before the timing, since a refusal could return early and make the check look
  // cheaper than it is.
  const refusal = authorizeChange(statement, next, admin.userId, context)
  if (refusal) throw new Error(refusal.message)

  const decoded = median(() => decodeAnyTeamStatement(bytes))
  const checked = median(() => authorizeChange(statement, next, admin.userId, context))
  const peer = median(() => canonicalJson(JSON.parse(text)))
  const total = decoded + checked
  console.log(`${name} (${Math.round(bytes.length / 1024)} KiB)`)
  console.log(`  read ${ms(decoded)}, checked ${ms(checked)}: ${total < BAR_MS ? 'within' : 'ABOVE'} ${BAR_MS} ms`)
  console.log(`  ${(total / peer).toFixed(1)} x parsing and writing it (${ms(peer)})`)
}

/**
 * The middle of 15 runs, at index 7 once sorted, so that a few runs disturbed by garbage
 * collection or other programs do not shift the result.
 */
function median(work: () => unknown): number {
  const times = Array.from({ length: 15 }, () => {
    const start = performance.now()
    work()
    return performance.now() - start
  })
  return times.toSorted((a, b) => a - b)[7]!
}

function ms(time: number): string {
  return `${time.toFixed(1)} ms`
}
