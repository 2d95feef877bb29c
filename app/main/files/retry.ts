import { createLogger } from '#core-model/logger'
import type { SessionManager } from '#sessions/session/manager'
import { isLive, type TransferService } from '#sessions/transfers/service'

const logger = createLogger('files')

type Started = ReturnType<TransferService['retry']>

/** Starts an ended transfer again. */
export function retryTransfer(sessions: SessionManager, xferId: string): Started {
  const { transfers } = sessions
  return startConnected(sessions, transfers.closedHosts(xferId), () => transfers.retry(xferId))
}

/** Goes on with a transfer of which a part file is left. */
export async function resumeUnfinished(sessions: SessionManager, id: string): Started {
  const { transfers } = sessions
  return startConnected(sessions, await transfers.closedHostsOfUnfinished(id), () => transfers.resumeUnfinished(id))
}

/** Deletes that part file. */
export async function discardUnfinished(sessions: SessionManager, id: string): Promise<void> {
  const { transfers } = sessions
  const close = await openHosts(sessions, await transfers.closedHostsOfUnfinished(id))
  await transfers.discardUnfinished(id).finally(close)
}

/** The hosts' files are not open, as after a lost connection. They are connected for the transfer, and closed at its end. */
async function startConnected(sessions: SessionManager, hostIds: string[], start: () => Started): Started {
  const { transfers } = sessions
  const close = await openHosts(sessions, hostIds)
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
async function openHosts({ sftps }: SessionManager, hostIds: string[]): Promise<() => void> {
  const opened: string[] = []
  const close = () => {
    for (const sftpId of opened.splice(0))
      sftps.close(sftpId).catch((error: unknown) => logger.warn('closing a channel failed', { sftpId, error }))
  }
  try {
    for (const hostId of hostIds) opened.push((await sftps.openFor({ hostId })).sftpId)
    return close
  } catch (error) {
    close()
    throw error
  }
}
