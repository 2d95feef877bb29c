import { readdir, rename, rm } from 'node:fs/promises'
import { basename, join } from 'node:path'
import { unlessMissing } from '#core-model/errors'
import { salvage } from '#store/salvage'
import { replaceWhole, temporaryPathOf } from '../disk/write-whole.ts'
import { fileStamp, type ProfilePaths } from './paths.ts'

/** Replaces the damaged database of a closed profile by a new one with all that can be read. Keeps the old one beside it. */
export async function repairDatabase({ db }: ProfilePaths, now: number): Promise<void> {
  const aside = `${db}.damaged-${fileStamp(now)}`
  await replaceWhole(db, async (_, temporary) => {
    await salvage(db, temporary)
    // The journal first: it must never meet the new database.
    for (const suffix of ['-wal', '-shm', '']) await unlessMissing(rename(db + suffix, aside + suffix))
  })
}

/** What a repair has left that was ended by force. It can be as large as the database. */
export async function removeUnfinishedRepair({ dir, db }: ProfilePaths): Promise<void> {
  const unfinished = basename(temporaryPathOf(db))
  for (const name of await readdir(dir)) if (name.startsWith(unfinished)) await rm(join(dir, name), { force: true })
}
