import { spawn } from 'node:child_process'
import { once } from 'node:events'
import type { Readable } from 'node:stream'

/** A screen of its own with a window manager, set as this process's display until `end`. */
export async function startDisplay(): Promise<{ end(): Promise<void> }> {
  const before = process.env['DISPLAY']
  const server = spawn('Xvfb', ['-displayfd', '3', '-screen', '0', '1280x800x24', '-nolisten', 'tcp'], {
    stdio: ['ignore', 'ignore', 'ignore', 'pipe'],
  })
  const [number] = (await once(server.stdio[3] as Readable, 'data')) as [Buffer]
  process.env['DISPLAY'] = `:${number.toString().trim()}`
  const manager = spawn('openbox', { stdio: 'ignore' })
  return {
    async end() {
      const ended = once(server, 'exit')
      manager.kill()
      server.kill()
      await ended
      if (before === undefined) delete process.env['DISPLAY']
      else process.env['DISPLAY'] = before
    },
  }
}
