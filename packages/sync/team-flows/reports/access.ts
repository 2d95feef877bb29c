/*
 * Derives three reports from the team's signed statement: who has access, whose access ends soon
 * or lasts too long, and how old the vault keys are. The server's list is only compared with the
 * signed one, and the key ages take their dates from the digest of the chain. Each function passes
 * its cells to `row` with a flag that is true for entries that need attention.
 */
import { DAY_MS } from '#core-model/expiry'
import { indexBy } from '#crypto/checker/compare'
import type { Access } from '#crypto/statements/shared-rows'
import { stateOf } from '../../team-trust/requirements.ts'
import { versionKey } from './chain.ts'
import { type ReportContent, type ReportFacts, row } from './facts.ts'

const EXPIRING_MS = 30 * DAY_MS
const ROTATION_DUE_DAYS = 365

/** Who has access according to the signed statement, and whether the server agrees. */
export function accessReport({ head, server }: ReportFacts): ReportContent {
  const keyOf = (access: { vaultId: string; userId: string }) => `${access.vaultId}:${access.userId}`
  const served = indexBy(server.access, keyOf)
  // Signed access without an end has no `expiresAt`. The default of null makes it comparable with
  // the server's value and fills the cell.
  const signed = signedAccess(head).map(({ vaultId, userId, permission, expiresAt = null }) => {
    const key = keyOf({ vaultId, userId })
    const other = served.get(key)
    // Taking out each entry once it is compared leaves only what the server lists without a
    // signature. The code below relies on this, so it must run after the map.
    served.delete(key)
    const matches = other?.permission === permission && other.expiresAt === expiresAt
    return row(
      { vault: vaultId, user: userId, permission, expiresAt, serverPermission: other?.permission ?? null, matches },
      !matches,
    )
  })
  // The owner's own entries are not reported as unsigned.
  const unsigned = [...served.values()].filter(({ userId }) => userId !== head.ownerId)
  const rest = unsigned.map(({ vaultId, userId, permission }) => {
    return row(
      { vault: vaultId, user: userId, permission: null, expiresAt: null, serverPermission: permission, matches: false },
      true,
    )
  })
  return { rows: [...signed, ...rest] }
}

export function expiringReport({ head, now }: ReportFacts): ReportContent {
  const { value: maxDays } = stateOf(head, 'grants.maxDays', now)
  // Without a numeric maximum the limit is Infinity, which nothing exceeds. With a maximum of 90
  // days, access without an end counts as Infinity and is past it.
  const latest = typeof maxDays === 'number' ? now + maxDays * DAY_MS : Infinity
  const rows = signedAccess(head).flatMap(({ vaultId, userId, permission, expiresAt }) => {
    const pastMax = (expiresAt ?? Infinity) > latest
    // Access that has already ended is included as well.
    const endsSoon = expiresAt !== undefined && expiresAt <= now + EXPIRING_MS
    if (!pastMax && !endsSoon) return []
    // Rounded up: 36 hours left give 2 days, and an end 36 hours ago gives -1.
    const daysLeft = expiresAt === undefined ? null : Math.ceil((expiresAt - now) / DAY_MS)
    const cells = { vault: vaultId, user: userId, permission, expiresAt: expiresAt ?? null, daysLeft, pastMax }
    return row(cells, pastMax)
  })
  return { rows }
}

export function keyAgeReport({ head, chain, now }: ReportFacts): ReportContent {
  const rows = head.vaults.map(({ vaultId, keyVersion }) => {
    const rotatedAt = chain.rotatedAt.get(versionKey(vaultId, keyVersion)) ?? null
    const ageDays = rotatedAt === null ? null : Math.floor((now - rotatedAt) / DAY_MS)
    // A key of exactly 365 full days is not due yet, one of 366 is. If the date is unknown, the
    // age is null and the key is not flagged.
    const rotationDue = ageDays !== null && ageDays > ROTATION_DUE_DAYS
    return row({ vault: vaultId, keyVersion, rotatedAt, ageDays, rotationDue }, rotationDue)
  })
  return { rows }
}

const signedAccess = ({ vaults }: ReportFacts['head']): (Access & { vaultId: string })[] =>
  vaults.flatMap(({ vaultId, access }) => access.map((entry) => ({ vaultId, ...entry })))
