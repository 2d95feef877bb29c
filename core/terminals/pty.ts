import { constants } from 'node:os'
import { type IPty, spawn } from '@lydell/node-pty'
import type { ExitInfo } from '#rpc/types'
import { openTerminals } from '../programs.ts'
import type { Streams } from './streams.ts'

/** After its program's end a terminal is read for this long: what runs on in the background can hold it open. */
const DRAIN_MS = 200
/** For a program to say goodbye, as mosh does to its server. One that ignores the hang-up is then killed. */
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

/** What the types of the library leave out: without an encoding it takes and gives bytes. */
interface BytesPty extends Omit<IPty, 'write'> {
  readonly fd: number
  write(data: Buffer): void
  on(event: 'data', listener: (data: Buffer) => void): void
  _socket: { destroy: () => void }
}

/** Runs a program in a terminal of its own. The file and the folder must exist: the library only prints that. */
export function openPty(streams: Streams, { file, args, cwd, env, termType, cols, rows }: Program): string {
  const defined = Object.fromEntries(Object.entries(env).filter(([, value]) => value !== undefined))
  const options = { name: termType, cols, rows, cwd, env: defined, encoding: null }
  const pty = spawn(file, [...args], options) as unknown as BytesPty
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

  // The library destroys the socket soon after the program's end, with all that a slow reader has not taken yet.
  const destroy = pty._socket.destroy.bind(pty._socket)
  pty._socket.destroy = () => {
    if (isPaused) onResume = () => void setTimeout(pty._socket.destroy, DRAIN_MS)
    else destroy()
  }

  pty.on('data', (bytes) => stream.output(bytes))
  pty.onExit(({ exitCode, signal }) => stream.end(exitInfo(exitCode, signal)))
  return stream.sid
}

function exitInfo(exitCode: number, signal = 0): ExitInfo {
  if (signal === 0) return { reason: 'exited', exitCode }
  const [name = `SIG${signal}`] = Object.entries(constants.signals).find(([, number]) => number === signal) ?? []
  return { reason: 'exited', signal: name }
}
