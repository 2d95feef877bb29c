import { tmpdir } from 'node:os'
import { decodeBase64 } from '#rpc/base64'
import { aboutFile, RpcError } from '#rpc/errors'
import type { JsonRpcPeer } from '#rpc/peer'
import type { Area } from '../area.ts'
import { appendTo, withFile } from '../files/contents.ts'
import { freeName } from '../files/entries.ts'
import { changedError, fileError, type FileSystem, hasKind } from '../files/file-system.ts'
import type { FilesOf } from '../files/files.ts'
import { localFiles } from '../files/local.ts'
import { ownPath } from '../files/walk.ts'
import { Copy } from './copy.ts'
import { discardBegun } from './discard.ts'
import { createPart, resemble, takePlace, writeItself } from './put-in-place.ts'
import { Transfer } from './transfer.ts'

export function transfers(app: JsonRpcPeer, filesOf: FilesOf): Area {
  const live = new Map<string, Transfer>()
  const get = (xferId: string): Transfer => {
    const transfer = live.get(xferId)
    if (!transfer) throw new RpcError('NOT_FOUND', 'The transfer has ended')
    return transfer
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
        const real = await files.realpath(path)
        let part = { target, path: '' }
        const partOf = (wanted: string): string => (part.path = files.paths.join(files.paths.dirname(wanted), name))
        const created = await createPart(files, real, true, partOf, 0).catch((error: unknown) => {
          if (!hasKind(error, 'SFTP_PERMISSION_DENIED')) throw aboutFile(error, part.path, path)
          // No folder there takes it.
          part = { target: { kind: 'local' }, path: localFiles.paths.join(tmpdir(), name) }
          return localFiles.open(part.path, 'create', 0o600)
        })
        const { uid } = await created.stat().catch(() => filesOf(part.target).lstat(part.path))
        await created.close()
        return { ...part, uid }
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
  const found = { path: real, facts: await files.stat(real) }
  const part = { files: partFiles, path: partPath, facts: await partFiles.lstat(partPath), isPart: true }
  // Somebody else may have put another one there.
  if (uid !== undefined && uid !== part.facts.uid) throw changedError(partPath)
  if (partFiles === files) {
    const isResembling = await withFile(files.openFound(part, 'write'), async (file) => {
      const isPossible = await resemble(file, part.facts, found.facts)
      part.facts = await file.stat().catch(() => files.lstat(partPath))
      return isPossible
    })
    if (await takePlace(files, partPath, real, found.facts, isResembling)) return
  }
  await writeItself(files, part, found)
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
