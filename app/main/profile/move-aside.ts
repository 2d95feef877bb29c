/*
 * Moves the files of a profile into a new, dated folder beside them, so that an empty profile can
 * take their place. The explanation is written first, then the files are renamed one by one and
 * remembered. A failure at any of these steps moves the remembered files back, removes the folder
 * if it is empty and passes the error on.
 */
import { lstat, mkdir, rename, rm, rmdir } from 'node:fs/promises'
import { basename, join } from 'node:path'
import { unlessMissing } from '#core-model/errors'
import { syncDir, temporaryPathOf, writeWhole } from '../disk/write-whole.ts'
import { codeOf } from './failure.ts'
import { fileStamp, type ProfilePaths } from './paths.ts'

const MAX_FOLDERS_A_SECOND = 100

const README = `Velmarch could not open this profile, and you chose to start with a new, empty one.
These are the files of the profile that did not open. Nothing was deleted.

To try them again: quit Velmarch, move the files of the current profile (velmarch.db and its
-wal / -shm files, secrets.bin, the snapshots folder) out of the folder above this one, move the
files in this folder back there, and start Velmarch.

The snapshots folder holds the automatic backups of this profile (Settings > Backups). They open
only together with this secrets.bin, which is why they were moved here with it.

secrets.bin can only be read on this computer, by this user account: its key is the entry
"velmarch" in the system's keyring, which must stay there. If Velmarch asked you for a passphrase
at every start instead, that passphrase is all it needs.
`

/** Moves the data of a closed profile to a new folder within its own, all or nothing. Returns that folder. */
export async function moveProfileAside(paths: ProfilePaths, now: number, move = rename): Promise<string> {
  const { dir, db, secrets, snapshots } = paths
  const folder = await makeFolder(join(dir, `unopened-profile-${fileStamp(now)}`))
  const readme = join(folder, 'README.txt')
  const moved: string[] = []
  try {
    // First, so that nothing can fail after the files have been moved.
    await writeWhole(readme, README)
    // The database's side files go with it, since they may hold changes that it lacks, and a new
    // database must not find them.
    for (const file of [db, `${db}-wal`, `${db}-shm`, `${db}-journal`, secrets, temporaryPathOf(secrets), snapshots]) {
      // Files that do not exist are skipped. `lstat` looks at a link itself, so one with a missing
      // target is moved too.
      if (!(await unlessMissing(lstat(file)))) continue
      await move(file, join(folder, basename(file)))
      // Remembered only after the move succeeded, so that undoing touches nothing else.
      moved.push(file)
    }
    await syncDir(folder)
    return folder
  } catch (error) {
    // What cannot be moved back stays in the new folder.
    const ignore = () => {}
    // Each error is ignored separately, so one file that is stuck does not keep the others from
    // going back.
    for (const file of moved.toReversed()) await move(join(folder, basename(file)), file).catch(ignore)
    await rm(readme).catch(ignore)
    // `rmdir` removes only an empty folder, so a file that is stuck there survives.
    await rmdir(folder).catch(ignore)
    throw error
  }
}

async function makeFolder(base: string): Promise<string> {
  for (let number = 1; ; number++) {
    const folder = number === 1 ? base : `${base}-${number}`
    try {
      // Without `recursive`, `mkdir` fails if the folder exists, so an earlier one is not reused.
      // The mode gives access to the owner only.
      await mkdir(folder, { mode: 0o700 })
      return folder
    } catch (error) {
      // A taken name leads to the next number, from -2 up to -100; then the error is thrown. Other
      // errors end the search at once.
      if (codeOf(error) !== 'EEXIST' || number === MAX_FOLDERS_A_SECOND) throw error
    }
  }
}
