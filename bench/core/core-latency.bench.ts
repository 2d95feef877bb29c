// Transfers and a forward over a connection with a round trip of 80 ms, compared with `sftp` and `ssh`. No time
// includes a login.
import { spawn } from 'node:child_process'
import { randomBytes } from 'node:crypto'
import { once } from 'node:events'
import { writeFileSync } from 'node:fs'
import { type AddressInfo, connect, createServer } from 'node:net'
import { connectTo, startCore, startTransfer } from '../../test/core/core.ts'
import { freePort, startFarLine } from '../../test/servers/servers.ts'
import { makeFolder, startSshServer } from '../../test/servers/sshd.ts'
import { loginArguments, throughCore, timeSftp, type } from '../shared/core-peers.ts'

const ROUND_TRIP_MS = 80
const MEGABYTES = 100

const [core, server] = await Promise.all([startCore(), startSshServer()])
const line = await startFarLine(server.port, ROUND_TRIP_MS)
/**
 * The same login through the port of the slow line. Both the core and the peers must use this and
 * not `server`, or they would skip the round trip.
 */
const far = { ...server, port: line.port }
/**
 * Kept in memory because the forward's source serves it later and `fetchFrom` checks its length.
 */
const content = Buffer.alloc(MEGABYTES * 1e6, randomBytes(1e6))
const [from, dir] = [makeFolder(server), makeFolder(server)]
writeFileSync(`${from}/large`, content)
writeFileSync(`${from}/small`, 'small')
const connId = await connectTo(core, far)
const { sftpId } = await core.methods['sftp.open']({ connId })

async function byCore(way: 'get' | 'put', into: string, name = 'large'): Promise<number> {
  const [local, host] = [{ kind: 'local' }, { kind: 'sftp', sftpId }] as const
  const [src, dst] = way === 'put' ? [local, host] : [host, local]
  const begun = performance.now()
  // The mode is preserved to match `-p` of `sftp` below, so both sides do the same work for a
  // file.
  const { done } = await startTransfer(core, {
    src: { target: src, paths: [`${from}/${name}`] },
    dst: { target: dst, dir: into },
    conflict: 'replace',
    preserveMode: true,
  })
  const { status, error } = await done
  if (status !== 'ok') throw new Error(error?.message)
  return performance.now() - begun
}

async function fetchFrom(port: number): Promise<number> {
  const begun = performance.now()
  // `resume` discards the data but keeps it flowing; unread data would hold back `end`, and the
  // wait would never finish.
  const socket = connect(port, '127.0.0.1').resume()
  await once(socket, 'end')
  // A connection cut short also ends, and would otherwise look like a very fast one.
  if (socket.bytesRead !== content.length) throw new Error('The forward lost bytes')
  return performance.now() - begun
}

function report(what: string, ours: number, peer: string, theirs: number): void {
  const times = `core ${ours.toFixed(0)} ms, ${peer} ${theirs.toFixed(0)} ms`
  // Above 1 the core is faster: 500 ms against 900 ms gives 1.80.
  console.log(`${what}: ${times}, ${(theirs / ours).toFixed(2)} times as fast`)
}

for (const way of ['get', 'put'] as const) {
  for (const [name, what] of [
    ['large', `${MEGABYTES} MB`],
    ['small', 'A small file'],
  ] as const) {
    // Both get an empty target folder, and `sftp` starts after the core has finished, so they do
    // not share the line.
    const ours = await byCore(way, makeFolder(server), name)
    const theirs = await timeSftp(far, `${way} -p ${from}/${name} ${makeFolder(server)}`)
    report(`${what} by ${way}`, ours, 'sftp', theirs)
  }
}

/**
 * Sends the whole content to whoever connects and then closes, so the end of the stream marks the
 * end of a fetch.
 */
const source = createServer((socket) => socket.end(content))
await once(source.listen(0, '127.0.0.1'), 'listening')
const destPort = (source.address() as AddressInfo).port
const rule = { type: 'local', bindAddress: '', bindPort: await freePort(), destHost: '127.0.0.1', destPort } as const
await core.methods['fwd.start']({ connId, rule })
const sshPort = await freePort()
/**
 * The output of `echo` shows that the login is over, which the next line waits for. `cat` keeps
 * `ssh` and its forward open until its stdin is closed.
 */
const ssh = spawn('ssh', ['-L', `${sshPort}:127.0.0.1:${destPort}`, ...loginArguments(far), 'echo; cat'])
await once(ssh.stdout, 'data')
// Arguments are evaluated in order, so the second fetch begins after the first has ended.
report(`${MEGABYTES} MB through a forward`, await fetchFrom(rule.bindPort), 'ssh', await fetchFrom(sshPort))
ssh.stdin.end()

// Measured while the connection is idle, as the figure to compare the next one with.
console.log(`key to echo: ${await type(await throughCore(core, connId), 50)}`)
const typed = new AbortController()
const copying = (async () => {
  // Downloads the same file again and again into one folder, which works because a conflict
  // replaces. The flag is read between downloads, so the last one runs to its end.
  while (!typed.signal.aborted) await byCore('get', dir)
})()
console.log(`the same while the connection downloads: ${await type(await throughCore(core, connId), 50)}`)
typed.abort()
await copying

core.close()
source.close()
line.stop()
await server.stop()
