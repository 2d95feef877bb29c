import { hash } from 'node:crypto'
import { errorWithText } from '#core-model/error-text'
import { isVelmarchError, unlessMissing } from '#core-model/errors'
import { EDIT_MAX_BYTES } from '#core-model/files/file-limits'
import type { FsEntry } from '#core-model/files/fs-entry'
import { decodeBase64, encodeBase64 } from '#rpc/base64'
import type { CoreClient } from '#rpc/client'
import { aboutFile } from '#rpc/errors'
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

/** Of the file itself if the path is a link, since its content is what a save replaces. Undefined if it is gone. */
export const existingEntry = async ({ core, target, path }: RemoteFile): Promise<FsEntry | undefined> =>
  (await unlessMissing(core.request('fs.stat', { target, path, follow: true })))?.entry

/** A longer file cannot be opened for editing, but a person may make it longer. */
const COMPARED_BYTES = EDIT_MAX_BYTES + 1

/** A version of a file is its content: over SFTP, two saves within a second have the same time. */
export const versionWith = (bytes: Uint8Array): string => hash('sha256', bytes.subarray(0, COMPARED_BYTES))

/** Undefined if the file is gone. */
export const versionOf = async ({ core, target, path }: RemoteFile): Promise<string | undefined> =>
  (await unlessMissing(core.request('fs.checksum', { target, path, maxBytes: COMPARED_BYTES })))?.sha256

/**
 * The version on the host, if that is all or only the beginning of what a failed save has sent: the connection may have
 * broken while the file itself was written, or just before the answer.
 */
export async function versionLeftBy(file: RemoteFile, sent: Uint8Array): Promise<string | undefined> {
  const existing = await existingEntry(file)
  if (!existing || existing.size > sent.length) return undefined
  const version = versionWith(sent.subarray(0, existing.size))
  return (await versionOf(file)) === version ? version : undefined
}

/**
 * The old content stays complete until the new one has arrived. `partName` names the new file until then. Fails with
 * "FILE_CHANGED" if the file is no longer the version that the person has seen: an upload may take minutes. If that is
 * none, the version at the start of the upload may be replaced.
 */
export async function replaceRemote(
  file: RemoteFile,
  bytes: Buffer,
  partName: string,
  seen: string | undefined,
): Promise<void> {
  const { core, target, path } = file
  const part = await core.request('fs.part', { target, path, name: partName })
  const place = { target: part.target, path: part.path }
  try {
    const before = seen ?? (await versionOf(file))
    for (let at = 0; at < bytes.length; at += PIECE_BYTES) {
      const data = encodeBase64(bytes.subarray(at, at + PIECE_BYTES))
      await core.request('fs.fillPart', { ...place, data })
    }
    if ((await versionOf(file)) !== before) throw errorWithText('FILE_CHANGED_onHost', { path })
    await core.request('fs.replace', { target, path, part })
  } catch (error) {
    // The first error says more. If it left the file incomplete, the part is needed.
    if (!isVelmarchError(error, 'TRANSFER_INCOMPLETE'))
      await core.request('fs.remove', { ...place, recursive: false }).catch(() => {})
    throw aboutFile(error, part.path, path)
  }
}
