// Copies on different ways to a host, each compared with the `sftp` program on the same way, and what a key press waits
// meanwhile. Every copy has a new connection, and no time includes the login. Needs root, for a network of its own: its
// packets are as small as real ones, so parties in the middle that use Nagle's algorithm hold some of them back. Takes
// the names of the ways to measure; without one, all.
import { spawnSync } from 'node:child_process'
import { randomBytes } from 'node:crypto'
import { rmSync, writeFileSync } from 'node:fs'
import { hopTo, startCore, startTransfer } from '../../test/core/core.ts'
import { startFarLine, startServer } from '../../test/servers/servers.ts'
import { type Login, makeFolder, startSshServer } from '../../test/servers/sshd.ts'
import { loginArguments, sharedSsh, throughCore, timeSftp, typeBeside } from '../shared/core-peers.ts'

const MEGABYTES = 200
const ROUNDS = 3
const KEYS = 200
const ROUND_TRIP_MS = 80
const IN_OWN_NETWORK = 'in-own-network'
const wanted = process.argv.slice(2).filter((name) => name !== IN_OWN_NETWORK)

if (!process.argv.includes(IN_OWN_NETWORK)) {
  const script = 'ip link set lo up mtu 1500 && exec "$@"'
  const again = [process.execPath, import.meta.filename, IN_OWN_NETWORK, ...wanted]
  const { status } = spawnSync('unshare', ['-n', 'sh', '-c', script, 'sh', ...again], { stdio: 'inherit' })
  process.exit(status ?? 1)
}

const [core, server] = await Promise.all([startCore(), startSshServer()])
core.setReverseHandler('hostkey.verify', () => ({ accept: true }))
const jump = await startSshServer({ sharedWith: server })
// Both use Nagle's algorithm.
const relay = await startServer('socat', (port) => [`TCP-LISTEN:${port},fork`, `TCP:127.0.0.1:${server.port}`])
const [far, farJump] = await Promise.all([server, jump].map(({ port }) => startFarLine(port, ROUND_TRIP_MS)))
const from = makeFolder(server)
writeFileSync(`${from}/large`, Buffer.alloc(MEGABYTES * 1e6, randomBytes(1e6)))

/** Connects to the server through `port`, which may be that of a jump host. */
async function measure(name: string, port: number, isJump = false): Promise<void> {
  if (wanted.length > 0 && !wanted.includes(name)) return
  const first: Login = { ...server, port }
  const hops = [hopTo(first), ...(isJump ? [hopTo(server)] : [])]
  const tunnel = `ProxyCommand=ssh -q -W 127.0.0.1:${server.port} ${loginArguments(first).join(' ')}`
  const options = isJump ? ['-o', tunnel] : []
  const connect = async () => (await core.methods['conn.open']({ hops })).connId

  async function byCore(way: 'get' | 'put', dir: string, connId: string): Promise<number> {
    const { sftpId } = await core.methods['sftp.open']({ connId })
    const [local, host] = [{ kind: 'local' }, { kind: 'sftp', sftpId }] as const
    const [src, dst] = way === 'put' ? [local, host] : [host, local]
    const begun = performance.now()
    const { done } = await startTransfer(core, {
      src: { target: src, paths: [`${from}/large`] },
      dst: { target: dst, dir },
      conflict: 'replace',
    })
    const { status, error } = await done
    if (status !== 'ok') throw new Error(error?.message)
    return performance.now() - begun
  }

  for (const way of ['put', 'get'] as const) {
    const dir = makeFolder(server)
    let [ours, theirs] = [Infinity, Infinity]
    for (let round = 0; round < ROUNDS; round++) {
      const connId = await connect()
      ours = Math.min(ours, await byCore(way, dir, connId))
      await core.methods['conn.close']({ connId, force: true })
      theirs = Math.min(theirs, await timeSftp(isJump ? server : first, `${way} ${from}/large ${dir}`, ...options))
    }
    const connId = await connect()
    const echo = await typeBeside(await throughCore(core, connId), () => byCore(way, dir, connId), KEYS)
    await core.methods['conn.close']({ connId, force: true })
    const control = `${server.folder}/control`
    const shared = await sharedSsh(isJump ? server : first, control, ...options)
    const copy = () => timeSftp(server, `${way} ${from}/large ${dir}`, '-o', `ControlPath=${control}`)
    const theirEcho = await typeBeside(shared, copy, KEYS)
    rmSync(dir, { recursive: true })
    const times = `core ${ours.toFixed(0)} ms, sftp ${theirs.toFixed(0)} ms, ${(ours / theirs).toFixed(2)} times as long`
    console.log(`${MEGABYTES} MB by ${way}, ${name}: ${times}; key to echo meanwhile: ${echo}; ssh ${theirEcho}`)
  }
}

await measure('direct', server.port)
await measure('relay', relay.port)
await measure('jump', jump.port, true)
await measure('far', far!.port)
await measure('far-jump', farJump!.port, true)

core.close()
far!.stop()
farJump!.stop()
await relay.stop()
await jump.stop()
await server.stop()
