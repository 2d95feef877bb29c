import { readFileSync, statSync, symlinkSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { temporaryFolder } from '../../test/system/folder.ts'
import { localFiles } from './local.ts'

test.each<[string, (path: string) => Promise<unknown>]>([
  ['permissions', (path) => localFiles.changeItself(path, { mode: 0o644 })],
  ['content for writing', (path) => localFiles.open(path, 'continue')],
  ['content for reading', (path) => localFiles.open(path, 'reread')],
])('a link in place of a file that we have made does not lead to the %s of another', async (_, use) => {
  const folder = temporaryFolder()
  const [other, made] = [join(folder, 'other'), join(folder, 'made')]
  writeFileSync(other, 'theirs', { mode: 0o600 })
  symlinkSync(other, made)
  await expect(use(made)).rejects.toMatchObject({ kind: 'SFTP_NO_SUCH_FILE' })
  expect([readFileSync(other, 'utf8'), statSync(other).mode & 0o777]).toEqual(['theirs', 0o600])
})
