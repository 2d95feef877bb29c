import { hash } from 'node:crypto'
import { mkdir, readdir, readFile, rename } from 'node:fs/promises'
import { basename, join } from 'node:path'
import { unlessMissing } from '#core-model/errors'
import { removeFolder } from '../disk/private-folder.ts'
import { writeWhole } from '../disk/write-whole.ts'
import { fileStamp, type ProfilePaths } from '../profile/paths.ts'
import { UNSEEN } from './unsent-edits.ts'

// After a crash, programs go on saving working copies that nobody watches. Some even create a deleted one again.

/** Suffix of the note beside the folder of a working copy. */
const NOTE = '.sent'

/** `folder` is where a change would be kept that the host does not have. */
export function noteSent(dir: string, sent: { hash: string; folder: string }): Promise<void> {
  return writeWhole(dir + NOTE, [sent.hash, sent.folder].join('\n'))
}

export async function removeCopy(dir: string): Promise<void> {
  await Promise.all([dir, dir + NOTE].map(removeFolder))
}

/** Called while nothing is edited, before the working copies are deleted. */
export async function keepUnsentCopies({ editTemp, unsentEdits }: ProfilePaths): Promise<void> {
  const names = (await unlessMissing(readdir(editTemp))) ?? []
  for (const dir of names.filter((name) => !name.endsWith(NOTE)).map((name) => join(editTemp, name))) {
    const note = (await unlessMissing(readFile(dir + NOTE, 'utf8'))) ?? `\n${fileStamp(Date.now())} ${basename(dir)}`
    const [sentHash, folder] = note.split('\n')
    const hashes = await Promise.all((await readdir(dir)).map((name) => hashOf(join(dir, name))))
    if (hashes.every((found) => found === sentHash)) continue
    // With whatever the program keeps beside the file, such as text that was not saved.
    const kept = join(unsentEdits, folder + UNSEEN)
    await mkdir(unsentEdits, { recursive: true, mode: 0o700 })
    await removeFolder(kept)
    await rename(dir, kept)
  }
}

/** Undefined for what cannot be read, such as the lock of an editor. */
const hashOf = (path: string): Promise<string | undefined> =>
  readFile(path).then(
    (bytes) => hash('sha256', bytes),
    () => undefined,
  )
