/*
 * Records a connection in the history when a session is opened for a target that belongs to a
 * vault; a failure is only logged.
 */
import { createLogger } from '#core-model/logger'
import type { SessionOpenRequest } from '#core-model/connect/session-request'
import { toErrorData } from '../connect/errors.ts'
import type { SessionDeps } from '../connect/ports.ts'
import type { ResolvedTarget } from '../connect/target.ts'

const logger = createLogger('session-services:session')

/** Never rejects: a session must not fail because its history entry cannot be written. */
export async function appendHistory(
  { history }: SessionDeps,
  { target, protocol }: SessionOpenRequest,
  { vaultId, hostId, label }: ResolvedTarget,
): Promise<void> {
  // Without a vault there is no entry.
  if (vaultId === null) return
  const quick = 'quick' in target ? target.quick : undefined
  try {
    // Only these three fields of a quick target are passed on, whatever else it holds; other
    // targets get no `quick` key.
    await history.addConnection({
      vaultId,
      hostId,
      protocol,
      label,
      ...(quick && { quick: { username: quick.username, address: quick.address, port: quick.port } }),
    })
  } catch (error) {
    logger.warn('saving connection history failed', { error: toErrorData(error) })
  }
}
