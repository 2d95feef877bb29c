// A terminal through the core, against the `ssh` program on the same server.
import { type ChildProcess, spawn } from 'node:child_process'
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { hopTo, startCore } from '../test/core.ts'
import { startSshServer } from '../test/sshd.ts'

const MEGABYTES = 200
const KEYS = 500

const [core, server] = await Promise.all([startCore(), startSshServer()])
// Has to be set before `conn.open`, during which the core asks about the server's key.
core.setReverseHandler('hostkey.verify', () => ({ accept: true }))
const { connId } = await core.methods['conn.open']({ hops: [hopTo(server)] })
const file = join(server.folder, 'printed')
/**
 * 79 characters and a newline make 80 bytes, so 200 MB is exactly 2,500,000 lines.
 */
const line = `${'0123456789abcdef'.repeat(5).slice(0, 79)}\n`
writeFileSync(file, line.repeat((MEGABYTES * 1e6) / line.length), { mode: 0o644 })

/**
 * What `print` and `type` need of a terminal, so that the same code measures both programs.
 * `ended` has to settle once the shell is gone, as both wait for it.
 */
interface Terminal {
  write: (text: string) => void
  onData: (callback: (bytes: Uint8Array) => void) => void
  ended: Promise<unknown>
}

/**
 * Opens another shell on the one shared connection, which is what lets the flood below compete
 * with the typing.
 */
async function throughCore(): Promise<Terminal> {
  const { sid } = await core.methods['shell.open']({ connId, cols: 80, rows: 24, termType: 'xterm' })
  const stream = core.stream(sid)
  return {
    write: (text) => stream.write(text),
    onData: (callback) => void stream.onData(callback),
    ended: stream.exited,
  }
}

function throughSsh(): Terminal {
  // `-tt` forces a terminal although stdin is a pipe. The rest keeps the user's own configuration
  // and known hosts out of it.
  const options = ['-tt', '-F', 'none', '-o', 'StrictHostKeyChecking=no', '-o', 'UserKnownHostsFile=/dev/null']
  const login = ['-i', join(server.folder, 'login_ed25519'), '-p', `${server.port}`, `${server.username}@127.0.0.1`]
  // `ended` uses `close` rather than `exit`, because `close` comes after the pipes have ended and
  // the last output has been counted.
  const child: ChildProcess = spawn('ssh', [...options, ...login], { stdio: ['pipe', 'pipe', 'ignore'] })
  return {
    write: (text) => void child.stdin!.write(text),
    onData: (callback) => void child.stdout!.on('data', callback),
    ended: new Promise((resolve) => child.once('close', resolve)),
  }
}

/** Megabytes a second. */
async function print(terminal: Terminal): Promise<number> {
  let [bytes, start] = [0, 0]
  terminal.onData((chunk) => {
    bytes += chunk.length
    // The clock starts with the first output, so the time `ssh` takes to log in does not count.
    start ||= performance.now()
  })
  terminal.write(`cat ${file}; exit\n`)
  await terminal.ended
  // Bytes by 1000 by milliseconds is megabytes a second: 200,000,000 bytes in 500 ms give 400.
  return bytes / 1e3 / (performance.now() - start)
}

/** Milliseconds from a key to its echo: the middle and the slowest of a hundred. */
async function type(terminal: Terminal): Promise<string> {
  let heard = (): void => {}
  terminal.onData((bytes) => Buffer.from(bytes).includes('k') && heard())
  const press = async (): Promise<number> => {
    const start = performance.now()
    // The callback is in place before the key is written, so a quick echo cannot be missed.
    const echo = new Promise<void>((resolve) => (heard = resolve))
    terminal.write('k')
    await echo
    return performance.now() - start
  }
  // `exec` puts `cat` in the shell's place, so the interrupt at the end closes the whole terminal
  // and `ended` settles. No newline follows the keys, so `cat` prints nothing and the `k` heard is
  // the terminal's echo. The command itself has no `k` that could be taken for one.
  terminal.write('exec cat\n')
  await new Promise((resolve) => setTimeout(resolve, 500))
  const times: number[] = []
  while (times.length < KEYS) times.push(await press())
  terminal.write('\x03')
  await terminal.ended
  times.sort((a, b) => a - b)
  // Of 500 sorted times these are index 250 and index 495.
  return `${times[KEYS / 2]!.toFixed(2)} ms, p99 ${times[Math.floor(KEYS * 0.99)]!.toFixed(2)} ms`
}

for (let round = 0; round < 3; round++) {
  // The elements are awaited in turn, so the two programs do not run at the same time.
  const [ours, theirs] = [await print(await throughCore()), await print(throughSsh())]
  console.log(
    `${MEGABYTES} MB printed: core ${ours.toFixed(0)} MB/s, ssh -tt ${theirs.toFixed(0)} MB/s, ratio ${(ours / theirs).toFixed(2)}`,
  )
}
console.log(`key to echo, idle: core ${await type(await throughCore())}; ssh ${await type(throughSsh())}`)

const flood = await throughCore()
flood.onData(() => {})
// Never ends by itself: it keeps the connection busy until the core is closed.
flood.write(`while cat ${file}; do :; done\n`)
console.log(`key to echo while the same connection prints: core ${await type(await throughCore())}`)

core.close()
await server.stop()
