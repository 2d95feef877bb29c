import { unlessMissing } from '#core-model/errors'
import { decodeBase64, encodeBase64 } from '#rpc/base64'
import type { CoreClient } from '#rpc/client'
import type { FsTarget } from '#rpc/types'
import { errorKind } from '#sessions/connect/errors'
import { joinPath, parentOf } from '#sessions/remote-files'

/** A message to the core may have 8 MiB. Smaller ones keep the wait short for terminal output queued behind them. */
const PIECE_BYTES = 2 ** 20
const PERMISSION_BITS = 0o7777

export interface RemoteFile {
  core: CoreClient
  target: FsTarget
  path: string
}

/** Undefined for a file of more than `maxBytes`. */
export async function readRemote({ core, target, path }: RemoteFile, maxBytes: number): Promise<Buffer | undefined> {
  if ((await core.request('fs.stat', { target, path, follow: true })).entry.size > maxBytes) return undefined
  const pieces: Buffer[] = []
  for (let offset = 0; offset < maxBytes; offset += pieces.at(-1)!.length) {
    const wanted = Math.min(PIECE_BYTES, maxBytes - offset)
    const { data, truncated } = await core.request('fs.readFile', { target, path, offset, maxBytes: wanted })
    pieces.push(decodeBase64(data))
    if (!truncated) return Buffer.concat(pieces)
  }
  return undefined
}

/**
 * Writes a new file under `spareName` and renames it, so that a dropped link leaves the old content complete. Some
 * files must be written in place: their folder is not writable, they belong to another user and must keep that owner,
 * or they are a mount point.
 */
export async function replaceRemote(file: RemoteFile, bytes: Buffer, spareName: string): Promise<void> {
  const { core, target } = file
  // A rename would also replace a file that we may not write.
  await core.request('fs.writeFile', { target, path: file.path, data: '', overwrite: true, append: true })
  const { path } = await core.request('fs.realpath', { target, path: file.path })
  const { uid, gid, mode } = (await core.request('fs.stat', { target, path })).entry
  const spare = { target, path: joinPath(parentOf(path), spareName) }
  const removeSpare = () => unlessMissing(core.request('fs.remove', { ...spare, recursive: false }))
  let isFilling = false
  try {
    // A dropped link may have left a file of that name.
    await removeSpare()
    await core.request('fs.writeFile', { ...spare, data: '', mode: 0o600, overwrite: false })
    isFilling = true
    await writePieces({ core, ...spare }, bytes)
    isFilling = false
    // Only now: a file that must be written in place is not touched before the new content is known to fit.
    const { entry: made } = await core.request('fs.stat', spare)
    if (made.uid !== uid || made.gid !== gid) await core.request('fs.chown', { ...spare, uid, gid })
    await core.request('fs.chmod', { ...spare, mode: mode & PERMISSION_BITS })
    await core.request('fs.rename', { target, from: spare.path, to: path, overwrite: true })
  } catch (error) {
    // The first error says more.
    const wasMade = await removeSpare().catch(() => undefined)
    // Not on a full disk: writing in place would lose the old content as well.
    if (wasMade ? isFilling : errorKind(error) !== 'SFTP_PERMISSION_DENIED') throw error
    await writePieces(file, bytes)
  }
}

async function writePieces({ core, target, path }: RemoteFile, bytes: Buffer): Promise<void> {
  for (let at = 0; at === 0 || at < bytes.length; at += PIECE_BYTES) {
    const data = encodeBase64(bytes.subarray(at, at + PIECE_BYTES))
    await core.request('fs.writeFile', { target, path, data, overwrite: true, append: at > 0 })
  }
}
