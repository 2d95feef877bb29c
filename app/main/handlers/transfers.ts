/*
 * Starts, steers and lists file transfers for the windows. Requests that act on a transfer await
 * the sessions, which may have to start first, while the lists of current transfers look only at
 * sessions that are already live. Transfers left unfinished have channels of their own, and their
 * hosts are given labels before the list is returned.
 */
import type { UnfinishedXfer, XferPlaceView } from '#contract/ipc/views/transfers'
import type { Place } from '#sessions/transfers/unfinished'
import type { AppContainer } from '../container/container.ts'
import { discardUnfinished, resumeTransfer, resumeUnfinished, retryTransfer } from '../files/retry.ts'
import type { Router } from '../ipc/router.ts'

export function registerTransferHandlers(router: Router, container: AppContainer): void {
  const transfers = async () => (await container.sessions()).transfers
  // Used for a single transfer and also handed to resumeAll as its callback, so both ways resume a
  // transfer alike.
  const resume = async (xferId: string) => resumeTransfer(await container.sessions(), xferId)

  router.handle('xfer.start', async (input) => (await transfers()).start(input))
  router.handle('xfer.cancel', async ({ xferId }) => {
    await (await transfers()).cancel(xferId)
    return {}
  })
  router.handle('xfer.retry', async ({ xferId }) => retryTransfer(await container.sessions(), xferId))
  router.handle('xfer.pause', async ({ xferId }) => (await transfers()).pause(xferId))
  router.handle('xfer.resume', ({ xferId }) => resume(xferId))
  router.handle('xfer.pauseAll', async () => (await transfers()).pauseAll())
  router.handle('xfer.resumeAll', async () => (await transfers()).resumeAll(resume))
  // This and the next two handlers do not start the sessions. Without live ones the answers are an
  // empty list, null and undefined.
  router.handle('xfer.list', () => container.liveSessions?.transfers.list() ?? [])
  router.handle('xfer.get', ({ xferId }) => container.liveSessions?.transfers.get(xferId) ?? null)
  router.handle('xfer.clearFinished', () => container.liveSessions?.transfers.clearFinished())

  router.handle('xfer.unfinished.list', () => listUnfinished(container))
  // With `connect`, the helper gets the whole sessions object; otherwise the transfers handle the
  // entry themselves. Discarding makes the same choice.
  router.handle('xfer.unfinished.resume', async ({ id, connect }) =>
    connect ? resumeUnfinished(await container.sessions(), id) : (await transfers()).resumeUnfinished(id),
  )
  router.handle('xfer.unfinished.discard', async ({ id, connect }) =>
    connect ? discardUnfinished(await container.sessions(), id) : (await transfers()).discardUnfinished(id),
  )
}

/** Every window asks for this when it opens, so an empty list does not start the core. */
async function listUnfinished(container: AppContainer): Promise<UnfinishedXfer[]> {
  // The session layer is asked only if no sessions are live. Once they are, their own list
  // decides, even if it is empty.
  if (!container.liveSessions && !(await container.sessionLayer.hasUnfinishedTransfers())) return []
  const { transfers } = await container.sessions()
  // The list below is read synchronously, so this wait has to come first.
  await transfers.ready
  const labelled = async (place: Place): Promise<XferPlaceView> => {
    if (place.kind === 'local') return place
    // The entry can be discarded even if its host cannot be read.
    const { kind, hostId } = place
    const { entities, hostName } = container.app
    const host = await entities.get(hostId).catch(() => undefined)
    // The label stays empty if the host cannot be read or the id belongs to a record of another
    // type.
    return { kind, hostId, label: host?.type === 'host' ? await hostName(host) : '' }
  }
  // Hosts are looked up in parallel, but the entries keep their order.
  return Promise.all(
    transfers.listUnfinished().map(async ({ src, dst, ...entry }) => ({
      ...entry,
      src: { ...src, place: await labelled(src.place) },
      dst: { ...dst, place: await labelled(dst.place) },
    })),
  )
}
