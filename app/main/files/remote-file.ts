import { decodeBase64, encodeBase64 } from '#rpc/base64'
import type { CoreClient } from '#rpc/client'
import type { FsTarget } from '#rpc/types'
import { errorKind } from '#sessions/connect/errors'
import { joinPath, parentOf, unlessMissing } from '#sessions/remote-files'

/** A line to the core holds 8 MiB. Much less keeps the wait short for a terminal whose output stands behind it. */
const PIECE_BYTES = 2 ** 20
const PERMISSION_BITS = 0o7777

export interface RemoteFile {
  core: CoreClient
  target: FsTarget
  path: string
}

/** Nothing when it holds more than `maxBytes`. */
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
 * Writes beside the file under `spareName` and renames, so that a dropped link leaves the old content whole. Where the
 * host allows no such thing, the file is written as it stands: its folder is closed to us, it is another's whose it
 * must stay, or it is mounted by itself.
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
    // A dropped link may have left one.
    await removeSpare()
    await core.request('fs.writeFile', { ...spare, data: '', mode: 0o600, overwrite: false })
    isFilling = true
    await writePieces({ core, ...spare }, bytes)
    isFilling = false
    // Only now: a file that must be written as it stands is not touched before the new content is known to fit.
    const { entry: made } = await core.request('fs.stat', spare)
    if (made.uid !== uid || made.gid !== gid) await core.request('fs.chown', { ...spare, uid, gid })
    await core.request('fs.chmod', { ...spare, mode: mode & PERMISSION_BITS })
    await core.request('fs.rename', { target, from: spare.path, to: path, overwrite: true })
  } catch (error) {
    // The first failure says more.
    const wasMade = await removeSpare().catch(() => undefined)
    // A full disk is no such case: there the old content would be lost as well.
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
