// Opens, lists and writes a profile with 20,000 hosts: how long people wait, and how long the terminals are blocked.
// Each part runs in its own process, because the first listing normally follows a start.
import { spawnSync } from 'node:child_process'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { openApp } from '../../test/profile/profile.ts'
import { fillProfile, time } from '../shared/profile.ts'

const [part, path = ''] = process.argv.slice(2)

async function fill() {
  const app = await openApp(path)
  await fillProfile(app)
  await app.close()
}

async function work() {
  const app = await time('open (1000 ms at most)', () => openApp(path))
  const hosts = await time('first list (500 ms at most)', () => app.entities.listAll('host'))
  await time('list again', () => app.entities.listAll('host'))
  await time('1000 saves, one after the other (2000 ms at most)', async () => {
    for (const host of hosts.slice(0, 1000)) await app.entities.save({ ...host, config: { password: 'secret' } })
  })
  await time('their passwords moved to this device', () => app.settings.set({ 'sync.syncCredentials': false }))
  await time('all hosts deleted', () => app.entities.delete(hosts.map(({ id }) => id)))
  await time('close', () => app.close())
}

if (part === 'fill') await fill()
else if (part === 'work') await work()
else {
  const folder = mkdtempSync(join(tmpdir(), 'velmarch-store-'))
  for (const each of ['fill', 'work']) {
    const args = [import.meta.filename, each, join(folder, 'velmarch.db')]
    if (spawnSync(process.execPath, args, { stdio: 'inherit' }).status !== 0) process.exitCode = 1
  }
  rmSync(folder, { recursive: true })
}
