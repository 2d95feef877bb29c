/*
 * Listens on a Unix socket or a Windows pipe with a random name, and serves one request per
 * connection. Starting has a fixed order: the folder is made private, a running instance is looked
 * for, stale sockets are removed, the new one is opened, and the endpoint file that leads commands
 * to it is written last. On a connection, the first line is a hello that is answered with a proof
 * made from the key, and the second a request that is answered by the ports. A shared set of open
 * sockets lets closing the server end them all.
 */
import { randomBytes } from 'node:crypto'
import { once } from 'node:events'
import { chmod, rm } from 'node:fs/promises'
import { createServer, type Server, type Socket } from 'node:net'
import { join } from 'node:path'
import { PROTOCOL_VERSION, serverProof } from '../link/endpoint.js'
import {
  type Endpoint,
  privateRunDir,
  verifyEndpoint,
  readEndpointFile,
  removeEndpointFile,
  removeStaleSockets,
  writeEndpointFile,
} from './endpoint-file.ts'
import { entryAt } from './private-folder.ts'
import { answerRequest, type CliPorts, readHello, refusal } from './request.ts'

/** The maximum length of a line. */
const MAX_REQUEST_BYTES = 65_536
/** How much of an oversized line is read and dropped, so that a command that is still writing gets the error. */
const MAX_DISCARD = 4 * MAX_REQUEST_BYTES
/** In characters. Only the output of many hosts can get this long, and it is truncated to fit. */
export const MAX_RESPONSE = 33_554_432
const MAX_CONNECTIONS = 16
const NAME_TRIES = 8
const REQUEST_TIMEOUT_MS = 5000

export interface CliServerOptions extends CliPorts {
  dir: string
  platform?: string
  requestTimeoutMs?: number
}

export type CliServer = ReturnType<typeof createCliServer>

/** The private endpoint through which commands of this user reach the application. */
export function createCliServer(options: CliServerOptions) {
  const { dir, platform = process.platform } = options
  const connections = new Set<Socket>()
  // `listener` and `own` are set and cleared together. `close` does nothing unless both are there.
  let listener: Server | undefined
  let own: Endpoint | undefined

  return {
    /** Null while it is not listening. */
    get endpoint(): string | null {
      return own?.endpoint ?? null
    },

    async listen(): Promise<void> {
      await privateRunDir(dir)
      const found = await readEndpointFile(dir, platform)
      // A file left by a killed instance does not pass this check, so it does not prevent a start.
      if (found && (await verifyEndpoint(found)))
        throw new Error('Another Velmarch is already running, and velmarch-cli uses that one')
      if (platform !== 'win32') await removeStaleSockets(dir)
      const key = randomBytes(32)
      // Only a taken name leads to another try, with a new random id. Other errors of `listenOn`
      // end the loop by throwing.
      for (let tries = 0; tries < NAME_TRIES && !listener; tries++) {
        const id = `cli-${randomBytes(16).toString('hex')}`
        const endpoint = platform === 'win32' ? `\\\\.\\pipe\\velmarch-${id}` : join(dir, `${id}.sock`)
        assertFits(endpoint, platform)
        listener = await listenOn(endpoint, (socket) => serve(socket, { endpoint, key }, options, connections))
        if (listener) own = { endpoint, key }
      }
      if (!own) throw new Error('No free name for the socket of velmarch-cli')
      // The mode of a new socket depends on the umask, so it is set before the endpoint file
      // announces the socket. A Windows pipe has no such mode.
      if (platform !== 'win32') await chmod(own.endpoint, 0o600)
      await writeEndpointFile(dir, own)
    },

    async close(): Promise<void> {
      const [server, left] = [listener, own]
      // Cleared before the first `await`, so a second call returns early and `endpoint` is null at
      // once.
      listener = own = undefined
      if (!server || !left) return
      // A server only emits "close" when its connections have ended, so open ones would delay the
      // next step.
      for (const socket of connections) socket.destroy()
      await once(server.close(), 'close')
      // Node usually removes the socket itself on closing. The check keeps an entry of another
      // kind at this path from being deleted.
      if (platform !== 'win32' && (await entryAt(left.endpoint))?.isSocket()) await rm(left.endpoint, { force: true })
      await removeEndpointFile(dir, platform, left.key)
    },
  }
}

