import { z } from 'zod'
import { FsEntry } from '#core-model/files/fs-entry'
import { B64, ConflictPolicy, Empty, FsTarget, Id, Mode, RpcErrorData, Text, UInt } from '../types.ts'

const Place = { target: FsTarget, path: Text }
const Path = z.strictObject({ path: Text })
const Part = z.strictObject({
  ...Place,
  /** Its owner. A part file with another one is refused. */
  uid: UInt.optional(),
})
const Changed = z.strictObject({ changed: UInt })
const Mark = z.string().regex(/^[0-9a-f]{12}$/)
const Transfer = z.strictObject({ xferId: Id })

/** SFTP channels, file operations, and transfers between two places. */
export const fileMethods = {
  'sftp.open': {
    params: z.strictObject({
      connId: Id,
      sudo: z.strictObject({ password: Text.optional() }).optional(),
      /** The id of a channel that was lost, and which this one replaces for all who use it. */
      sftpId: Id.optional(),
    }),
    result: z.strictObject({
      sftpId: Id,
      home: Text,
      transport: z.enum(['sftp', 'scp']).optional(),
      asRoot: z.boolean().optional(),
    }),
  },
  'sftp.close': { params: z.strictObject({ sftpId: Id }), result: Empty },

  'fs.list': {
    params: z.strictObject({ ...Place, showHidden: z.boolean().optional() }),
    /**
     * An entry has a path only if it differs from the folder's path joined with the name. Otherwise, repeating the
     * folder would fill the message.
     */
    result: z.strictObject({ path: Text, entries: z.array(FsEntry.partial({ path: true })) }),
  },
  'fs.stat': {
    params: z.strictObject({ ...Place, follow: z.boolean().optional() }),
    result: z.strictObject({ entry: FsEntry }),
  },
  'fs.realpath': { params: z.strictObject(Place), result: Path },
  'fs.home': { params: z.strictObject({ target: FsTarget }), result: Path },
  'fs.roots': { params: Empty, result: z.strictObject({ roots: z.array(Text) }) },
  'fs.mkdir': { params: z.strictObject({ ...Place, mode: Mode.optional() }), result: Empty },
  'fs.writeFile': {
    params: z.strictObject({
      ...Place,
      data: B64,
      mode: Mode.optional(),
      overwrite: z.boolean(),
      append: z.boolean().optional(),
    }),
    result: Empty,
  },
  'fs.readFile': {
    params: z.strictObject({ ...Place, maxBytes: z.int().min(1).optional(), offset: UInt.optional() }),
    result: z.strictObject({ data: B64, truncated: z.boolean() }),
  },
  /** Of the first `maxBytes` bytes, in hex. */
  'fs.checksum': { params: z.strictObject({ ...Place, maxBytes: UInt }), result: z.strictObject({ sha256: Text }) },
  'fs.rename': {
    params: z.strictObject({ target: FsTarget, from: Text, to: Text, overwrite: z.boolean().optional() }),
    result: Empty,
  },
  'fs.remove': {
    /** With a `workId`, "fs.removing" reports the progress. */
    params: z.strictObject({ ...Place, recursive: z.boolean(), workId: Id.optional() }),
    result: z.strictObject({ removed: UInt }),
  },
  'fs.symlink': { params: z.strictObject({ target: FsTarget, linkPath: Text, targetPath: Text }), result: Empty },
  'fs.chmod': {
    params: z.strictObject({
      ...Place,
      mode: Mode,
      recursive: z.boolean().optional(),
      /** The bits to change. All if omitted. */
      mask: z.int().min(1).max(0o7777).optional(),
      only: z.enum(['files', 'dirs']).optional(),
    }),
    result: Changed,
  },
  'fs.chown': {
    params: z.strictObject({
      ...Place,
      uid: UInt.optional(),
      gid: UInt.optional(),
      recursive: z.boolean().optional(),
    }),
    result: Changed,
  },
  /**
   * Creates an empty file for the new content of an existing one, which is then filled with "fs.fillPart" and put in its
   * place with "fs.replace". Refuses a file that may not be written. What an earlier part file of this name held is lost.
   * It is on this computer if no folder of the host takes it.
   */
  'fs.part': { params: z.strictObject({ ...Place, name: Text }), result: Part },
  /** Appends to such a file. */
  'fs.fillPart': { params: z.strictObject({ ...Place, data: B64 }), result: Empty },
  /** Keeps owner, group and mode of the file, and links to it. */
  'fs.replace': { params: z.strictObject({ ...Place, part: Part }), result: Empty },
  'fs.duplicate': { params: z.strictObject(Place), result: Path },

  'xfer.start': {
    params: z.strictObject({
      src: z.strictObject({ target: FsTarget, paths: z.array(Text).min(1) }),
      dst: z.strictObject({ target: FsTarget, dir: Text }),
      conflict: ConflictPolicy,
      preserveMode: z.boolean().optional(),
      resume: z.boolean().optional(),
      /** Chosen by the application, which has then noted the transfer before that begins. */
      xferId: Id.optional(),
      /** In the name of all that the transfer begins. `resume` goes on from what an earlier one with this mark has left. */
      mark: Mark.optional(),
      /** What that one wrote elsewhere: see "xfer.progress". */
      elsewhere: z.array(Text).optional(),
      /** See "xfer.progress". What others have changed since then is not replaced without a question. */
      since: z.number().optional(),
      checksum: z.boolean().optional(),
      verify: z.boolean().optional(),
      /** If a channel is lost, the transfer pauses instead of failing. */
      outlivesChannels: z.boolean().optional(),
    }),
    result: z.strictObject({ xferId: Id, totalBytes: UInt, totalFiles: UInt }),
  },
  /**
   * Answered once the transfer has ended and what it had begun is deleted, which needs its channels. With `keepPart` it
   * ends immediately, and a later one can resume from its part files. With `error` it has failed for that reason.
   */
  'xfer.cancel': {
    params: Transfer.extend({ keepPart: z.boolean().optional(), error: RpcErrorData.optional() }),
    result: Empty,
  },
  /** Deletes what an ended transfer has begun beside `paths`, which it was to write, and below them. */
  'xfer.discard': { params: z.strictObject({ target: FsTarget, paths: z.array(Text), mark: Mark }), result: Empty },
  'xfer.pause': { params: Transfer, result: Empty },
  'xfer.resume': {
    params: z.strictObject({ xferId: Id, src: FsTarget.optional(), dst: FsTarget.optional() }),
    result: Empty,
  },
}
