import { createLogger } from '#core-model/logger'
import type { ConnectionHistory } from '#core-model/records/history'
import { toErrorData } from './errors.ts'
import type { SessionDeps } from './ports.ts'
import type { ResolvedTarget } from './target.ts'

const logger = createLogger('session-services:session')

/** Never rejects: a connection must not fail because its history entry cannot be written. */
export async function appendHistory(
  { history }: SessionDeps,
  { vaultId, hostId, label }: ResolvedTarget,
  made: Pick<ConnectionHistory, 'protocol' | 'quick'>,
): Promise<void> {
  if (vaultId === null) return
  try {
    await history.addConnection({ vaultId, hostId, label, ...made })
  } catch (error) {
    logger.warn('saving connection history failed', { error: toErrorData(error) })
  }
}
