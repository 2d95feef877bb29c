import { createLogger } from '#core-model/logger'
import type { SessionManager } from '#sessions/session/manager'
import { isLive } from '#sessions/transfers/service'

const logger = createLogger('files')

/**
 * Lets a transfer go on that has ended, was paused or is unfinished. Hosts whose files are no longer open, as after a
 * lost connection, are connected for it, and closed at its end. `goOn` returns the transfer that runs then.
 */
export async function withClosedHosts<Running extends { xferId: string }>(
  { sftps, transfers }: SessionManager,
  id: string,
  goOn: () => Promise<Running>,
): Promise<Running> {
  const opened: string[] = []
  const close = () => {
    for (const sftpId of opened.splice(0))
      sftps.close(sftpId).catch((error: unknown) => logger.warn('closing a channel failed', { sftpId, error }))
  }
  try {
    for (const hostId of await transfers.closedHosts(id))
      opened.push((await sftps.openFor({ hostId }, { returns: true })).sftpId)
    const running = await goOn()
    const closeAtEnd = () => {
      const view = transfers.get(running.xferId)
      if (view && isLive(view)) return
      stop()
      close()
    }
    const stop = transfers.onChange(closeAtEnd)
    closeAtEnd()
    return running
  } catch (error) {
    close()
    throw error
  }
}
