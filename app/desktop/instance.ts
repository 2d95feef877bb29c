import { mkdir, rm, rmdir } from 'node:fs/promises'
import { type Socket, connect, createServer } from 'node:net'
import { join } from 'node:path'
import { setTimeout as delay } from 'node:timers/promises'

/**
 * Makes this process the only one for a folder. The first listens on a socket in it; every later one hands its arguments
 * over and gets false.
 */
export async function claimInstance(
  folder: string,
  argv: string[],
  onSecond: (argv: string[]) => void,
): Promise<boolean> {
  await mkdir(folder, { recursive: true, mode: 0o700 })
  const address =
    process.platform === 'win32' ? `\\\\.\\pipe\\${folder.replaceAll(/[\\/:]/g, '-')}` : join(folder, 'instance')
  const lock = `${address}.lock`
  for (let attempt = 0; ; attempt++) {
    if (await handOver(address, argv)) return false
    try {
      await mkdir(lock)
    } catch {
      // Someone else is at the next lines. A lock that stays belongs to a process that died there.
      if (attempt > 50) await rm(lock, { recursive: true, force: true })
      await delay(20)
      continue
    }
    try {
      if (await handOver(address, argv)) return false
      await rm(address, { force: true })
      await listen(address, onSecond)
      return true
    } finally {
      await rmdir(lock)
    }
  }
}

function handOver(address: string, argv: string[]): Promise<boolean> {
  return new Promise((resolve) => {
    const socket = connect(address, () => socket.end(JSON.stringify(argv)))
    socket.on('data', () => resolve(true))
    socket.on('error', () => resolve(false))
    socket.on('close', () => resolve(false))
  })
}

async function listen(address: string, onSecond: (argv: string[]) => void): Promise<void> {
  const server = createServer({ allowHalfOpen: true }, (socket) => void receive(socket, onSecond))
  await new Promise<void>((resolve, reject) => server.once('error', reject).listen(address, resolve))
  server.unref()
}

async function receive(socket: Socket, onSecond: (argv: string[]) => void): Promise<void> {
  try {
    const chunks: Buffer[] = []
    for await (const chunk of socket) chunks.push(chunk as Buffer)
    const argv: unknown = JSON.parse(Buffer.concat(chunks).toString())
    socket.end('taken')
    if (Array.isArray(argv)) onSecond(argv.map(String))
  } catch {
    // A caller that went away or talks nonsense is none of ours.
    socket.destroy()
  }
}
