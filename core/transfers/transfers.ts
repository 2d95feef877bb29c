/*
 * Builds the request handlers for transfers and for changes to single files. Started transfers sit
 * in one map, where pause, resume and cancel find them by the id that the start call returned,
 * until the transfer calls back to be removed. Replacing a file is spread over separate requests:
 * a part is created, filled and put in place, and the caller carries its target, path and uid from
 * one to the next. Duplicating runs a whole copy within one request.
 */
import { tmpdir } from 'node:os'
import { decodeBase64 } from '#rpc/base64'
import { aboutFile, RpcError } from '#rpc/errors'
import type { Result } from '#rpc/methods'
import type { JsonRpcPeer } from '#rpc/peer'
import type { FsTarget } from '#rpc/types'
import type { Area } from '../area.ts'
import { appendTo, withFile } from '../files/contents.ts'
import { freeName } from '../files/entries.ts'
import { changedError, fileError, type FileSystem, hasKind } from '../files/file-system.ts'
import type { FilesOf } from '../files/files.ts'
import { ownPath } from '../files/walk.ts'
import { createPart, discardBegun } from './begun.ts'
import { Copy } from './copy.ts'
import { type Content, putInPlace, resemble } from './put-in-place.ts'
import { Transfer } from './transfer.ts'

interface FsPath {
  target: FsTarget
  path: string
}

export function transfers(app: JsonRpcPeer, filesOf: FilesOf): Area {
  const live = new Map<string, Transfer>()
  const get = (xferId: string): Transfer => {
    const transfer = live.get(xferId)
    if (!transfer) throw new RpcError('NOT_FOUND', 'The transfer has ended')
    return transfer
  }
  /** For a file, in the first of the folders that takes new ones. */
  const makePart = async (file: string, name: string, [folder, ...others]: FsPath[]): Promise<Result<'fs.part'>> => {
    // The list is never empty: the first call passes three folders, and the recursion runs only
    // while others remain.
    const { target, path } = folder!
    const files = filesOf(target)
    const part = files.paths.join(path, name)
    try {
      const { uid } = await withFile(createPart(files, part, 0), (made) => made.stat().catch(() => files.lstat(part)))
      return { target, path: part, uid }
    } catch (error) {
      // Only a denied permission moves on to the next folder. Any other error, or a denial in the
      // last folder, is thrown at once.
      if (others.length === 0 || !hasKind(error, 'SFTP_PERMISSION_DENIED')) throw aboutFile(error, part, file)
      return makePart(file, name, others)
    }
  }
  return {
    methods: {
      'xfer.start'(request) {
        // The callback reads xferId, which is set on the next line, so it must not run before the
        // constructor has returned.
        const transfer = new Transfer(app, filesOf, request, () => live.delete(xferId))
        const { xferId } = transfer
        live.set(xferId, transfer)
        // What there is to copy is found out while the first files are copied.
        return { xferId, totalBytes: 0, totalFiles: 0 }
      },
      'xfer.pause': ({ xferId }) => get(xferId).pause(),
      'xfer.resume': ({ xferId, ...targets }) => get(xferId).resume(targets),
      'xfer.cancel': ({ xferId, ...how }) => get(xferId).cancel(how),
      'xfer.discard': ({ target, paths, mark }) => discardBegun(filesOf(target), paths, mark),
      async 'fs.part'({ target, path, name }) {
        const files = filesOf(target)
        // A rename would also replace a file that we may not write.
        await (await files.open(path, 'append')).close()
        // Resolving links first puts the part beside the real file, not beside a link to it.
        const beside = files.paths.dirname(await files.realpath(path))
        const here = { target: { kind: 'local' }, path: tmpdir() } as const
        return makePart(path, name, [{ target, path: beside }, { target, path: files.home }, here])
      },
      'fs.fillPart': ({ target, path, data }) => appendTo(filesOf(target), path, decodeBase64(data)),
      'fs.replace': ({ target, path, part }) => replace(filesOf(target), path, filesOf(part.target), part),
      'fs.duplicate': async ({ target, path }, { signal }) => ({
        path: await duplicate(filesOf(target), path, signal),
      }),
    },
  }
}

async function replace(
  files: FileSystem,
  path: string,
  partFiles: FileSystem,
  { path: partPath, uid }: { path: string; uid?: number | undefined },
): Promise<void> {
  const real = await files.realpath(path)
  const existing = await files.stat(real)
  const part: Content = {
    files: partFiles,
    path: partPath,
    facts: await partFiles.lstat(partPath),
    isAlike: false,
  }
  // Somebody else may have put another one there.
  if (uid !== undefined && uid !== part.facts.uid) throw changedError(partPath)
  // This compares object identity. A part on another file system skips the block and keeps isAlike
  // false.
  if (partFiles === files)
    await withFile(files.openFound(part, 'write'), async (file) => {
      part.isAlike = await resemble(file, part.facts, existing)
      // Read again because resemble had the file open for writing, so the earlier facts may be out
      // of date.
      part.facts = await file.stat().catch(() => files.lstat(partPath))
    })
  await putInPlace(files, part, { path: real, existing })
}

async function duplicate(files: FileSystem, original: string, signal: AbortSignal): Promise<string> {
  const path = ownPath(files, original)
  const free = await freeName(files, path)
  const { dir, base: name } = files.paths.parse(free)
  const request = { sources: [{ path, name }], dir, preserveMode: true }
  // The free name was only looked up, not reserved, so a name taken meanwhile ends in an error.
  const copy = new Copy({ src: files, dst: files }, request, (_, taken) => {
    throw fileError('SFTP_EXISTS', taken)
  })
  try {
    await copy.run(signal)
  } finally {
    await copy.discardParts()
  }
  // A run can end without throwing and leave its error here; unchecked, the path would be returned
  // as if the copy had succeeded.
  if (copy.failure) throw copy.failure
  return free
}
