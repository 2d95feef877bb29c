// Transfers through the core, compared with the `sftp` program on the same server. Neither time includes the login.
import { spawn } from 'node:child_process'
import { randomBytes } from 'node:crypto'
import { once } from 'node:events'
import { mkdirSync, rmSync, writeFileSync } from 'node:fs'
import { connectTo, startCore, startTransfer } from '../../test/core/core.ts'
import { startSlowLine } from '../../test/servers/servers.ts'
import { makeFolder, startSshServer } from '../../test/servers/sshd.ts'
import { loginArguments, throughCore, timeSftp, type } from '../shared/core-peers.ts'

const MEGABYTES = 500
const SMALL_FILES = 3000
const ROUNDS = 3
const WAYS = ['down', 'up'] as const
type Way = (typeof WAYS)[number]

const [core, server] = await Promise.all([startCore(), startSshServer()])
const from = makeFolder(server)
// One random megabyte repeated 500 times, which is cheap to make. The repeats lie too far apart
// for zlib's window of 32 KB, so compression would gain nothing.
writeFileSync(`${from}/large`, Buffer.alloc(MEGABYTES * 1e6, randomBytes(1e6)))
mkdirSync(`${from}/small`)
for (let index = 0; index < SMALL_FILES; index++) writeFileSync(`${from}/small/${index}`, randomBytes(4096))

const connId = await connectTo(core, server)
const { sftpId } = await core.methods['sftp.open']({ connId })

function start(way: Way, name: string, dir: string, channel = sftpId): ReturnType<typeof startTransfer> {
  // The server shares this machine's disk, so the same paths are valid on both sides and the
  // direction just swaps the targets: `up` reads locally and writes through SFTP, `down` the
  // reverse.
  const [local, host] = [{ kind: 'local' }, { kind: 'sftp', sftpId: channel }] as const
  const [src, dst] = way === 'up' ? [local, host] : [host, local]
  return startTransfer(core, {
    src: { target: src, paths: [`${from}/${name}`] },
    dst: { target: dst, dir },
    conflict: 'replace',
  })
}

async function byCore(way: Way, name: string, dir: string): Promise<number> {
  const begun = performance.now()
  // The outer `await` is for the end of the copy, the inner one for its start. A failed copy
  // throws, so its short time cannot become the best one.
  const { status, error } = await (await start(way, name, dir)).done
  if (status !== 'ok') throw new Error(error?.message)
  return performance.now() - begun
}

function bySftp(way: Way, name: string, dir: string): Promise<number> {
  return timeSftp(server, `${way === 'up' ? 'put' : 'get'} -r ${from}/${name} ${dir}`)
}

/** The server's maximum rate: with our cipher, without SFTP, and with the data discarded. */
async function byServerAlone(): Promise<number> {
  // The remote `echo` writes to stderr once the login is done, and that starts the clock. `-q`
  // keeps messages of `ssh` itself from starting it early.
  const args = ['-q', '-c', 'aes128-gcm@openssh.com', ...loginArguments(server), `echo >&2; cat ${from}/large`]
  const child = spawn('ssh', args, { stdio: ['ignore', 'ignore', 'pipe'] })
  await once(child.stderr, 'data')
  const begun = performance.now()
  await once(child, 'close')
  return performance.now() - begun
}

/**
 * A new folder for each piece of work means that no copy finds files of an earlier one. The
 * removal comes after `work` has settled, so it is not in the time, and it happens after a failure
 * too.
 */
async function inNewFolder<Value>(work: (dir: string) => Promise<Value>): Promise<Value> {
  const dir = makeFolder(server)
  return work(dir).finally(() => rmSync(dir, { recursive: true }))
}

let least = Infinity
// The least of the rounds is kept, as other load on the machine can only add time.
for (let round = 0; round < ROUNDS; round++) least = Math.min(least, await byServerAlone())
console.log(`${MEGABYTES} MB by ssh cat > /dev/null: ${least.toFixed(0)} ms`)

for (const [name, what] of [
  ['large', `${MEGABYTES} MB`],
  ['small', `${SMALL_FILES} files of 4 KiB`],
] as const) {
  for (const way of WAYS) {
    let [ours, theirs] = [Infinity, Infinity]
    for (let round = 0; round < ROUNDS; round++) {
      // Both programs take their turn in every round, so a slow spell of the machine is less
      // likely to hit just one. 1000 ms against 2000 ms is printed as 2.00 times as fast.
      ours = Math.min(ours, await inNewFolder((dir) => byCore(way, name, dir)))
      theirs = Math.min(theirs, await inNewFolder((dir) => bySftp(way, name, dir)))
    }
    console.log(
      `${what} ${way}: core ${ours.toFixed(0)} ms, sftp ${theirs.toFixed(0)} ms, ${(theirs / ours).toFixed(2)} times as fast`,
    )
  }
}

for (const way of WAYS) {
  await inNewFolder(async (dir) => {
    // Serves as a flag that is read between copies; it does not interrupt one.
    const typed = new AbortController()
    const copying = (async () => {
      while (!typed.signal.aborted) await byCore(way, 'large', dir)
    })()
    console.log(`key to echo while the same connection copies ${way}: ${await type(await throughCore(core, connId))}`)
    typed.abort()
    // The copy under way must finish before `inNewFolder` removes its target.
    await copying
  })
}

const line = await startSlowLine(server.port, 2e6)
const slowConnId = await connectTo(core, { ...server, port: line.port })
const slow = await core.methods['sftp.open']({ connId: slowConnId })
await inNewFolder(async (dir) => {
  let rate = 0
  // Keeps the latest rate, which is printed after the typing and so belongs to the time when the
  // line was busy.
  core.onNotification('xfer.progress', ({ rateBps }) => (rate = rateBps))
  const { xferId, done } = await start('up', 'large', dir, slow.sftpId)
  const echo = await type(await throughCore(core, slowConnId), 50)
  console.log(`the same on a line of 2 MB/s, copying up at ${(rate / 1e6).toFixed(1)} MB/s: ${echo}`)
  // At 2 MB/s the 500 MB would take over four minutes, so the copy is cancelled. `done` is still
  // awaited before the folder goes, and its status is not checked here.
  await core.methods['xfer.cancel']({ xferId })
  await done
})

core.close()
line.stop()
await server.stop()
