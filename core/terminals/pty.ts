import { constants } from 'node:os'
import { type IPty, spawn } from '@lydell/node-pty'
import { allowMemoryInDumps } from '#rpc/core-dumps'
import type { ExitInfo } from '#rpc/types'
import { openTerminals } from '../programs.ts'
import type { Streams } from './streams.ts'

/** How long to keep reading after the program has ended: a background process may keep the terminal open. */
const DRAIN_MS = 200
/**
 * Time for a program to exit cleanly, as mosh does by telling its server. One that ignores the hang-up is then killed.
 */
const HANG_UP_MS = 5000

interface Program {
  file: string
  args: readonly string[]
  cwd: string
  env: NodeJS.ProcessEnv
  termType: string
  cols: number
  rows: number
}

/** The parts of node-pty that its types omit: without an encoding it reads and writes bytes. */
interface BytesPty extends Omit<IPty, 'write'> {
  readonly fd: number
  write(data: Buffer): void
  on(event: 'data', listener: (data: Buffer) => void): void
  _socket: { destroy: () => void }
}

/** Runs a program in a new terminal. The file and the folder must exist: node-pty would only print an error. */
export function openPty(
  streams: Streams,
  { file, args, cwd, env, termType, cols, rows }: Program,
): { sid: string; pid: number } {
  const defined = Object.fromEntries(Object.entries(env).filter(([, value]) => value !== undefined))
  const options = { name: termType, cols, rows, cwd, env: defined, encoding: null }
  const pty = spawn(file, [...args], options) as unknown as BytesPty
  allowMemoryInDumps(pty.pid)
  openTerminals.add(pty)
  pty.onExit(() => openTerminals.delete(pty))

  let isPaused = false
  let onResume: (() => void) | undefined
  const stream = streams.open({
    write: (bytes) => pty.write(bytes),
    resize: (columns, lines) => pty.resize(columns, lines),
    pause() {
      isPaused = true
      pty.pause()
    },
    resume() {
      isPaused = false
      pty.resume()
      onResume?.()
    },
    close() {
      pty.kill('SIGHUP')
      const timer = setTimeout(() => pty.kill('SIGKILL'), HANG_UP_MS)
      pty.onExit(() => clearTimeout(timer))
    },
  })

  // node-pty destroys the socket soon after the program ends, and would drop what a slow reader has not read yet.
  const destroy = pty._socket.destroy.bind(pty._socket)
  pty._socket.destroy = () => {
    if (isPaused) onResume = () => void setTimeout(pty._socket.destroy, DRAIN_MS)
    else destroy()
  }

  pty.on('data', (bytes) => stream.output(bytes))
  pty.onExit(({ exitCode, signal }) => stream.end(exitInfo(exitCode, signal)))
  return { sid: stream.sid, pid: pty.pid }
}

function exitInfo(exitCode: number, signal = 0): ExitInfo {
  if (signal === 0) return { reason: 'exited', exitCode }
  const [name = `SIG${signal}`] = Object.entries(constants.signals).find(([, number]) => number === signal) ?? []
  return { reason: 'exited', signal: name }
}
