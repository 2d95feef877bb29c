/*
 * Runs a program as a child process and exchanges messages with it as lines of text over its
 * standard streams. Lines from stdout go to the message listeners and lines from stderr to
 * onStderr; the last of the latter also explains a crash. The state goes from open to closed, by
 * way of closing if close was called, and finish then tells the close listeners once.
 */
import { spawn } from 'node:child_process'
import { RpcError } from '#rpc/errors'
import { checkMessage, lineSplitter, MAX_LINE_BYTES } from '#rpc/lines'
import type { LineTransport } from '#rpc/peer'
import { coreEnvironment } from './environment.ts'

/** How long the core may run on after its input has ended. */
const KILL_GRACE_MS = 3000
/**
 * How long output is read in one turn of the event loop. Node.js would take up to 2 MB from a pipe, and a flood of that
 * size holds up a key press for 50 ms.
 */
const READ_MS = 3

export interface SpawnOptions {
  env?: NodeJS.ProcessEnv
  cwd?: string
  onStderr?: (line: string) => void
}

export function spawnStdioTransport(
  binPath: string,
  args: readonly string[] = [],
  { env = coreEnvironment(), cwd, onStderr }: SpawnOptions = {},
): LineTransport {
  const child = spawn(binPath, args, { env, cwd, stdio: 'pipe', windowsHide: true })
  const messageListeners = new Set<(text: string) => void>()
  const closeListeners = new Set<(error?: Error) => void>()
  let state: 'open' | 'closing' | 'closed' = 'open'
  let startError: Error | undefined
  let closeError: Error | undefined
  let lastErrorLine = ''

  // Both the error and the close event can lead here, and the first one wins. The listeners are
  // copied because the sets are emptied before the calls.
  const finish = (error?: Error): void => {
    if (state === 'closed') return
    state = 'closed'
    closeError = error
    const listeners = [...closeListeners]
    closeListeners.clear()
    messageListeners.clear()
    for (const listener of listeners) listener(error)
  }

  const readMessages = lineSplitter(
    MAX_LINE_BYTES,
    (line) => {
      for (const listener of messageListeners) listener(line)
    },
    (bytes) => onStderr?.(`velmarch-core transport: dropped oversized message (${bytes}+ bytes)`),
  )
  const readDiagnostics = lineSplitter(MAX_LINE_BYTES, (line) => {
    lastErrorLine = line
    onStderr?.(line)
  })
  let turnStart: number | undefined
  // A turn is measured from its first chunk. The immediate runs after the reads of this turn, ends
  // it, and lets a paused stdout flow again.
  const startTurn = (): number => {
    setImmediate(() => {
      turnStart = undefined
      child.stdout.resume()
    })
    return performance.now()
  }
  child.stdout.on('data', (chunk: Buffer) => {
    turnStart ??= startTurn()
    readMessages(chunk)
    if (performance.now() - turnStart > READ_MS) child.stdout.pause()
  })
  child.stderr.on('data', readDiagnostics)
  // If the core has ended, its exit event reports that.
  child.stdin.on('error', () => {})
  child.on('error', (error) => {
    startError = error
    // Without a pid the program never started. After other errors, such as a failed kill, the
    // process may still run, so its close event reports the end.
    if (child.pid === undefined) finish(error)
  })
  child.on('close', (code, signal) => {
    // An end that was asked for, or code 0, is not a crash. Otherwise code 9 after the line
    // "broken" gives "velmarch-core exited with exit code 9: broken".
    if (startError || state === 'closing' || code === 0) return finish(startError)
    const how = signal ? `signal ${signal}` : `exit code ${code}`
    finish(new Error(`velmarch-core exited with ${how}${lastErrorLine && `: ${lastErrorLine}`}`))
  })

  return {
    send(text) {
      if (state !== 'open' || !child.stdin.writable) {
        throw new RpcError('CANCELLED', 'velmarch-core transport is closed')
      }
      checkMessage(text)
      child.stdin.write(`${text}\n`)
    },
    onMessage(callback) {
      messageListeners.add(callback)
      return () => messageListeners.delete(callback)
    },
    onClose(callback) {
      // A late caller is told at once, since finish has already run and will not call it.
      if (state === 'closed') {
        callback(closeError)
        return () => {}
      }
      closeListeners.add(callback)
      return () => closeListeners.delete(callback)
    },
    close() {
      if (state !== 'open') return
      state = 'closing'
      child.stdin.end()
      // Both codes are null while the process runs, so a core that has left in time is not killed.
      const kill = (): void => {
        if (child.exitCode === null && child.signalCode === null) child.kill('SIGKILL')
      }
      setTimeout(kill, KILL_GRACE_MS).unref()
    },
  }
}
