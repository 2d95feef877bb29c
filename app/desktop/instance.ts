import { once } from 'node:events'
import { mkdir, rm, stat } from 'node:fs/promises'
import { type Socket, connect, createServer } from 'node:net'
import { join } from 'node:path'
import { setTimeout as delay } from 'node:timers/promises'

/** The lock is held for milliseconds. An older one was left by a process that died. */
const LOCK_LIFE_MS = 5000
/** Enough to close a large profile. A person who waits for a window starts the program again after about as long. */
const ANSWER_MS = 15_000

interface Running {
  onSecond: (argv: string[]) => void
  /** An instance that ends keeps later ones waiting: they start when it is gone. */
  isEnding: () => boolean
}

/**
 * Makes this process the only instance for a folder. The first one listens on a socket in it; each later one sends it
 * its arguments and gets false. Fails with the code "NO_ANSWER" if the first one neither answers nor ends.
 */
export async function claimInstance(folder: string, argv: string[], running: Running): Promise<boolean> {
  await mkdir(folder, { recursive: true, mode: 0o700 })
  const address =
    process.platform === 'win32' ? `\\\\.\\pipe\\${folder.replaceAll(/[\\/:]/g, '-')}` : join(folder, 'instance')
  const lock = `${address}.lock`
  for (;;) {
    if (await handOver(address, argv)) return false
    try {
      await mkdir(lock)
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== 'EEXIST') throw error
      if (await isAbandoned(lock)) await rm(lock, { recursive: true, force: true })
      await delay(20)
      continue
    }
    try {
      if (await handOver(address, argv)) return false
      await rm(address, { force: true })
      await listen(address, running)
      return true
    } finally {
      await rm(lock, { recursive: true, force: true })
    }
  }
}

async function isAbandoned(lock: string): Promise<boolean> {
  const entry = await stat(lock).catch(() => null)
  return entry !== null && Math.abs(Date.now() - entry.mtimeMs) > LOCK_LIFE_MS
}

/** Returns false once nobody listens there. */
function handOver(address: string, argv: string[]): Promise<boolean> {
  return new Promise((resolve, reject) => {
    const socket = connect(address, () => socket.end(JSON.stringify(argv)))
    socket.on('data', () => resolve(true))
    socket.on('error', () => resolve(false))
    socket.on('close', () => resolve(false))
    socket.setTimeout(ANSWER_MS, () => {
      reject(Object.assign(new Error('The running instance does not answer'), { code: 'NO_ANSWER' }))
      socket.destroy()
    })
  })
}

async function listen(address: string, running: Running): Promise<void> {
  const server = createServer({ allowHalfOpen: true }, (socket) => void receive(socket, running))
  await new Promise<void>((resolve, reject) => server.once('error', reject).listen(address, resolve))
  server.unref()
}

async function receive(socket: Socket, { onSecond, isEnding }: Running): Promise<void> {
  // The caller may give up at any moment.
  socket.on('error', () => {})
  try {
    const chunks: Buffer[] = []
    // The default iterator would destroy the socket before the answer is written.
    for await (const chunk of socket.iterator({ destroyOnReturn: false })) chunks.push(chunk as Buffer)
    const argv: unknown = JSON.parse(Buffer.concat(chunks).toString())
    if (isEnding()) return
    await once(socket.end('taken'), 'finish')
    if (Array.isArray(argv)) onSecond(argv.map(String))
  } catch {
    // The caller has gone, or is not one of our instances.
    socket.destroy()
  }
}
