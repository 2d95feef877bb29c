// A terminal through the core, compared with the `ssh` program on the same server.
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { connectTo, startCore, startTransfer } from '../../test/core/core.ts'
import { makeFolder, startSshServer } from '../../test/servers/sshd.ts'
import { sharedSsh, type Terminal, throughCore, throughSsh, timeSftp, type, typeBeside } from '../shared/core-peers.ts'

const MEGABYTES = 200

const [core, server] = await Promise.all([startCore(), startSshServer()])
const connId = await connectTo(core, server)
const file = join(server.folder, 'printed')
const line = `${'0123456789abcdef'.repeat(5).slice(0, 79)}\n`
// Lines of 80 bytes, 2,500,000 of them, make up the 200 MB exactly.
writeFileSync(file, line.repeat((MEGABYTES * 1e6) / line.length), { mode: 0o644 })

/** In megabytes a second. */
async function print(terminal: Terminal): Promise<number> {
  let [bytes, start] = [0, 0]
  terminal.onData((chunk) => {
    bytes += chunk.length
    // Set by the first chunk alone, so what comes before any output, such as the login of `ssh`,
    // is not timed.
    start ||= performance.now()
  })
  // `exit` makes the shell end after the file; without it `ended` would not settle.
  terminal.write(`cat ${file}; exit\n`)
  await terminal.ended
  // 200,000,000 bytes in 400 ms are 200,000 / 400 = 500 MB/s.
  return bytes / 1e3 / (performance.now() - start)
}

for (let round = 0; round < 3; round++) {
  const [ours, theirs] = [await print(await throughCore(core, connId)), await print(throughSsh(server))]
  console.log(
    `${MEGABYTES} MB printed: core ${ours.toFixed(0)} MB/s, ssh -tt ${theirs.toFixed(0)} MB/s, ratio ${(ours / theirs).toFixed(2)}`,
  )
}
console.log(
  `key to echo, idle: core ${await type(await throughCore(core, connId))}; ssh ${await type(throughSsh(server))}`,
)

/**
 * Shares `connId` with the terminal that is typed in, so the echo has to compete with this output.
 */
const flood = await throughCore(core, connId)
flood.onData(() => {})
flood.write(`while cat ${file}; do :; done\n`)
console.log(`key to echo while the same connection prints: core ${await type(await throughCore(core, connId))}`)
// The interrupt stops the loop and `exit` ends the shell. Waiting for that keeps the flood out of
// the copy measurements below.
flood.write('\x03exit\n')
await flood.ended

const dir = makeFolder(server)
const { sftpId } = await core.methods['sftp.open']({ connId })
/**
 * Handed to `typeBeside` as a function, so that the copying goes on beside the typing. A failed
 * copy throws, as the echo would otherwise be measured on an idle connection.
 */
async function copyByCore(): Promise<void> {
  const { done } = await startTransfer(core, {
    src: { target: { kind: 'sftp', sftpId }, paths: [file] },
    dst: { target: { kind: 'local' }, dir },
    conflict: 'replace',
  })
  const { status, error } = await done
  if (status !== 'ok') throw new Error(error?.message)
}
const control = join(server.folder, 'control')
const shared = await sharedSsh(server, control)
/**
 * Through the control socket `sftp` uses the connection of `shared`, so the peer too types and
 * copies over a single connection.
 */
const copyBySftp = () => timeSftp(server, `get ${file} ${dir}`, '-o', `ControlPath=${control}`)
/**
 * The core's measurement is complete before that of `ssh` starts.
 */
const [ours, theirs] = [
  await typeBeside(await throughCore(core, connId), copyByCore, 5000),
  await typeBeside(shared, copyBySftp, 5000),
]
console.log(`key to echo while the same connection copies a file: core ${ours}; ssh, beside sftp, ${theirs}`)

core.close()
await server.stop()
