import type { XferView } from '#contract/ipc/views/transfers'
import { createLogger } from '#core-model/logger'
import type { CoreClient } from '#rpc/client'
import { RpcError, RpcErrorCode } from '#rpc/errors'
import { throwIfCancelled, unlessCancelled } from '#sessions/connect/cancel'
import { joinPath } from '#sessions/remote-files'
import type { SessionManager } from '#sessions/session/manager'
import type { SftpOpenOut } from '#sessions/sftp/channels'
import { isLive, type TransferService, type XferInput } from '#sessions/transfers/service'

export const LOCAL = { kind: 'local' } as const

/** Enough for a host that answers; one that does not must not delay quitting. */
const GRACE_MS = 2000

const logger = createLogger('files')

/** These two start the core if it is not running. */
export interface CorePorts {
  core(): Promise<CoreClient>
  sessions(): Promise<SessionManager>
}

/** Closes the channel after the work, even if it opened only after the caller had stopped waiting. */
export async function withChannel<Value>(
  sessions: SessionManager,
  opening: Promise<SftpOpenOut>,
  signal: AbortSignal,
  work: (target: { kind: 'sftp'; sftpId: string }, home: string) => Promise<Value>,
): Promise<Value> {
  const close = ({ sftpId }: SftpOpenOut) =>
    sessions.sftps.close(sftpId).catch((error: unknown) => logger.warn('closing a channel failed', { sftpId, error }))
  const channel = await unlessCancelled(opening, signal).catch((error: unknown) => {
    opening.then(close, () => {})
    throw error
  })
  try {
    return await work({ kind: 'sftp', sftpId: channel.sftpId }, channel.home)
  } finally {
    await close(channel)
  }
}

/** Runs a transfer to its end, and returns its final state. The signal cancels it. */
export async function runTransfer(
  transfers: TransferService,
  input: XferInput,
  signal: AbortSignal,
  onProgress: (view: XferView) => void,
): Promise<XferView> {
  throwIfCancelled(signal)
  const { xferId } = await transfers.start(input)
  const ended = Promise.withResolvers<XferView>()
  const hear = (view: XferView) => (isLive(view) ? onProgress(view) : ended.resolve(view))
  // Fails only for a transfer that has just ended, and that end is reported anyway.
  const cancel = () => void transfers.cancel(xferId).catch(() => {})
  const stop = transfers.onChange((view) => view.xferId === xferId && hear(view))
  signal.addEventListener('abort', cancel)
  if (signal.aborted) cancel()
  hear(transfers.get(xferId)!)
  return ended.promise.finally(() => {
    stop()
    signal.removeEventListener('abort', cancel)
  })
}

/** The error of a transfer that did not succeed. */
export function failureOf({ status, error }: XferView): RpcError {
  const { kind, message, details, code } = error ?? {
    code: RpcErrorCode.RPC_INTERNAL_ERROR,
    kind: 'XFER_FAILED',
    message: `the copy ended ${status}`,
  }
  return new RpcError(kind, message, details, code)
}

/** A path that does not begin with "/" is relative to the home folder of each host. */
export function remotePathFor(given: string, home: string): string {
  const path = given.trim()
  if (path === '' || path === '~') return home
  return path.startsWith('/') ? path : joinPath(home, path.replace(/^~\//, ''))
}

/** Gives cancelled work time to clean up. */
export async function waitForCleanup(work: Promise<unknown>[]): Promise<void> {
  const patience = Promise.withResolvers<void>()
  const timer = setTimeout(patience.resolve, GRACE_MS)
  await Promise.race([Promise.allSettled(work), patience.promise])
  clearTimeout(timer)
}
