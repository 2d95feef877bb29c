// The main process's longest turns while a terminal is flooded and recorded, a large file is copied, and a library of
// 20,000 hosts is searched, changed, copied aside and imported. The application itself logs each turn above 50 ms.
import { readFile, readdir, rm, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { setTimeout as delay } from 'node:timers/promises'
import { invokeIn, startApplication } from '../../test/application/application.ts'
import buildPage from '../../test/application/build-page.ts'
import { logIn } from '../../test/application/window-steps.ts'
import { hostIn } from '../../test/profile/records.ts'
import { startSshServer } from '../../test/servers/sshd.ts'
import { makeLargeProfile } from '../shared/application.ts'
import { saveAll } from '../shared/window.ts'

const SECONDS = 60
const IMPORTED_HOSTS = 5000
const COPIED_BYTES = 500_000_000

buildPage()
const paths = await makeLargeProfile()
const [application, server] = await Promise.all([startApplication(paths.dir), startSshServer()])
const { page } = application
try {
  await logIn(page, server)
  // Not awaited yet: the listener has to be there before the flood starts, and the promise
  // resolves with the first output that follows.
  const sessionId = page.evaluate<string>(
    `new Promise((resolve) => velmarch.on('session.data', ({ sessionId }) => resolve(sessionId)))`,
  )
  // Never ends by itself, so the terminal stays flooded until the application is stopped. Each
  // `seq` prints about 6.9 MB.
  await page.keyboard.type('while :; do seq 1000000; done\n')
  await invokeIn(page, 'session.recording.start', { sessionId: await sessionId, input: false })
  const file = join(paths.dir, 'large')
  await writeFile(file, Buffer.alloc(COPIED_BYTES, 'x'))
  const { sftpId } = await invokeIn(page, 'sftp.open', { sessionId: await sessionId })
  // Registered before the first copy. The page keeps the ids of finished copies in a set, so one
  // that ends between two polls is still found.
  await page.evaluate(`globalThis.copied = new Set(); velmarch.on('xfer.done', ({ xferId }) => copied.add(xferId))`)
  const end = Date.now() + SECONDS * 1000
  // The deadline is checked only between two pieces of work. One that has begun runs to its end,
  // so the whole can take longer than SECONDS.
  const repeated = async (work: () => Promise<unknown>) => {
    while (Date.now() < end) await work()
  }
  const [vault] = await invokeIn(page, 'vaults.list')
  const config = Array.from(
    { length: IMPORTED_HOSTS },
    (_, at) => `Host imported-${at}\n  HostName 10.1.0.${at % 250}\n`,
  )
  // The five loops run side by side against the same main process, beside the flood and its
  // recording. If one of them fails, the others are not waited for and the `finally` block stops
  // everything.
  await Promise.all([
    repeated(copyLargeFile),
    repeated(() => invokeIn(page, 'entities.list', { type: 'host' })),
    repeated(() =>
      saveAll(
        page,
        Array.from({ length: 500 }, () => hostIn(vault!)),
      ),
    ),
    repeated(() => invokeIn(page, 'snapshots.create')),
    repeated(() => invokeIn(page, 'import.preview', { kind: 'ssh_config', content: config.join('') })),
  ])
  await delay(1000)

  // Returns only when the copy is done, so `repeated` never has two of them under way. Each
  // replaces the file left by the one before.
  async function copyLargeFile(): Promise<void> {
    const { xferId } = await invokeIn(page, 'xfer.start', {
      src: { target: { kind: 'local' }, paths: [file] },
      dst: { target: { kind: 'sftp', sftpId }, dir: '.' },
      conflict: 'replace',
    })
    while (!(await page.evaluate(`copied.has('${xferId}')`))) await delay(50)
  }
} finally {
  await application.end()
  await server.stop()
}
/**
 * Read after the application has ended, and before the profile that contains the logs is deleted.
 */
const logs = join(paths.dir, 'logs')
for (const name of await readdir(logs))
  for (const line of (await readFile(join(logs, name), 'utf8')).split('\n'))
    if (line.includes('held up')) console.log(line)
await rm(paths.dir, { recursive: true, force: true })
