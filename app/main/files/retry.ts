import { createLogger } from '#core-model/logger'
import type { SessionManager } from '#sessions/session/manager'
import { isLive } from '#sessions/transfers/service'
import type { HostPlace } from '#sessions/transfers/unfinished'

const logger = createLogger('files')

/** Starts an ended transfer again. */
export function retryTransfer(sessions: SessionManager, xferId: string) {
  const { transfers } = sessions
  return startConnected(sessions, transfers.closedHosts(xferId), () => transfers.retry(xferId))
}

/** Goes on with a paused transfer. */
export async function resumeTransfer(sessions: SessionManager, xferId: string): Promise<void> {
  const { transfers } = sessions
  await startConnected(sessions, transfers.closedHosts(xferId), async () => {
    await transfers.resume(xferId)
    return { xferId }
  })
}

/** Goes on with what an earlier run of the application has left. */
export async function resumeUnfinished(sessions: SessionManager, id: string) {
  const { transfers } = sessions
  return startConnected(sessions, await transfers.closedHostsOfUnfinished(id, false), () =>
    transfers.resumeUnfinished(id),
  )
}

/** Deletes that. */
export async function discardUnfinished(sessions: SessionManager, id: string): Promise<void> {
  const { transfers } = sessions
  const close = await openHosts(sessions, await transfers.closedHostsOfUnfinished(id, true))
  await transfers.discardUnfinished(id).finally(close)
}

/** The hosts' files are not open, as after a lost connection. They are connected for the transfer, and closed at its end. */
async function startConnected<Started extends { xferId: string }>(
  sessions: SessionManager,
  hosts: HostPlace[],
  start: () => Promise<Started>,
): Promise<Started> {
  const { transfers } = sessions
  const close = await openHosts(sessions, hosts)
  try {
    const started = await start()
    const closeAtEnd = () => {
      const view = transfers.get(started.xferId)
      if (view && isLive(view)) return
      stop()
      close()
    }
    const stop = transfers.onChange(closeAtEnd)
    closeAtEnd()
    return started
  } catch (error) {
    close()
    throw error
  }
}

/** Returns the function that closes them again. */
async function openHosts({ sftps }: SessionManager, hosts: HostPlace[]): Promise<() => void> {
  const opened: string[] = []
  const close = () => {
    for (const sftpId of opened.splice(0))
      sftps.close(sftpId).catch((error: unknown) => logger.warn('closing a channel failed', { sftpId, error }))
  }
  try {
    for (const { hostId, asRoot } of hosts)
      opened.push((await sftps.openFor({ hostId }, { asRoot, returns: true })).sftpId)
    return close
  } catch (error) {
    close()
    throw error
  }
}
