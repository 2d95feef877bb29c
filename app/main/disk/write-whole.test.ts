/*
 * Runs `writeWhole` in real folders and checks what is left on the disk: whose content wins, who
 * can read it, and that neither a failure nor a link under the temporary name harms another file.
 */
import { existsSync, readdirSync, readFileSync, statSync, symlinkSync, unlinkSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { setImmediate } from 'node:timers/promises'
import { expect, test } from 'vitest'
import { temporaryFolder } from '../../../test/system/folder.ts'
import { temporaryPathOf, writeWhole } from './write-whole.ts'

test('the last of several simultaneous writes wins, and only this user can read the file', async () => {
  const file = join(temporaryFolder(), 'new', 'file')
  // The first text has 4 MiB, so without the queue for the file it could finish after the short
  // ones. The folder `new` is missing at first, and the write creates it.
  await Promise.all(['a'.repeat(1 << 22), 'b', 'c'].map((text) => writeWhole(file, text)))
  expect(readFileSync(file, 'utf8')).toBe('c')
  expect(statSync(file).mode & 0o777).toBe(0o600)
})

test('a write that fails half-way keeps the old file and leaves no other', async () => {
  const folder = temporaryFolder()
  await writeWhole(join(folder, 'file'), 'old')
  // Fails only after its first part, when the temporary file is already open.
  async function* failing() {
    yield 'half'
    throw new Error('no space')
  }
  await expect(writeWhole(join(folder, 'file'), failing())).rejects.toThrow('no space')
  expect(readdirSync(folder)).toEqual(['file'])
  expect(readFileSync(join(folder, 'file'), 'utf8')).toBe('old')
})

test("a leftover temporary file is replaced and never written through, and the person's own files stay", async () => {
  const folder = temporaryFolder()
  writeFileSync(join(folder, 'file.tmp'), 'theirs')
  // The link's target is relative to the folder, so writing through it would overwrite 'theirs'.
  symlinkSync('file.tmp', temporaryPathOf(join(folder, 'file')))
  await writeWhole(join(folder, 'file'), 'secret')
  expect(readdirSync(folder)).toEqual(['file', 'file.tmp'])
  expect(readFileSync(join(folder, 'file.tmp'), 'utf8')).toBe('theirs')
})

test('whoever may change the folder cannot lead a running write into another file', async () => {
  const folder = temporaryFolder()
  const [file, other] = [join(folder, 'file'), join(folder, 'other')]
  const temporary = temporaryPathOf(file)
  writeFileSync(other, 'theirs')
  const written = writeWhole(file, 'secret')
  // While this thread is busy, the temporary file can appear, but the write cannot go on.
  for (let turns = 0; !existsSync(temporary); turns++) if (turns % 1000 === 999) await setImmediate()
  // The write goes on through the handle it has opened, so a link put under the name now does not
  // change where the content goes.
  unlinkSync(temporary)
  symlinkSync(other, temporary)
  await written
  expect(readFileSync(other, 'utf8')).toBe('theirs')
})
