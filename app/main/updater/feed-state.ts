/*
 * Keeps the newest accepted issue date in a JSON file, so that it survives a restart.
 */
import { z } from 'zod'
import { TaskQueue } from '#core-model/task-queue'
import { readJsonFile } from '../disk/read-json-file.ts'
import { writeWhole } from '../disk/write-whole.ts'

/** The issue date of the newest feed that this installation has accepted. It never goes back. */
export interface UpdateFeedState {
  lastIssuedAt(): Promise<number | undefined>
  accept(issuedAt: number): Promise<void>
}

const Stored = z.object({ lastIssuedAt: z.number() })

export function fileUpdateFeedState(path: string): UpdateFeedState {
  const writes = new TaskQueue()
  const lastIssuedAt = async () => (await readJsonFile(path, Stored))?.lastIssuedAt
  return {
    lastIssuedAt,
    accept: (issuedAt) =>
      writes.run(async () => {
        // Compared with the file inside the queued task, not before it, so that a date stored by
        // an earlier task counts. An equal or older date writes nothing.
        if (issuedAt > ((await lastIssuedAt()) ?? -Infinity))
          await writeWhole(path, JSON.stringify({ lastIssuedAt: issuedAt }))
      }),
  }
}
