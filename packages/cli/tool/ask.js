import { randomBytes } from 'node:crypto'
import { lstatSync, readFileSync } from 'node:fs'
import { once } from 'node:events'
import { connect } from 'node:net'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { cliRunDirs, ENDPOINT_FILE, parseEndpointFile, PROTOCOL_VERSION, proofMatches } from '../link/endpoint.js'
import { FAILED, Failure, messageOf, NOT_ANSWERED, WRONG_USAGE } from './failure.js'

const PROOF_TIMEOUT_MS = 5000
/** The codes of the errors for a missing file or socket, and for a socket that a killed application has left. */
const NOBODY_THERE = new Set(['ENOENT', 'ECONNREFUSED'])

/**
 * The exit status for each error code; all others exit with `FAILED`. With `NOT_ANSWERED`, the same command may succeed
 * later.
 * @type {Record<string, number>}
 */
const STATUS = {
  BAD_REQUEST: WRONG_USAGE,
  LOCKED: NOT_ANSWERED,
  UNAUTHORIZED: NOT_ANSWERED,
  EXPIRED: NOT_ANSWERED,
}

/**
 * Sends a request to the running application. The token is sent only to the server that wrote the endpoint file.
 * @param {string} token
 * @param {string} op
 * @param {Record<string, unknown>} args
 * @returns {Promise<any>}
 */
export async function ask(token, op, args) {
  const { endpoint, key, socket } = await findApplication()
  const nonce = randomBytes(32)
  socket.setEncoding('utf8')
  socket.write(line({ v: PROTOCOL_VERSION, hello: nonce.toString('hex') }))
  socket.setTimeout(PROOF_TIMEOUT_MS, () => socket.destroy(new Failure(NOT_ANSWERED, 'Velmarch is not responding.')))

  let isProved = false
  let text = ''
  try {
    for await (const piece of socket) {
      text += piece
      const end = isProved ? -1 : text.indexOf('\n')
      if (end < 0) continue
      if (!proofMatches(text.slice(0, end), key, nonce, endpoint))
        throw new Failure(NOT_ANSWERED, 'Another program answered in place of Velmarch. Restart Velmarch.')
      isProved = true
      text = text.slice(end + 1)
      // No timeout for the operation itself.
      socket.setTimeout(0)
      socket.write(line({ v: PROTOCOL_VERSION, token, op, args }))
    }
  } catch (error) {
    if (error instanceof Failure) throw error
    // The connection has broken. What has come is no whole answer.
  }
  if (!isProved) throw new Failure(NOT_ANSWERED, 'Velmarch is busy or quitting. Nothing was done: try again.')
  return resultOf(text)
}

/** Connects to the first application that listens. */
async function findApplication() {
  const { platform, env } = process
  let problem = 'Velmarch is not running. Start it and try again.'
  for (const dir of cliRunDirs({ platform, env, home: homedir(), uid: process.getuid?.() }))
    try {
      const file = join(dir, ENDPOINT_FILE)
      assertPrivate(dir)
      assertPrivate(file)
      const found = parseEndpointFile(readFileSync(file, 'utf8'), dir, platform)
      const socket = connect(found.endpoint)
      await once(socket, 'connect')
      return { ...found, socket }
    } catch (error) {
      const isMissing = error instanceof Error && 'code' in error && NOBODY_THERE.has(String(error.code))
      if (!isMissing) problem = messageOf(error)
    }
  throw new Failure(NOT_ANSWERED, problem)
}

/**
 * Refuses a file that other users can write: they could enter a server of their own.
 * @param {string} path
 */
function assertPrivate(path) {
  const { uid, mode } = lstatSync(path)
  if (process.getuid && (uid !== process.getuid() || mode & 0o022))
    throw new Error(`Other users can change ${path}, so it cannot be trusted`)
}

/** @param {string} text */
function resultOf(text) {
  /** @type {{ ok: boolean, result?: unknown, error?: { code: string, message: string } }} */
  let answer
  try {
    answer = JSON.parse(text)
  } catch {
    // Not `NOT_ANSWERED`, after which scripts repeat the command.
    throw new Failure(FAILED, 'Velmarch quit before it answered. The command may still have been carried out.')
  }
  if (answer.ok) return answer.result
  const { code, message } = answer.error ?? { code: 'FAILED', message: 'The command failed' }
  throw new Failure(STATUS[code] ?? FAILED, message)
}

/** @param {object} message */
function line(message) {
  return `${JSON.stringify(message)}\n`
}
