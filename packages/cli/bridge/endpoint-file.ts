import { randomBytes, timingSafeEqual } from 'node:crypto'
import { mkdir, readdir, readFile, rename, rm, writeFile } from 'node:fs/promises'
import { connect } from 'node:net'
import { join } from 'node:path'
import { ENDPOINT_FILE, parseEndpointFile, PROTOCOL_VERSION, proofMatches, SOCKET_RE } from '../link/endpoint.js'
import { closeToOthers, entryAt, isOwnedByOther } from './private-folder.ts'

export { cliRunDir } from '../link/endpoint.js'

export type Endpoint = ReturnType<typeof parseEndpointFile>

/** A server that does not respond within this time counts as gone. */
const PROOF_TIMEOUT_MS = 1000
const SOCKET_TIMEOUT_MS = 500

/** Creates the run folder if needed. Throws if somebody else could have created it. */
export async function privateRunDir(dir: string): Promise<void> {
  await mkdir(dir, { recursive: true, mode: 0o700 })
  const entry = await entryAt(dir)
  if (entry?.isSymbolicLink())
    throw new Error(`${dir} is a symbolic link, so the socket for velmarch-cli cannot be there`)
  if (!entry?.isDirectory()) throw new Error(`${dir} is not a folder`)
  if (isOwnedByOther(entry))
    throw new Error(`${dir} is owned by another user, so the socket for velmarch-cli cannot be there`)
  await closeToOthers(dir, entry)
}

export async function writeEndpointFile(dir: string, { endpoint, key }: Endpoint): Promise<void> {
  const temporary = join(dir, `.${ENDPOINT_FILE}.${randomBytes(8).toString('hex')}`)
  const content = JSON.stringify({ v: PROTOCOL_VERSION, endpoint, key: key.toString('hex') })
  await writeFile(temporary, `${content}\n`, { mode: 0o600, flag: 'wx' })
  await rename(temporary, join(dir, ENDPOINT_FILE))
}

/** Undefined if the file is missing, damaged or a link. */
export async function readEndpointFile(dir: string, platform: string): Promise<Endpoint | undefined> {
  try {
    const file = join(dir, ENDPOINT_FILE)
    const entry = await entryAt(file)
    return entry?.isFile() ? parseEndpointFile(await readFile(file, 'utf8'), dir, platform) : undefined
  } catch {
    return undefined
  }
}

/** Keeps a file that another instance has written meanwhile. */
export async function removeEndpointFile(dir: string, platform: string, key: Buffer): Promise<void> {
  const found = await readEndpointFile(dir, platform)
  if (found && timingSafeEqual(found.key, key)) await rm(join(dir, ENDPOINT_FILE), { force: true })
}

/** Whether the server at the endpoint is the one that wrote the endpoint file. */
export function verifyEndpoint({ endpoint, key }: Endpoint, timeoutMs = PROOF_TIMEOUT_MS): Promise<boolean> {
  const nonce = randomBytes(32)
  return new Promise((resolve) => {
    const socket = connect(endpoint, () =>
      socket.write(`${JSON.stringify({ v: PROTOCOL_VERSION, hello: nonce.toString('hex') })}\n`),
    )
    const end = (answer: boolean) => {
      resolve(answer)
      socket.destroy()
    }
    let text = ''
    socket.setEncoding('utf8').setTimeout(timeoutMs, () => end(false))
    socket.on('data', (piece: string) => {
      text += piece
      const [line, ...rest] = text.split('\n')
      if (rest.length > 0) end(proofMatches(line ?? '', key, nonce, endpoint))
    })
    socket.on('error', () => end(false)).on('close', () => end(false))
  })
}

/**
 * Removes sockets of killed instances. A socket that responds, or does not refuse connections, belongs to a running
 * one.
 */
export async function removeStaleSockets(dir: string): Promise<void> {
  const names = (await readdir(dir)).filter((name) => SOCKET_RE.test(name))
  await Promise.all(
    names.map(async (name) => {
      const path = join(dir, name)
      if ((await entryAt(path))?.isSocket() && (await refuses(path))) await rm(path, { force: true }).catch(() => {})
    }),
  )
}

function refuses(path: string): Promise<boolean> {
  return new Promise((resolve) => {
    const socket = connect(path)
    const end = (answer: boolean) => {
      resolve(answer)
      socket.destroy()
    }
    socket.setTimeout(SOCKET_TIMEOUT_MS, () => end(false))
    socket.on('connect', () => end(false)).on('error', () => end(true))
  })
}
