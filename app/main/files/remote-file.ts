import { decodeBase64, encodeBase64 } from '#rpc/base64'
import type { CoreClient } from '#rpc/client'
import type { FsTarget } from '#rpc/types'

/** A message to the core may have 8 MiB. Smaller ones keep the wait short for terminal output queued behind them. */
const PIECE_BYTES = 2 ** 20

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

/** The old content stays complete until the new one has arrived. `partName` names the new file until then. */
export async function replaceRemote(
  { core, target, path }: RemoteFile,
  bytes: Buffer,
  partName: string,
): Promise<void> {
  const { path: part } = await core.request('fs.part', { target, path, name: partName })
  try {
    for (let at = 0; at < bytes.length; at += PIECE_BYTES) {
      const data = encodeBase64(bytes.subarray(at, at + PIECE_BYTES))
      await core.request('fs.writeFile', { target, path: part, data, overwrite: true, append: true })
    }
    await core.request('fs.replace', { target, path, part })
  } catch (error) {
    // The first error says more.
    await core.request('fs.remove', { target, path: part, recursive: false }).catch(() => {})
    throw error
  }
}
