import { z } from 'zod'
import { Id, Ts } from '#core-model/base'
import { boundedText } from '#core-model/text/bounded-text'
import { FileExtra } from '#core-model/records/file-extras'
import { CommandHistory, ConnectionHistory } from '#core-model/records/history'
import { ImportChoices, ImportKind, ImportReport, ImportWarning } from '#core-model/records/import-records'
import { RestoreChoices } from '#core-model/records/restore-plan'
import { LogEvent, SessionLog } from '#core-model/terminal/session-log'
import { type InvokeTable, Nothing, UInt } from '../conventions.ts'
import {
  BackupPreview,
  ImportPreviewView,
  SessionLogWithMeta,
  SnapshotRestorePreview,
  SnapshotView,
  TailscaleDeviceView,
} from '../views/data.ts'

const Path = z.string().min(1)
const texts = z.record(z.string(), z.string())
const inVault = { vaultId: Id.optional() }
/** With this id, `import.cancel` ends the import. It then saves nothing. */
export const importId = Id.optional()
const VaultFile = z.object({ path: Path, ...inVault })
const OneSnapshot = z.object({ id: z.string().min(1) })
const OneLog = z.object({ logId: Id })
const HistoryFilter = z.object({ kind: z.enum(['connection', 'command']), hostId: Id.optional() })
/** A backup file with its password. */
const Sealed = z.object({ path: Path, password: z.string().min(1) })

/** Importing and exporting the vaults, and their history: snapshots, past connections and session logs. */
export const dataInvokes = {
  'knownHosts.importFile': {
    /** `extras` has the ids of those that the person allows. */
    in: VaultFile.extend({ importId, extras: RestoreChoices.shape.extras.optional() }),
    /** With `extras`, nothing was saved: the person has to decide about them first. `others` is the number of the rest. */
    out: ImportReport.extend({ extras: z.array(FileExtra).optional(), others: z.int().optional() }),
  },
  'import.preview': {
    in: z
      .object({
        kind: ImportKind,
        content: z.string().optional(),
        path: Path.optional(),
        /** Imports the PuTTY sessions of this Windows account. */
        registry: z.boolean().optional(),
        /** Files that were already read, by path. */
        files: texts.optional(),
        /** Maps the headers of CSV columns to fields. */
        mapping: texts.optional(),
        /** Files outside the usual folders that the person allows to be read. */
        allowFiles: z.array(z.string()).optional(),
        importId,
      })
      .refine(({ content, path, registry }) => content !== undefined || path !== undefined || registry === true, {
        message: 'Nothing to import from',
      }),
    out: ImportPreviewView,
  },
  'import.commit': { in: z.object({ previewId: z.string(), choices: ImportChoices }), out: ImportReport },
  'import.cancel': { in: z.object({ importId: Id }), out: Nothing },
  'import.backupPreview': { in: Sealed, out: BackupPreview },
  'import.backup': { in: RestoreChoices.extend({ previewId: z.string() }), out: ImportReport },
  'tailscale.devices': {
    in: z.discriminatedUnion('source', [
      z.object({ source: z.literal('cli') }),
      z.object({
        source: z.literal('api'),
        tailnet: boundedText(256, z.string().trim()),
        apiKey: boundedText(512, z.string().trim()).min(1),
        /** The address of a Headscale server. Empty means Tailscale's own server, which requires a tailnet. */
        controlUrl: boundedText(2048, z.string().trim()).optional(),
      }),
    ]),
    /** `loginName` is the user that Tailscale SSH logs in as. */
    out: z.object({ devices: z.array(TailscaleDeviceView), loginName: z.string() }),
  },

  'export.sshConfig': { in: VaultFile, out: Nothing },
  'export.csv': { in: VaultFile, out: Nothing },
  'export.backup': { in: Sealed.extend({ vaultIds: z.array(Id).optional() }), out: Nothing },
  'snippets.exportJson': { in: VaultFile.extend({ ids: z.array(Id).optional() }), out: Nothing },
  'snippets.importJson': {
    in: z.object({ path: Path, vaultId: Id }),
    out: z.object({ snippets: UInt, packages: UInt, skipped: UInt }),
  },

  'snapshots.list': { in: Nothing, out: z.array(SnapshotView) },
  'snapshots.create': { in: Nothing, out: SnapshotView },
  'snapshots.preview': { in: OneSnapshot, out: SnapshotRestorePreview },
  'snapshots.restore': {
    in: OneSnapshot.extend(RestoreChoices.omit({ extras: true }).partial().shape),
    /** `undoId` is a snapshot of the state before the restore. */
    out: z.object({
      undoId: z.string(),
      added: UInt,
      changed: UInt,
      removed: UInt,
      warnings: z.array(ImportWarning),
    }),
  },
  'snapshots.export': { in: OneSnapshot.extend(Sealed.shape), out: Nothing },
  'snapshots.delete': { in: OneSnapshot, out: Nothing },

  'history.list': {
    /** `hostId` is null for what was run on no saved host. */
    in: HistoryFilter.extend({ hostId: Id.nullable().optional() }),
    out: z.array(z.discriminatedUnion('type', [ConnectionHistory, CommandHistory])),
  },
  'history.clear': { in: HistoryFilter, out: Nothing },
  /** `hostId` is null for commands that were run on no saved host. */
  'history.removeCommand': { in: z.object({ hostId: Id.nullable(), command: z.string() }), out: Nothing },
  /** By host id. */
  'history.lastConnected': { in: Nothing, out: z.record(Id, Ts) },

  'logs.list': { in: z.object({ ...inVault, hostId: Id.optional() }), out: z.array(SessionLogWithMeta) },
  'logs.read': {
    in: OneLog,
    out: z.object({ events: z.array(LogEvent), truncated: z.boolean(), charset: z.string() }),
  },
  'logs.export': {
    in: OneLog.extend({ format: z.enum(['txt', 'cast']), path: Path }),
    out: z.object({ bytes: UInt }),
  },
  /** Those of shared vaults that were kept here while logs were not synced. */
  'logs.sendEarlier': { in: Nothing, out: Nothing },
  'logs.bookmark': {
    in: OneLog.extend({ bookmarked: z.boolean(), comment: SessionLog.shape.comment.optional() }),
    out: Nothing,
  },
  'logs.delete': { in: z.object({ logIds: z.array(Id) }), out: Nothing },
  'logs.setVaultLogging': { in: z.object({ vaultId: Id, enabled: z.boolean() }), out: Nothing },
} satisfies InvokeTable
