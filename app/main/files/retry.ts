import { createLogger } from '#core-model/logger'
import type { SessionManager } from '#sessions/session/manager'
import type { HostPlace } from '#sessions/transfers/unfinished'

const logger = createLogger('files')

/** Starts an ended transfer again. */
export function retryTransfer(sessions: SessionManager, xferId: string) {
  const { transfers } = sessions
  return withHosts(sessions, transfers.closedHosts(xferId), () => transfers.retry(xferId))
}

/** Goes on with a paused transfer. */
export function resumeTransfer(sessions: SessionManager, xferId: string): Promise<void> {
  const { transfers } = sessions
  return withHosts(sessions, transfers.closedHosts(xferId), () => transfers.resume(xferId))
}

/** Goes on with what an earlier run of the application has left. */
export async function resumeUnfinished(sessions: SessionManager, id: string) {
  const { transfers } = sessions
  return withHosts(sessions, await transfers.closedHostsOfUnfinished(id, false), () => transfers.resumeUnfinished(id))
}

/** Deletes that. */
export async function discardUnfinished(sessions: SessionManager, id: string): Promise<void> {
  const { transfers } = sessions
  return withHosts(sessions, await transfers.closedHostsOfUnfinished(id, true), () => transfers.discardUnfinished(id))
}

/**
 * The hosts' files are not open, as after a lost connection. They are opened for the work, and closed once no transfer
 * uses them: others may have joined in.
 */
async function withHosts<Value>(
  { sftps, transfers }: SessionManager,
  hosts: HostPlace[],
  work: () => Promise<Value>,
): Promise<Value> {
  const opened: string[] = []
  try {
    for (const { hostId, asRoot } of hosts)
      opened.push((await sftps.openFor({ hostId }, { asRoot, returns: true })).sftpId)
    return await work()
  } finally {
    const closeUnused = () => {
      if (opened.some((sftpId) => transfers.isUsing(sftpId))) return
      stop()
      for (const sftpId of opened.splice(0))
        sftps.close(sftpId).catch((error: unknown) => logger.warn('closing a channel failed', { sftpId, error }))
    }
    const stop = transfers.onChange(closeUnused)
    closeUnused()
  }
}
