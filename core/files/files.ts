/*
 * Turns requests for file methods into calls on the file system of their target, which `filesOf`
 * looks up anew for each request. Reading, writing, listing and work on whole trees is left to the
 * neighbouring modules. What is decided here is the form of a request: defaults, the largest read,
 * base64, which bits of a mode count and how often progress is told. Nothing is kept between
 * requests, and errors pass through, except when a new folder's mode is set.
 */
import { decodeBase64, encodeBase64 } from '#rpc/base64'
import type { JsonRpcPeer } from '#rpc/peer'
import type { FsTarget } from '#rpc/types'
import type { Area } from '../area.ts'
import { checksum, readContents, writeContents } from './contents.ts'
import { describe, listFolder } from './entries.ts'
import { type FileSystem, PERMISSION_BITS } from './file-system.ts'
import { localRoots } from './local.ts'
import { chmod, chown, remove } from './trees.ts'

/** Still fits into a message as base64. A longer file is reported as truncated, and the rest can be requested. */
const LARGEST_READ = 6_000_000
/** Each report goes to every window. */
const PROGRESS_MS = 250

export type FilesOf = (target: FsTarget) => FileSystem

export function fileOperations(app: JsonRpcPeer, filesOf: FilesOf): Area {
  return {
    methods: {
      'fs.list': ({ target, path, showHidden = false }, { signal, sendPart }) =>
        listFolder(filesOf(target), path, showHidden, signal, (entries) => sendPart({ entries })),
      async 'fs.stat'({ target, path, follow }) {
        const files = filesOf(target)
        // Without `follow`, a link is described itself, along with its target.
        return { entry: await describe(files, path, await (follow ? files.stat(path) : files.lstat(path))) }
      },
      'fs.realpath': async ({ target, path }) => ({ path: await filesOf(target).realpath(path) }),
      'fs.home': ({ target }) => ({ path: filesOf(target).home }),
      'fs.roots': () => ({ roots: localRoots() }),
      async 'fs.mkdir'({ target, path, mode }) {
        const files = filesOf(target)
        const bits = bitsOf(mode)
        await files.mkdir(path, bits)
        // The umask may have removed some bits. On file systems without permissions chmod fails, but the folder exists.
        if (bits !== undefined) await files.changeItself(path, { mode: bits }).catch(() => {})
      },
      'fs.writeFile'({ target, path, data, mode, overwrite, append }) {
        // `append` wins over `overwrite`. With neither, an existing file makes the request fail.
        const opening = append ? 'append' : overwrite ? 'replace' : 'create'
        return writeContents(filesOf(target), path, decodeBase64(data), opening, bitsOf(mode))
      },
      async 'fs.readFile'({ target, path, offset = 0, maxBytes = LARGEST_READ }) {
        // 6,000,000 bytes become 8,000,000 characters of base64. Whoever asks for more gets
        // `truncated` and can go on from the offset plus what arrived.
        const { bytes, truncated } = await readContents(filesOf(target), path, offset, Math.min(maxBytes, LARGEST_READ))
        return { data: encodeBase64(bytes), truncated }
      },
      'fs.checksum': async ({ target, path, maxBytes }, { signal }) => ({
        sha256: await checksum(filesOf(target), path, maxBytes, signal),
      }),
      'fs.rename': ({ target, from, to, overwrite }) =>
        overwrite ? filesOf(target).replace(from, to) : filesOf(target).rename(from, to),
      async 'fs.remove'({ workId, ...request }, { signal }) {
        // Starting from now means that a removal of less than 250 ms sends no report.
        let reportedAt = performance.now()
        const onRemoved = (removed: number): void => {
          // Counts that come too early are dropped, not sent later. The final number is the result
          // of the request.
          if (workId === undefined || performance.now() - reportedAt < PROGRESS_MS) return
          reportedAt = performance.now()
          app.notify('fs.removing', { workId, removed })
        }
        return { removed: await remove(filesOf(request.target), request, signal, onRemoved) }
      },
      'fs.symlink': ({ target, linkPath, targetPath }) => filesOf(target).symlink(targetPath, linkPath),
      'fs.chmod': async (request, { signal }) => ({ changed: await chmod(filesOf(request.target), request, signal) }),
      'fs.chown': async (request, { signal }) => ({ changed: await chown(filesOf(request.target), request, signal) }),
    },
  }
}

function bitsOf(mode: number | undefined): number | undefined {
  // Callers may pass a full mode: 0o100644 becomes 0o644, which `writeContents` can compare with
  // the file's own bits. Undefined stays apart from 0, which is a mode that takes all rights away.
  return mode === undefined ? undefined : mode & PERMISSION_BITS
}
