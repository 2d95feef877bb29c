/*
 * Describes the calls for syncing through a folder. `folderSync.choose` reports on the chosen
 * folder, and `folderSync.enable` then takes its path with a passphrase.
 */
import { z } from 'zod'
import { FolderSyncStatus } from '#core-model/account/sync-records'
import { type InvokeTable, Nothing } from '../conventions.ts'

/**
 * `path` is nullable when choosing but must be non-empty when enabling, so check it in between.
 */
export const folderSyncInvokes = {
  'folderSync.status': { in: Nothing, out: FolderSyncStatus },
  'folderSync.choose': {
    in: Nothing,
    out: z.object({
      canceled: z.boolean(),
      path: z.string().nullable(),
      /** Whether other devices already sync with this folder, and since when. */
      joins: z.boolean(),
      createdAt: z.number().nullable(),
    }),
  },
  'folderSync.enable': { in: z.object({ path: z.string().min(1), passphrase: z.string() }), out: FolderSyncStatus },
  'folderSync.disable': { in: Nothing, out: Nothing },
} satisfies InvokeTable
