import { execFile, spawn } from 'node:child_process'
import { once } from 'node:events'
import { promisify } from 'node:util'
import type { Clipboard } from '../desktop-shell.ts'
import { findProgram } from './programs.ts'

const ANSWER_TIMEOUT_MS = 5000

/** For windows that are shown through Wayland itself. wl-clipboard offers one format at a time: here the text. */
export function findWaylandClipboard(): Clipboard | undefined {
  return process.env['WAYLAND_DISPLAY'] && findProgram('wl-copy') ? { readText, write } : undefined
}

function readText(): Promise<string> {
  return promisify(execFile)('wl-paste', ['--no-newline', '--type', 'text'], { timeout: ANSWER_TIMEOUT_MS }).then(
    ({ stdout }) => stdout,
    (error: { killed?: boolean }) => {
      if (error.killed) throw new Error('The clipboard was not read in time')
      // The clipboard holds no text.
      return ''
    },
  )
}

async function write({ 'text/plain': text = '' }: Record<string, string | Uint8Array>): Promise<void> {
  // It leaves a background process that serves the text, and that would keep an output pipe open.
  const child = spawn('wl-copy', ['--type', 'text/plain;charset=utf-8'], {
    stdio: ['pipe', 'ignore', 'ignore'],
    timeout: ANSWER_TIMEOUT_MS,
  })
  // A failure shows in its exit status.
  child.stdin.on('error', () => {}).end(text)
  const [status] = await once(child, 'exit')
  if (status !== 0) throw new Error('The compositor did not take the text')
}
