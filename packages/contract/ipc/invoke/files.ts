/*
 * Describes the calls of the file browser. Opening a channel comes first, since the `sftp.*` calls
 * that follow name it by `sftpId`; transfers are then followed by `xferId`, and unfinished ones by
 * an id of their own. Entries built with `mirror` take over the definition of the same name, so
 * they change along with it. `sftp.open` accepts exactly one kind of target: its strict objects
 * refuse, for example, a `sessionId` together with a `hostId`, or a `progressId` for a session
 * that already exists.
 */
import { z } from 'zod'
import { Id } from '#core-model/base'
import { QuickTarget } from '#core-model/connect/session-request'
import { boundedText } from '#core-model/text/bounded-text'
import { FsTarget } from '#rpc/types'
import { type InvokeTable, Nothing, ProgressId, SessionId, SftpId, UInt, mirror } from '../conventions.ts'
import { PreviewInfo, TrashEntryView, TrashItemView } from '../views/files.ts'
import { UnfinishedXfer, XferBulkResult, XferView } from '../views/transfers.ts'

const Channel = z.object({ sftpId: SftpId })
/**
 * Refuses the empty string but does not trim or normalise. In `sftp.trash.restore`, `dir` may
 * therefore be left out, but not sent as "".
 */
const Path = z.string().min(1)
const RemoteFile = Channel.extend({ path: Path })
/**
 * Made by `sftp.readText` and handed back to `sftp.writeText`, which compares it with where the
 * channel leads now. Callers should pass it on unchanged, including the order of its strings.
 */
const Machine = z.array(z.string()).readonly()
/**
 * Restoring and removing take the whole item as `sftp.trash.list` returned it, not just an id, so
 * a field added to `TrashItemView` is also needed in these inputs unless it is optional.
 */
const TrashItem = Channel.extend({ item: TrashItemView })
/**
 * In `xfer.cancel` this replaces the mirrored `in`, while the mirrored `out` stays. That depends
 * on the spread coming first: with the order reversed, the mirrored input would win.
 */
const OneTransfer = z.object({ xferId: z.string().min(1) })
/** With `connect`, hosts whose files are not open are connected for this. */
const OneUnfinished = z.object({ id: z.string().min(1), connect: z.boolean().optional() })
/**
 * Shared by `sftp.open` and `session.openSftp`, so a caller can treat the channel alike whichever
 * way it was opened.
 */
const OpenedChannel = mirror('sftp.open').out
/**
 * Retrying a transfer and resuming an unfinished one reply just as starting one does, so callers
 * can handle all three with the same code.
 */
const StartedTransfer = mirror('xfer.start').out

/** The file browser: SFTP channels, file operations, the remote trash, and transfers. */
export const fileInvokes = {
  'sftp.open': {
    in: z.union([
      z.strictObject({ sessionId: SessionId, asRoot: z.boolean().optional() }),
      z.strictObject({ hostId: Id, progressId: ProgressId.optional(), asRoot: z.boolean().optional() }),
      z.strictObject({ quick: QuickTarget, progressId: ProgressId.optional(), asRoot: z.boolean().optional() }),
    ]),
    out: OpenedChannel,
  },
  'session.openSftp': { in: z.object({ sessionId: SessionId }), out: OpenedChannel },
  'sftp.close': { in: Channel, out: Nothing },
  'sftp.editInPlace': {
    in: RemoteFile.extend({
      openWith: z.object({ app: boundedText(4096).min(1), remember: z.boolean() }).optional(),
    }),
    out: z.object({ tempPath: z.string() }),
  },
  /** `machine` recognises the account and machine again, whatever its host is edited to. */
  'sftp.readText': { in: RemoteFile, out: z.object({ text: z.string(), size: UInt, machine: Machine }) },
  /**
   * `machine` and `before` are what the person started from. If the channel leads elsewhere, the code is "OTHER_MACHINE";
   * if the file has another text, "FILE_CHANGED".
   */
  'sftp.writeText': {
    in: RemoteFile.extend({ text: z.string(), machine: Machine.optional(), before: z.string().optional() }),
    out: z.object({ size: UInt }),
  },
  'preview.open': { in: z.object({ target: FsTarget, path: Path }), out: PreviewInfo },
  'preview.close': { in: z.object({ previewId: z.string() }), out: Nothing },

  'sftp.trash.move': { in: Channel.extend({ entries: z.array(TrashEntryView) }), out: z.object({ moved: UInt }) },
  'sftp.trash.list': { in: Channel, out: z.object({ root: z.string(), items: z.array(TrashItemView) }) },
  'sftp.trash.restore': { in: TrashItem.extend({ dir: Path.optional() }), out: z.object({ path: z.string() }) },
  'sftp.trash.remove': { in: TrashItem, out: Nothing },
  'sftp.trash.empty': { in: Channel, out: z.object({ count: UInt }) },

  'fs.list': mirror('fs.list'),
  'fs.home': mirror('fs.home'),
  'fs.roots': mirror('fs.roots'),
  'fs.mkdir': mirror('fs.mkdir'),
  'fs.writeFile': mirror('fs.writeFile'),
  'fs.rename': mirror('fs.rename'),
  'fs.remove': mirror('fs.remove'),
  'fs.symlink': mirror('fs.symlink'),
  'fs.chmod': mirror('fs.chmod'),
  'fs.chown': mirror('fs.chown'),
  'fs.duplicate': mirror('fs.duplicate'),

  /** What is deleted already stays deleted. */
  'files.stopRemoving': { in: z.object({ workId: z.string().min(1) }), out: Nothing },

  'xfer.start': mirror('xfer.start'),
  'xfer.cancel': { ...mirror('xfer.cancel'), in: OneTransfer },
  'xfer.retry': { in: OneTransfer, out: StartedTransfer },
  'xfer.list': { in: Nothing, out: z.array(XferView) },
  /** Null if it has left the queue. */
  'xfer.get': { in: OneTransfer, out: XferView.nullable() },
  'xfer.pause': { in: OneTransfer, out: Nothing },
  'xfer.resume': { in: OneTransfer, out: Nothing },
  'xfer.clearFinished': { in: Nothing, out: Nothing },
  'xfer.pauseAll': { in: Nothing, out: XferBulkResult },
  'xfer.resumeAll': { in: Nothing, out: XferBulkResult },
  'xfer.unfinished.list': { in: Nothing, out: z.array(UnfinishedXfer) },
  'xfer.unfinished.resume': { in: OneUnfinished, out: StartedTransfer },
  'xfer.unfinished.discard': { in: OneUnfinished, out: Nothing },
} satisfies InvokeTable
