import { execFile, spawn } from 'node:child_process'
import { once } from 'node:events'
import type { Readable } from 'node:stream'
import { setTimeout as delay } from 'node:timers/promises'
import { promisify } from 'node:util'
import { setEnvironment } from './environment.ts'

/**
 * Starts a separate display with a window manager, which this process uses until `end`. It has no session bus, so that
 * tests cannot reach the keyring of the person who runs them.
 */
export async function startDisplay(): Promise<{ end(): Promise<void> }> {
  const server = spawn('Xvfb', ['-displayfd', '3', '-screen', '0', '1280x800x24', '-nolisten', 'tcp', '-noreset'], {
    stdio: ['ignore', 'ignore', 'ignore', 'pipe'],
  })
  const [number] = (await once(server.stdio[3] as Readable, 'data')) as [Buffer]
  const restore = setEnvironment({ DISPLAY: `:${number.toString().trim()}`, DBUS_SESSION_BUS_ADDRESS: 'disabled:' })
  const manager = spawn('openbox', { stdio: 'ignore' })
  while (manager.exitCode === null && !(await isManaged())) await delay(20)
  return {
    async end() {
      const ended = once(server, 'exit')
      manager.kill()
      server.kill()
      await ended
      restore()
    },
  }
}

async function isManaged(): Promise<boolean> {
  const { stdout } = await promisify(execFile)('xprop', ['-root', '_NET_WORKAREA'])
  return stdout.includes('=')
}
