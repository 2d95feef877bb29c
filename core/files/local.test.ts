import { existsSync, readFileSync, statSync, symlinkSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { startCore } from '../../test/core/core.ts'
import { eventually } from '../../test/core/sessions.ts'
import { temporaryFolder } from '../../test/system/folder.ts'
import { isAlive } from '../../test/system/processes.ts'
import { localFiles } from './local.ts'

test.each<[string, (path: string) => Promise<unknown>]>([
  ['permissions', (path) => localFiles.changeItself(path, { mode: 0o644 })],
  ['content for writing', async (path) => localFiles.openFound({ path, facts: await localFiles.stat(path) }, 'write')],
  ['content for reading', async (path) => localFiles.openFound({ path, facts: await localFiles.stat(path) }, 'read')],
])('a link in place of a file that we have made does not lead to the %s of another', async (_, use) => {
  const folder = temporaryFolder()
  const [other, made] = [join(folder, 'other'), join(folder, 'made')]
  writeFileSync(other, 'theirs', { mode: 0o600 })
  symlinkSync(other, made)
  await expect(use(made)).rejects.toMatchObject({ kind: 'SFTP_NO_SUCH_FILE' })
  expect([readFileSync(other, 'utf8'), statSync(other).mode & 0o777]).toEqual(['theirs', 0o600])
})

test('what a network drive holds up does not outlive the core', async () => {
  const folder = temporaryFolder()
  const [path, part, pid] = [join(folder, 'file'), join(folder, 'part'), join(folder, 'pid')]
  for (const file of [path, part]) writeFileSync(file, '')
  writeFileSync(join(folder, 'tar'), `#!/bin/sh\necho $$ > ${pid}; exec sleep 1000`, { mode: 0o755 })
  const core = await startCore({ PATH: `${folder}:${process.env['PATH']}` })
  const target = { kind: 'local' } as const
  const replacing = core.methods['fs.replace']({ target, path, part: { target, path: part } })
  const program = await eventually(() => existsSync(pid) && Number(readFileSync(pid, 'utf8')))
  core.close()
  await expect(replacing).rejects.toThrow()
  await eventually(() => !isAlive(program))
})
