import { RpcError } from '#rpc/errors'
import type { JsonRpcPeer } from '#rpc/peer'
import type { Area } from '../area.ts'
import { freeName } from '../files/entries.ts'
import { fileError, type FileSystem } from '../files/file-system.ts'
import type { FilesOf } from '../files/files.ts'
import { ownPath } from '../files/walk.ts'
import { Copy } from './copy.ts'
import { makeFolders, planCopy } from './plan.ts'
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
      async 'xfer.start'(request, { signal }) {
        const { src, dst } = request
        const ends = { src: filesOf(src.target), dst: filesOf(dst.target) }
        const items = await planCopy(
          ends,
          src.paths.map((path) => ({ path })),
          dst.dir,
          signal,
        )
        await makeFolders(ends.dst, dst.dir)
        signal.throwIfAborted()
        const transfer = new Transfer(app, ends, items, request, () => live.delete(xferId))
        const { xferId, totalBytes, totalFiles } = transfer
        live.set(xferId, transfer)
        return { xferId, totalBytes, totalFiles }
      },
      'xfer.pause': ({ xferId }) => get(xferId).pause(),
      'xfer.resume': ({ xferId, src, dst }) =>
        get(xferId).resume({ ...(src && { src: filesOf(src) }), ...(dst && { dst: filesOf(dst) }) }),
      'xfer.cancel': ({ xferId, keepPart }) => void get(xferId).cancel({ keepPart }),
      'fs.duplicate': async ({ target, path }, { signal }) => ({
        path: await duplicate(filesOf(target), path, signal),
      }),
    },
  }
}

async function duplicate(files: FileSystem, original: string, signal: AbortSignal): Promise<string> {
  const path = ownPath(files, original)
  const free = await freeName(files, path)
  const { dir, base: name } = files.paths.parse(free)
  const ends = { src: files, dst: files }
  const copy = new Copy(
    ends,
    await planCopy(ends, [{ path, name }], dir, signal),
    { preserveMode: true },
    (_, taken) => {
      throw fileError('SFTP_EXISTS', taken)
    },
  )
  try {
    await copy.run(signal)
  } finally {
    await copy.discardParts()
  }
  return free
}
