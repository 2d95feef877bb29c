// How the command line finds the running application, and how the two authenticate each other. Plain JavaScript that
// uses only Node's own modules, because the command runs it without a build, on whatever Node.js the machine has.
import { createHmac, timingSafeEqual } from 'node:crypto'
import { posix, win32 } from 'node:path'

export const PROTOCOL_VERSION = 1
export const ENDPOINT_FILE = 'cli-endpoint.json'
export const SOCKET_RE = /^cli-[0-9a-f]{32}\.sock$/
const PIPE_RE = /^\\\\\.\\pipe\\velmarch-cli-[0-9a-f]{32}$/
const KEY_RE = /^[0-9a-f]{64}$/

/** @typedef {{ platform: string, env: Record<string, string | undefined>, home: string }} Surroundings */

/**
 * The folder in which the application puts the endpoint file, normalized.
 * @param {Surroundings} where
 * @returns {string}
 */
export function cliRunDir(where) {
  return cliRunDirs(where)[0] ?? where.home
}

/**
 * The folders in which the command looks for it. A job of cron or of a build server lacks the variables with which the
 * application was started.
 * @param {Surroundings & { uid?: number | undefined }} where
 * @returns {string[]}
 */
export function cliRunDirs({ platform, env, home, uid }) {
  const paths = pathsOf(platform)
  /** @param {string | undefined} folder */
  const absolute = (folder) => (folder && paths.isAbsolute(folder) ? folder : undefined)
  const chosen = absolute(env['VELMARCH_CLI_DIR'])
  if (chosen) return [paths.resolve(chosen)]
  if (platform === 'win32')
    return [paths.resolve(absolute(env['LOCALAPPDATA']) ?? paths.join(home, 'AppData', 'Local'), 'Velmarch', 'cli')]
  const ofSession =
    platform === 'darwin' ? [] : [absolute(env['XDG_RUNTIME_DIR']), uid === undefined ? uid : `/run/user/${uid}`]
  const folders = ofSession.flatMap((folder) => (folder ? paths.resolve(folder, 'velmarch') : []))
  return [...new Set([...folders, paths.resolve(home, '.velmarch')])]
}

/**
 * @param {string} text
 * @param {string} dir
 * @param {string} platform
 * @returns {{ endpoint: string, key: Buffer }}
 */
export function parseEndpointFile(text, dir, platform) {
  const { v, endpoint, key } = parseObject(text) ?? {}
  if (v !== PROTOCOL_VERSION || typeof endpoint !== 'string' || typeof key !== 'string' || !KEY_RE.test(key))
    throw new Error('The file that leads to Velmarch cannot be read. Restart Velmarch.')
  const { dirname, basename } = pathsOf(platform)
  const isOurs =
    platform === 'win32' ? PIPE_RE.test(endpoint) : dirname(endpoint) === dir && SOCKET_RE.test(basename(endpoint))
  if (!isOurs) throw new Error('The file that leads to Velmarch is not valid. Restart Velmarch.')
  return { endpoint, key: Buffer.from(key, 'hex') }
}

/**
 * Proves that the server wrote the endpoint file. Checked before it receives a token.
 * @param {Uint8Array} key
 * @param {Uint8Array} nonce
 * @param {string} name
 * @returns {Buffer}
 */
export function serverProof(key, nonce, name) {
  return createHmac('sha256', key).update(nonce).update(name, 'utf8').digest()
}

/**
 * @param {string} line
 * @param {Uint8Array} key
 * @param {Uint8Array} nonce
 * @param {string} endpoint
 * @returns {boolean}
 */
export function proofMatches(line, key, nonce, endpoint) {
  const { proof } = parseObject(line) ?? {}
  if (typeof proof !== 'string' || !KEY_RE.test(proof)) return false
  return timingSafeEqual(Buffer.from(proof, 'hex'), serverProof(key, nonce, endpoint))
}

/** @param {string} platform */
export function pathsOf(platform) {
  return platform === 'win32' ? win32 : posix
}

/**
 * @param {string} text
 * @returns {Record<string, unknown> | undefined}
 */
export function parseObject(text) {
  try {
    const value = JSON.parse(text)
    return typeof value === 'object' && value !== null && !Array.isArray(value) ? value : undefined
  } catch {
    return undefined
  }
}
