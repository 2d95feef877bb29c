import { createLogger } from '#core-model/logger'
import type { SessionManager } from '#sessions/session/manager'
import { isLive, type TransferService } from '#sessions/transfers/service'

const logger = createLogger('files')

/**
 * Starts an ended transfer again. Hosts whose files are no longer open, as after a lost connection, are connected for it,
 * and closed at its end.
 */
export async function retryTransfer(
  { sftps, transfers }: SessionManager,
  xferId: string,
): ReturnType<TransferService['retry']> {
  const opened: string[] = []
  const close = () => {
    for (const sftpId of opened.splice(0))
      sftps.close(sftpId).catch((error: unknown) => logger.warn('closing a channel failed', { sftpId, error }))
  }
  try {
    for (const hostId of transfers.closedHosts(xferId)) opened.push((await sftps.openFor({ hostId })).sftpId)
    const started = await transfers.retry(xferId)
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
