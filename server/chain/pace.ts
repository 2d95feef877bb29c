import { MINUTE_MS } from '#core-model/expiry'
import { classifyRelaxations, isReasonOnly } from '#crypto/checker/classify'
import type { TeamStatement } from '#crypto/statements/codec'
import type { TeamStatementV3 } from '#crypto/statements/statement-v3'
import { audit } from '../audit.ts'
import type { ServerContext, Session } from '../handler.ts'
import { refuseClient } from '../refusal.ts'
import { assertStepUp } from '../sessions.ts'

/** How far a device's clock may be slow. */
const CLOCK_SLACK_MS = 5 * MINUTE_MS

/**
 * For signers other than the owner: refuses a vault key that is rotated too often, and a relaxed policy that takes
 * effect before the required delay. This must be checked before the statement is stored, which commits the new key.
 */
export function assertPace(context: ServerContext, teamId: string, prev: TeamStatementV3, next: TeamStatementV3): void {
  const { database, limits, now } = context
  const versions = new Map(prev.vaults.map(({ vaultId, keyVersion }) => [vaultId, keyVersion]))
  for (const { vaultId, keyVersion } of next.vaults) {
    if (keyVersion <= (versions.get(vaultId) ?? keyVersion)) continue
    if (limits.isUsedUp('rotation', vaultId)) {
      const event = { type: 'vault.rotation_limited', actorId: next.signedBy, meta: { vaultId } }
      database.afterEnd(() => audit(context, teamId, event))
      refuseClient('TEAM_ROTATION_LIMIT', "This vault's key was rotated three times today")
    }
    database.afterCommit(() => limits.count('rotation', vaultId))
  }

  const earliest = now() + prev.governance.relaxDelayMinutes * MINUTE_MS - CLOCK_SLACK_MS
  const before = new Map(prev.policy.items.map((item) => [item.key, item]))
  const isEarly = next.policy.items.some(
    (item) => (item.effectiveAt ?? Infinity) < earliest && !isReasonOnly(before.get(item.key), item),
  )
  if (isEarly) refuseClient('TEAM_RELAX_TOO_EARLY', 'This relaxation takes effect before the delay that the owner set')
}

/**
 * Deleting a vault or relaxing a policy takes a step-up, so that a stolen session is not enough. Statements by which
 * the owner's device corrects a refused change are exempt.
 */
export function assertConfirmed(
  context: ServerContext,
  teamId: string,
  prev: TeamStatement,
  next: TeamStatement,
  session: Session,
): void {
  if (next.v === 3 && next.supersedes) return
  const kept = new Set(next.vaults.map(({ vaultId }) => vaultId))
  const isLive = (vaultId: string) =>
    context.database.get('SELECT 1 FROM vaults WHERE id = ? AND team_id = ? AND deleted_at IS NULL', vaultId, teamId)
  const deletesVault = prev.vaults.some(({ vaultId }) => !kept.has(vaultId) && isLive(vaultId))
  const relaxes = prev.v === 3 && next.v === 3 && classifyRelaxations(prev, next).length > 0
  if (deletesVault || relaxes) assertStepUp(context, session)
}
