/*
 * Runs the in-place write on real local files through a wrapper that records flushes and
 * deletions, and checks the length of part file names in bytes.
 */
import { linkSync, readFileSync, writeFileSync } from 'node:fs'
import { basename, join } from 'node:path'
import { expect, test } from 'vitest'
import { temporaryFolder } from '../../test/system/folder.ts'
import type { FileSystem } from '../files/file-system.ts'
import { localFiles } from '../files/local.ts'
import { partPath } from './begun.ts'
import { putInPlace } from './put-in-place.ts'

test('a power cut leaves all of the new text of a file that is written itself', async () => {
  const folder = temporaryFolder()
  const [path, part] = [join(folder, 'config'), join(folder, 'part')]
  writeFileSync(path, 'old')
  writeFileSync(part, 'new')
  // Renaming the part file over "config" would leave "old" under this second hard link.
  linkSync(path, join(folder, 'linked'))
  const steps: string[] = []
  const files: FileSystem = {
    ...localFiles,
    async openFound(found, access) {
      const file = await localFiles.openFound(found, access)
      // Noted only once the flush has finished, so the list shows the order of completion.
      const flush = () => file.flush!().then(() => void steps.push(`keep ${basename(found.path)}`))
      return { ...file, flush }
    },
    unlink: (name) => localFiles.unlink(name).then(() => void steps.push(`delete ${basename(name)}`)),
  }
  const [facts, existing] = await Promise.all([files.stat(part), files.stat(path)])
  // With `isAlike` false, replacing by rename is never tried.
  await putInPlace(files, { files, path: part, facts, isAlike: false }, { path, existing })
  expect(readFileSync(join(folder, 'linked'), 'utf8')).toBe('new')
  // Truncating "config" before the part is flushed, or deleting the part before "config" is, could
  // lose both texts.
  expect(steps).toEqual(['keep part', 'keep config', 'delete part'])
})

// These take 142, 108 and 105 bytes in UTF-8, far more than their character counts.
test.each(['é'.repeat(71), '漢'.repeat(36), `x${'😀'.repeat(26)}`])(
  'an encrypted folder has room for the part file of %s',
  async (name) => {
    const facts = { size: 1, mtime: 1, mode: 0 }
    const part = partPath(localFiles, `/${name}`, '0123456789ab', { from: '/file', facts })
    expect(Buffer.byteLength(basename(part))).toBeLessThanOrEqual(143)
  },
)
