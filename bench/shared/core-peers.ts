// Shared by the measurements of the core.
import { type ChildProcess, spawn } from 'node:child_process'
import { once } from 'node:events'
import { join } from 'node:path'
import type { CoreClient } from '#rpc/client'
import type { Login } from '../../test/servers/sshd.ts'

export interface Terminal {
  write: (text: string) => void
  onData: (callback: (bytes: Uint8Array) => void) => void
  ended: Promise<unknown>
}

export async function throughCore(core: CoreClient, connId: string): Promise<Terminal> {
  const { sid } = await core.methods['shell.open']({ connId, cols: 80, rows: 24, termType: 'xterm' })
  const stream = core.stream(sid)
  return {
    write: (text) => stream.write(text),
    onData: (callback) => void stream.onData(callback),
    ended: stream.exited,
  }
}

export function throughSsh(server: Login, ...options: string[]): Terminal {
  const args = ['-tt', ...options, ...loginArguments(server)]
  const child: ChildProcess = spawn('ssh', args, { stdio: ['pipe', 'pipe', 'ignore'] })
  return {
    write: (text) => void child.stdin!.write(text),
    onData: (callback) => void child.stdout!.on('data', callback),
    ended: new Promise((resolve) => child.once('close', resolve)),
  }
}

/** Other programs can use its connection, with `control` as their `ControlPath`. */
export async function sharedSsh(server: Login, control: string, ...options: string[]): Promise<Terminal> {
  const terminal = throughSsh(server, ...options, '-M', '-S', control)
  // Before its first output, they would open connections of their own.
  await new Promise<unknown>((resolve) => terminal.onData(resolve))
  return terminal
}

/** The arguments with which `ssh` and `sftp` log in. */
export function loginArguments({ folder, host, port, username }: Login): string[] {
  const options = ['StrictHostKeyChecking=no', 'UserKnownHostsFile=/dev/null', `Port=${port}`]
  return [
    '-F',
    'none',
    ...options.flatMap((option) => ['-o', option]),
    '-i',
    join(folder, 'login_ed25519'),
    `${username}@${host}`,
  ]
}

/** Milliseconds that the `sftp` program takes for a command, without the login. */
export async function timeSftp(server: Login, command: string, ...options: string[]): Promise<number> {
  const child = spawn('sftp', ['-q', '-b', '-', ...options, ...loginArguments(server)], {
    stdio: ['pipe', 'pipe', 'ignore'],
  })
  child.stdin.end(`!echo begun\n${command}\n`)
  await once(child.stdout, 'data')
  const begun = performance.now()
  child.stdout.resume()
  const [code] = (await once(child, 'close')) as [number]
  if (code !== 0) throw new Error('sftp failed')
  return performance.now() - begun
}

/** Milliseconds from a key to its echo: the median and the 99th percentile. */
export async function type(terminal: Terminal, keys = 2000): Promise<string> {
  let heard = (): void => {}
  terminal.onData((bytes) => Buffer.from(bytes).includes('k') && heard())
  const press = async (): Promise<number> => {
    const start = performance.now()
    const echo = new Promise<void>((resolve) => (heard = resolve))
    terminal.write('k')
    await echo
    return performance.now() - start
  }
  terminal.write('exec cat\n')
  await new Promise((resolve) => setTimeout(resolve, 500))
  const times: number[] = []
  while (times.length < keys) times.push(await press())
  terminal.write('\x03')
  await terminal.ended
  times.sort((a, b) => a - b)
  return `${times[keys / 2]!.toFixed(2)} ms, p99 ${times[Math.floor(keys * 0.99)]!.toFixed(2)} ms`
}

/** The same while a copy runs, again and again. */
export async function typeBeside(terminal: Terminal, copy: () => Promise<unknown>, keys: number): Promise<string> {
  let isTyping = true
  const copying = (async () => {
    while (isTyping) await copy()
  })()
  const times = await type(terminal, keys)
  isTyping = false
  await copying
  return times
}
