// A terminal through the core, compared with the `ssh` program on the same server.
import { type ChildProcess, spawn } from 'node:child_process'
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { connectTo, startCore } from '../../test/core/core.ts'
import { startSshServer } from '../../test/servers/sshd.ts'
import { loginArguments, type Terminal, throughCore, type } from '../shared/core-peers.ts'

const MEGABYTES = 200

const [core, server] = await Promise.all([startCore(), startSshServer()])
const connId = await connectTo(core, server)
const file = join(server.folder, 'printed')
const line = `${'0123456789abcdef'.repeat(5).slice(0, 79)}\n`
writeFileSync(file, line.repeat((MEGABYTES * 1e6) / line.length), { mode: 0o644 })

function throughSsh(): Terminal {
  const child: ChildProcess = spawn('ssh', ['-tt', ...loginArguments(server)], { stdio: ['pipe', 'pipe', 'ignore'] })
  return {
    write: (text) => void child.stdin!.write(text),
    onData: (callback) => void child.stdout!.on('data', callback),
    ended: new Promise((resolve) => child.once('close', resolve)),
  }
}

/** In megabytes a second. */
async function print(terminal: Terminal): Promise<number> {
  let [bytes, start] = [0, 0]
  terminal.onData((chunk) => {
    bytes += chunk.length
    start ||= performance.now()
  })
  terminal.write(`cat ${file}; exit\n`)
  await terminal.ended
  return bytes / 1e3 / (performance.now() - start)
}

for (let round = 0; round < 3; round++) {
  const [ours, theirs] = [await print(await throughCore(core, connId)), await print(throughSsh())]
  console.log(
    `${MEGABYTES} MB printed: core ${ours.toFixed(0)} MB/s, ssh -tt ${theirs.toFixed(0)} MB/s, ratio ${(ours / theirs).toFixed(2)}`,
  )
}
console.log(`key to echo, idle: core ${await type(await throughCore(core, connId))}; ssh ${await type(throughSsh())}`)

const flood = await throughCore(core, connId)
flood.onData(() => {})
flood.write(`while cat ${file}; do :; done\n`)
console.log(`key to echo while the same connection prints: core ${await type(await throughCore(core, connId))}`)

core.close()
await server.stop()
