/*
 * Puts a link to another file in place of the checked one, during the work or during the check,
 * and judges by what is read.
 */
import { linkSync, readFileSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { basename, join } from 'node:path'
import { expect, test } from 'vitest'
import { temporaryFolder } from '../../../test/system/folder.ts'
import { withHeldPath } from './held-path.ts'

test('what takes the place of a file after its check is not read', async () => {
  const folder = temporaryFolder()
  const [own, secret] = [join(folder, 'own'), join(folder, 'secret')]
  writeFileSync(own, 'mine')
  writeFileSync(secret, 'theirs')
  const replaceBy = async (put: typeof symlinkSync | typeof linkSync) => {
    rmSync(own)
    put(secret, own)
  }
  const read = async (path: string) => [basename(path), readFileSync(path, 'utf8')]

  const late = await withHeldPath(
    own,
    async () => {},
    async (path) => {
      // The open file outlives its removed name, so the path still leads to `mine`.
      await replaceBy(symlinkSync)
      return read(path)
    },
  )
  expect(late).toEqual(['own', 'mine'])
  // The symbolic link fails on opening, the hard link by its count of two names.
  for (const put of [symlinkSync, linkSync])
    await expect(withHeldPath(own, () => replaceBy(put), read)).rejects.toThrow('was replaced')
})
