import { isUtf8 } from 'node:buffer'
import { errorWithText } from '#core-model/error-text'
import { internalError, isVelmarchError, unlessMissing } from '#core-model/errors'
import { SFTP_TEXT_MAX_BYTES } from '#core-model/files/file-limits'
import { decodeBase64 } from '#rpc/base64'
import type { CoreClient } from '#rpc/client'
import { type RemoteFile, replaceRemote, versionLeftBy, versionWith } from './remote-file.ts'

/** Some Windows programs take a text for UTF-8 only if it begins with this. People edit the text without it. */
const MARK = Buffer.from('\ufeff')

export async function readText(
  core: CoreClient,
  sftpId: string,
  path: string,
): Promise<{ text: string; size: number; version: string }> {
  const maxBytes = SFTP_TEXT_MAX_BYTES
  const { data, truncated } = await core.request('fs.readFile', { target: { kind: 'sftp', sftpId }, path, maxBytes })
  if (truncated)
    throw internalError('FILE_TOO_LARGE', 'Files over 1 MB can only be opened in an external editor', {
      path,
      maxBytes,
    })
  const bytes = decodeBase64(data)
  if (!isUtf8(bytes)) throw internalError('NOT_TEXT', 'The file is not UTF-8 text', { path })
  if (bytes.includes(0)) throw internalError('NOT_TEXT', 'The file is binary', { path })
  return { text: new TextDecoder().decode(bytes), size: bytes.length, version: versionWith(bytes) }
}

/**
 * Refuses if somebody has changed or removed the file since it had this text. Returns the version. The file may also
 * have a part of `unfinished`, the text of a save that has failed, or all of it if only the answer was lost.
 */
export async function expectText(
  core: CoreClient,
  sftpId: string,
  path: string,
  text: string,
  unfinished: string | undefined,
): Promise<string> {
  if (unfinished !== undefined) {
    const file: RemoteFile = { core, target: { kind: 'sftp', sftpId }, path }
    const sent = Buffer.from(unfinished)
    const left = (await versionLeftBy(file, sent)) ?? (await versionLeftBy(file, Buffer.concat([MARK, sent])))
    if (left !== undefined) return left
  }
  const current = await unlessMissing(readText(core, sftpId, path)).catch((error: unknown) => {
    if (isVelmarchError(error, 'FILE_TOO_LARGE') || isVelmarchError(error, 'NOT_TEXT')) return undefined
    throw error
  })
  if (current?.text !== text) throw errorWithText('FILE_CHANGED_onHost', { path })
  return current.version
}

export async function writeText(
  core: CoreClient,
  sftpId: string,
  path: string,
  text: string,
  seen: string | undefined,
  partName: string,
): Promise<{ size: number }> {
  const file: RemoteFile = { core, target: { kind: 'sftp', sftpId }, path }
  const { target } = file
  const start = await unlessMissing(core.request('fs.readFile', { target, path, maxBytes: MARK.length }))
  const bytes = Buffer.concat([start && isMarked(decodeBase64(start.data)) ? MARK : Buffer.of(), Buffer.from(text)])
  if (bytes.length > SFTP_TEXT_MAX_BYTES)
    throw internalError('FILE_TOO_LARGE', 'The text is larger than 1 MB', { path, maxBytes: SFTP_TEXT_MAX_BYTES })
  await replaceRemote(file, bytes, partName, seen)
  return { size: bytes.length }
}

const isMarked = (bytes: Uint8Array): boolean => MARK.equals(bytes.subarray(0, MARK.length))
