import { createLogger } from '#core-model/logger'
import type { ConnectionHistory } from '#core-model/records/history'
import { personalVault } from '#core-model/records/personal-vault'
import { toErrorData } from './errors.ts'
import type { SessionDeps } from './ports.ts'
import type { ResolvedTarget } from './target.ts'

const logger = createLogger('session-services:session')

/** Never rejects: a connection must not fail because its history entry cannot be written. */
export async function appendHistory(
  deps: SessionDeps,
  { vaultId, hostId, label }: ResolvedTarget,
  made: Pick<ConnectionHistory, 'protocol' | 'quick'>,
): Promise<void> {
  try {
    // What a person typed is their own, even if it led to a shared host.
    const place = hostId === null ? personalVault(await deps.vaults())?.id : vaultId
    if (place) await deps.history.addConnection({ vaultId: place, hostId, label, ...made })
  } catch (error) {
    logger.warn('saving connection history failed', { error: toErrorData(error) })
  }
}
