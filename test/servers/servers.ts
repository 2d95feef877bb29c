import { type ChildProcess, spawn } from 'node:child_process'
import { randomInt } from 'node:crypto'
import { once } from 'node:events'
import { type AddressInfo, connect, createServer, type Socket } from 'node:net'
import { pipeline } from 'node:stream'
import { setTimeout as delay } from 'node:timers/promises'

/**
 * A free port. Systems give higher ones to whoever asks for any, so that one of them could be taken before it is used,
 * or while its server is restarted.
 */
export async function freePort(): Promise<number> {
  for (;;) {
    const port = randomInt(11_000, 32_000)
    const server = createServer().listen(port, '127.0.0.1')
    const isFree = await once(server, 'listening').then(
      () => true,
      () => false,
    )
    if (isFree) {
      await once(server.close(), 'close')
      return port
    }
  }
}

export interface ServerProgram {
  port: number
  process: ChildProcess
  stop: () => Promise<void>
}

/** Starts a program that listens on a local port, and waits until it does. */
export async function startServer(
  program: string,
  args: (port: number) => readonly string[],
  fixedPort?: number,
): Promise<ServerProgram> {
  const port = fixedPort ?? (await freePort())
  const child = spawn(program, args(port), { stdio: ['ignore', 'ignore', 'pipe'] })
  const closed = new Promise<void>((resolve) => child.once('close', () => resolve()))
  let complaint = ''
  child.stderr.on('data', (chunk) => (complaint += String(chunk)))
  child.once('error', (error) => (complaint = error.message))
  while (!(await accepts(port))) {
    if (child.exitCode !== null || child.pid === undefined) throw new Error(`${program} did not start: ${complaint}`)
    await delay(20)
  }
  return {
    port,
    process: child,
    async stop() {
      child.kill()
      await closed
    },
  }
}

export interface SlowLine {
  port: number
  /** Removes the limit of the speed. */
  open: () => void
  /** Existing connections silently lose all further bytes. New ones work. */
  stall: () => void
  stop: () => void
}

/** A connection to a local port with limited speed, in bytes a second for each direction. */
export async function startSlowLine(to: number, bytesPerSecond: number): Promise<SlowLine> {
  let msPerByte = 1000 / bytesPerSecond
  let stalls = 0
  const slowly = async function* (chunks: AsyncIterable<Buffer>): AsyncIterable<Buffer> {
    const stallsBefore = stalls
    for await (const chunk of chunks) {
      if (msPerByte > 0) await delay(chunk.length * msPerByte)
      if (stalls === stallsBefore) yield chunk
    }
  }
  // If either side closes or fails, so does the other.
  const server = createServer({ noDelay: true }, (near) =>
    pipeline(near, slowly, connect({ port: to, host: '127.0.0.1', noDelay: true }), slowly, near, () => {}),
  )
  await once(server.listen(0, '127.0.0.1'), 'listening')
  const { port } = server.address() as AddressInfo
  return { port, open: () => (msPerByte = 0), stall: () => stalls++, stop: () => server.close() }
}

/** A connection to a local port with full speed but this round-trip time. */
export async function startFarLine(to: number, roundTripMs: number): Promise<{ port: number; stop: () => void }> {
  const carry = (from: Socket, into: Socket): void => {
    const later = (act: () => void): void => void setTimeout(act, roundTripMs / 2)
    from.on('data', (chunk) => later(() => into.write(chunk)))
    from.on('end', () => later(() => into.end()))
    from.on('error', () => later(() => into.destroy()))
  }
  const server = createServer({ noDelay: true, allowHalfOpen: true }, (near) => {
    const far = connect({ port: to, host: '127.0.0.1', noDelay: true, allowHalfOpen: true })
    carry(near, far)
    carry(far, near)
  })
  await once(server.listen(0, '127.0.0.1'), 'listening')
  return { port: (server.address() as AddressInfo).port, stop: () => server.close() }
}

export function accepts(port: number): Promise<boolean> {
  return new Promise((resolve) => {
    const socket = connect(port, '127.0.0.1')
    socket.once('connect', () => resolve(true)).once('error', () => resolve(false))
    socket.once('connect', () => socket.destroy())
  })
}
