import { KEY_INPUT_MAX_BYTES } from '#core-model/files/file-limits'
import { normalizeHostAddress } from '#core-model/hosts/host-address'
import { createLogger } from '#core-model/logger'
import { parseUserHostPort } from '#import/addresses'
import { isPublicKey } from '#import/draft'
import { expandPath } from '#import/ssh-config/lines'
import { type LinkedHost, parseLinkedConfig } from '#import/ssh-config/linked'
import { loginName } from '#import/ssh-config/login-name'
import { partsOf } from '#import/text'
import type { KeyMaterial } from '#rpc/types'
import type { LinkedConnect, TypedConnect, TypedHop } from '#sessions/connect/ports'
import { LINKED_KEY_PREFIX } from '#sessions/connect/spec'
import { expandHome, readChosenFile } from '../disk/read-chosen.ts'
import { UserConfigFile } from './config-file.ts'

const DEFAULT_IDENTITIES = ['rsa', 'ecdsa', 'ecdsa_sk', 'ed25519', 'ed25519_sk'].map((type) => `~/.ssh/id_${type}`)
/** Where a command is pasted from says "key.pem", and means the folder that it was downloaded to. */
const KEY_FOLDERS = ['~', '~/.ssh', '~/Downloads']

const logger = createLogger('ssh-config-link')

/** Connection options from the file that no record can hold. */
export async function linkedConnectOf(host: LinkedHost, home: string): Promise<LinkedConnect> {
  return { defaultUsername: loginName(), proxyCommand: host.proxyCommand, ...(await loginOf(host, home)) }
}

/**
 * What `ssh` would do with an address, by the person's own configuration, whether it is linked or not. `configName` is a
 * name that the configuration may have for it.
 */
export async function typedConnectOf(
  { address: wanted, configName = wanted, username: login, port: ownPort }: TypedHop,
  home: string,
): Promise<TypedConnect> {
  const file = new UserConfigFile(home)
  // For a few names, a thread of its own would take longer than the work.
  const { hosts } = await parseLinkedConfig(file.path, file, [configName, wanted])
  const host = hosts.find((named) => normalizeHostAddress(named.address) === wanted) ?? hosts[1]!
  const { address, user: username, port, proxyJump = '', proxyCommand } = host
  const jump = partsOf(proxyJump, ',').map((hop) => {
    const { user = null, host: hopAddress, port: hopPort = null } = parseUserHostPort(hop)
    return { username: user, address: hopAddress, port: hopPort }
  })
  const loggedIn = { ...host, user: login || username, port: ownPort ?? port }
  return { address, username, port, jump, proxyCommand, ...(await loginOf(loggedIn, home)) }
}

/** Keys that a person has named on a command line, or chosen. Those that cannot be read are left out, as by `ssh`. */
export async function readKeyFiles(paths: readonly string[], home: string): Promise<KeyMaterial[]> {
  const keys = []
  for (const path of paths) {
    const places = /^[~/]/.test(path) ? [path] : KEY_FOLDERS.map((folder) => `${folder}/${path}`)
    for (const place of places) {
      const key = await readKey(place, [], home)
      if (key) keys.push(key)
      if (key) break
    }
  }
  return keys
}

async function loginOf(host: LinkedHost, home: string): Promise<LinkedConnect> {
  const { alias, address, user, port, identityFiles, certificateFiles, identityAgent } = host
  const { identitiesOnly, legacyAlgorithms } = host
  const expand = (path: string) => expandPath(path, alias, { user, host: address, port })
  const areNamed = identityFiles.length > 0
  const certificates = certificateFiles.map(expand)
  const keys = []
  for (const path of areNamed ? identityFiles.map(expand) : DEFAULT_IDENTITIES) {
    const key = await readKey(path, certificates, home)
    if (!key && areNamed) logger.warn('an IdentityFile could not be read', { host: alias, path })
    if (key && areNamed) keys.push(key)
    // A passphrase is asked for only once the server has accepted the key.
    else if (key && (key.publicKey || !/ENCRYPTED/.test(key.privateKey))) keys.push({ ...key, isUsual: true })
  }
  const agentPath = identityAgent && agentPathOf(expand(identityAgent), home)
  return { keys, identitiesOnly, agentPath, legacyAlgorithms }
}

/** Null if no agent is to be asked. */
function agentPathOf(identityAgent: string, home: string): string | null | undefined {
  if (/^none$/i.test(identityAgent)) return null
  // "SSH_AUTH_SOCK" needs no dollar sign.
  const [, variable] = /^\$?(\w+)$/.exec(identityAgent) ?? []
  return variable ? process.env[variable] : expandHome(identityAgent, home)
}

/** Each key has its own certificate beside it, and the core leaves out certificates of other keys. */
async function readKey(path: string, certificates: readonly string[], home: string): Promise<KeyMaterial | undefined> {
  const read = (file: string) =>
    readChosenFile(expandHome(file, home), KEY_INPUT_MAX_BYTES).then(String, () => undefined)
  const text = await read(path)
  const isPublic = text !== undefined && isPublicKey(text)
  const publicKey = isPublic ? text : await read(`${path}.pub`)
  const privateKey = isPublic ? '' : (text ?? '')
  if (!privateKey && !publicKey) return undefined
  const found = await Promise.all([`${path}-cert.pub`, ...certificates].map(read))
  const usable = found.filter((certificate) => certificate !== undefined)
  return {
    keyRef: LINKED_KEY_PREFIX + path,
    privateKey,
    ...(publicKey && { publicKey }),
    ...(usable.length > 0 && { certificates: usable }),
  }
}
