import { readdirSync, readFileSync, statSync, symlinkSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { temporaryFolder } from '../../../test/system/folder.ts'
import { temporaryPathOf, writeWhole } from './write-whole.ts'

test('the last of several simultaneous writes wins, and only this user can read the file', async () => {
  const file = join(temporaryFolder(), 'new', 'file')
  await Promise.all(['a'.repeat(1 << 22), 'b', 'c'].map((text) => writeWhole(file, text)))
  expect(readFileSync(file, 'utf8')).toBe('c')
  expect(statSync(file).mode & 0o777).toBe(0o600)
})

test('a write that fails half-way keeps the old file and leaves no other', async () => {
  const folder = temporaryFolder()
  await writeWhole(join(folder, 'file'), 'old')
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
  symlinkSync('file.tmp', temporaryPathOf(join(folder, 'file')))
  await writeWhole(join(folder, 'file'), 'secret')
  expect(readdirSync(folder)).toEqual(['file', 'file.tmp'])
  expect(readFileSync(join(folder, 'file.tmp'), 'utf8')).toBe('theirs')
})
