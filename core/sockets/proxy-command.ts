import { Duplex } from 'node:stream'
import { RpcError } from '#rpc/errors'
import type { Endpoint } from '#rpc/types'
import { proxyCommandError } from '../connect-errors.ts'
import { spawnProgram } from '../programs.ts'

/** In characters. */
const MOST_COMPLAINTS = 2000

/** Characters that a shell interprets, and a leading dash, which a program would read as an option. */
const SHELL_CHARACTERS = /^-|[\s\u0000-\u001f\u007f'"`$\\;&<>|(){}[\]*?#!~]/

/** Replaces the placeholders that OpenSSH supports in a ProxyCommand. */
export function expandProxyCommand(command: string, { host, port }: Endpoint, username: string): string {
  const values: Record<string, string> = { h: host, n: host, p: String(port), r: username, '%': '%' }
  return command.replace(/%(.?)/gs, (token, name: string) => {
    const value = values[name]
    if (value === undefined) throw new RpcError('INVALID_PARAMS', `Unknown token ${token}`, { field: 'proxyCommand' })
    if (SHELL_CHARACTERS.test(value)) {
      throw new RpcError('INVALID_PARAMS', `"${value}" cannot stand in a ProxyCommand`, { field: 'proxyCommand' })
    }
    return value
  })
}

/** Runs the command and returns its standard streams as the connection. Closing that ends the command. */
export function runProxyCommand(command: string, signal: AbortSignal): Duplex {
  signal.throwIfAborted()
  const shell = process.env['SHELL'] || '/bin/sh'
  // A process group of its own, so that everything the command starts ends too.
  // Its pipes are sockets, from which bash concludes that it serves another computer. As the first shell, it would then
  // run ~/.bashrc, whose output would come before the server's.
  const env = { ...process.env, SHLVL: '1' }
  const child = spawnProgram(shell, ['-c', `exec ${command}`], { detached: true, env })
  let hasAnswered = false
  let complaints = ''
  const stream = new Duplex({
    read: () => void child.stdout.resume(),
    write: (chunk, _encoding, done) => void child.stdin.write(chunk, () => done()),
    final: (done) => void child.stdin.end(done),
    destroy(error, done) {
      child.stdin.destroy()
      child.stdout.destroy()
      end(child.pid)
      done(error)
    },
  })
  child.stdout.on('data', (chunk: Buffer) => {
    hasAnswered = true
    if (!stream.push(chunk)) child.stdout.pause()
  })
  child.stderr.setEncoding('utf8').on('data', (text: string) => {
    // It may run for days and complain all the time. The latest words explain its end.
    complaints = (complaints + text).slice(-MOST_COMPLAINTS)
  })
  // The exit of the process says more than a broken pipe.
  child.stdin.on('error', () => {})
  child.on('error', (error) => stream.destroy(proxyCommandError(error.message, '')))
  child.on('close', (code) => {
    if (code === 0 && hasAnswered) stream.push(null)
    else stream.destroy(proxyCommandError(`The ProxyCommand ended with code ${code}`, complaints))
  })
  return stream
}

function end(group: number | undefined): void {
  try {
    if (group) process.kill(-group, 'SIGHUP')
  } catch {
    // The process has already ended.
  }
}
