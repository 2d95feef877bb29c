import { tmpdir } from 'node:os'
import { decodeBase64 } from '#rpc/base64'
import { RpcError } from '#rpc/errors'
import type { Result } from '#rpc/methods'
import type { JsonRpcPeer } from '#rpc/peer'
import type { FsTarget } from '#rpc/types'
import type { Area } from '../area.ts'
import { appendTo, withFile } from '../files/contents.ts'
import { freeName } from '../files/entries.ts'
import { changedError, fileError, type FileSystem, hasKind } from '../files/file-system.ts'
import type { FilesOf } from '../files/files.ts'
import { localFiles } from '../files/local.ts'
import { ownPath } from '../files/walk.ts'
import { createPart, discardBegun } from './begun.ts'
import { Copy } from './copy.ts'
import { type Content, putInPlace, resemble } from './put-in-place.ts'
import { Transfer } from './transfer.ts'

export function transfers(app: JsonRpcPeer, filesOf: FilesOf): Area {
  const live = new Map<string, Transfer>()
  const get = (xferId: string): Transfer => {
    const transfer = live.get(xferId)
    if (!transfer) throw new RpcError('NOT_FOUND', 'The transfer has ended')
    return transfer
  }
  const makePart = async (target: FsTarget, path: string): Promise<Result<'fs.part'>> => {
    const files = filesOf(target)
    const { uid } = await withFile(createPart(files, path, 0), (file) => file.stat().catch(() => files.lstat(path)))
    return { target, path, uid }
  }
  return {
    methods: {
      'xfer.start'(request) {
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
        const folder = files.paths.dirname(await files.realpath(path))
        return makePart(target, files.paths.join(folder, name)).catch((error: unknown) => {
          if (!hasKind(error, 'SFTP_PERMISSION_DENIED')) throw error
          // The folder takes no new files.
          return makePart({ kind: 'local' }, localFiles.paths.join(tmpdir(), name))
        })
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
    isPart: true,
    isAlike: false,
  }
  // Somebody else may have put another one there.
  if (uid !== undefined && uid !== part.facts.uid) throw changedError(partPath)
  if (partFiles === files)
    await withFile(files.openFound(part, 'write'), async (file) => {
      part.isAlike = await resemble(file, part.facts, existing)
      part.facts = await file.stat().catch(() => files.lstat(partPath))
    })
  await putInPlace(files, part, { path: real, existing })
}

async function duplicate(files: FileSystem, original: string, signal: AbortSignal): Promise<string> {
  const path = ownPath(files, original)
  const free = await freeName(files, path)
  const { dir, base: name } = files.paths.parse(free)
  const request = { sources: [{ path, name }], dir, preserveMode: true }
  const copy = new Copy({ src: files, dst: files }, request, (_, taken) => {
    throw fileError('SFTP_EXISTS', taken)
  })
  try {
    await copy.run(signal)
  } finally {
    await copy.discardParts()
  }
  if (copy.failure) throw copy.failure
  return free
}