/** Undefined if the name is taken. */
async function listenOn(endpoint: string, onConnection: (socket: Socket) => void): Promise<Server | undefined> {
  const server = createServer(onConnection)
  server.maxConnections = MAX_CONNECTIONS
  try {
    // `once` rejects if the server emits "error" first, which brings a taken name to the `catch`.
    await once(server.listen(endpoint), 'listening')
    return server
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'EADDRINUSE') return undefined
    throw error
  }
}

/** Reads a hello and one request, a line each, and sends one response. */
function serve(socket: Socket, { endpoint, key }: Endpoint, options: CliServerOptions, open: Set<Socket>): void {
  const gone = new AbortController()
  let hasProved = false
  let isDone = false
  let pending = Buffer.alloc(0)
  let dropped = 0

  // Used twice: as the deadline for the hello and the request together, which new data does not
  // extend, and later for the command to close its side. `finish` stops the first timer, so a
  // running operation has no time limit here.
  const endSoon = () => setTimeout(() => socket.destroy(), options.requestTimeoutMs ?? REQUEST_TIMEOUT_MS)
  let timer = endSoon()
  const finish = () => {
    isDone = true
    clearTimeout(timer)
  }
  const send = (answer: string) => {
    const tooLarge = () => JSON.stringify(refusal('FAILED', 'The answer is too large to send'))
    // The command may have disconnected while its operation was running.
    if (!socket.writable) return
    socket.end(`${answer.length > MAX_RESPONSE ? tooLarge() : answer}\n`, () => {
      // A connection that stays open after its response would block others.
      if (!socket.destroyed) timer = endSoon()
    })
  }
  const refuse = (message: string) => {
    finish()
    send(JSON.stringify(refusal('BAD_REQUEST', message)))
  }
  const take = (line: string) => {
    // The first line of a connection is the hello, and the second the request. `finish` comes
    // before the answer is ready, so that later data is ignored.
    if (hasProved) {
      finish()
      return void answerRequest(line, options, gone.signal).then(send)
    }
    const nonce = readHello(line)
    if (!nonce) return refuse('velmarch-cli does not match the running Velmarch. After an update, restart Velmarch.')
    const proof = serverProof(key, nonce, endpoint).toString('hex')
    socket.write(`${JSON.stringify({ v: PROTOCOL_VERSION, proof })}\n`)
    hasProved = true
  }

  open.add(socket)
  socket.on('data', (piece: Buffer) => {
    if (isDone) return
    pending = Buffer.concat([pending, piece])
    // A piece may hold both lines, or only part of one. The loop stops at `isDone`, so nothing
    // after the request is read.
    for (let end = pending.indexOf('\n'); end >= 0 && !isDone; end = pending.indexOf('\n')) {
      // `dropped` counts the bytes of this line that are already gone. After 70,000 dropped bytes,
      // a line break at position 0 still gives 70,000, and the line is refused.
      if (dropped + end > MAX_REQUEST_BYTES) return refuse('The request is too large')
      // Decodes a whole line at once, since a character may be split between two pieces.
      const line = pending.toString('utf8', 0, end)
      pending = pending.subarray(end + 1)
      take(line)
    }
    // Frees the memory of a line that is already too long, but waits with the error until its end,
    // or until `MAX_DISCARD` is exceeded.
    if (dropped + pending.length > MAX_REQUEST_BYTES) {
      dropped += pending.length
      pending = Buffer.alloc(0)
    }
    if (dropped > MAX_DISCARD && !isDone) refuse('The request is too large')
  })
  // "close" follows.
  socket.on('error', () => {})
  // Also follows a normal end, so the signal aborts after each connection, when the operation may
  // be long done.
  socket.once('close', () => {
    finish()
    open.delete(socket)
    gone.abort()
  })
}

/** The system silently truncates a path that is too long, and would listen elsewhere. */
function assertFits(path: string, platform: string): void {
  const longest = platform === 'linux' ? 107 : 103
  // Counted in bytes, because a character such as ü takes two.
  if (platform !== 'win32' && Buffer.byteLength(path) > longest)
    throw new Error(`The path of the socket for velmarch-cli is too long for this system: ${path}`)
}
