import { KEY_INPUT_MAX_BYTES } from '#core-model/files/file-limits'
import type { QuickHop } from '#core-model/connect/session-request'
import { normalizeHostAddress } from '#core-model/hosts/host-address'
import { createLogger } from '#core-model/logger'
import { parseUserHostPort } from '#import/addresses'
import { type LinkedHost, parseLinkedConfig } from '#import/ssh-config/linked'
import { partsOf } from '#import/text'
import type { KeyMaterial } from '#rpc/types'
import type { LinkedConnect, TypedConnect } from '#sessions/connect/ports'
import { LINKED_KEY_PREFIX } from '#sessions/connect/spec'
import { expandHome, readChosenFile } from '../disk/read-chosen.ts'
import { UserConfigFile } from './config-file.ts'
import { loginName } from './login-name.ts'

const DEFAULT_IDENTITIES = ['rsa', 'ecdsa', 'ecdsa_sk', 'ed25519', 'ed25519_sk'].map((type) => `~/.ssh/id_${type}`)
/** Where a command is pasted from says "key.pem", and means the folder that it was downloaded to. */
const KEY_FOLDERS = ['~', '~/.ssh', '~/Downloads']
/** Where an OpenSSH key has its cipher: the length of the name, then the name. */
const CIPHER_OFFSET = 'openssh-key-v1\0'.length
const NO_CIPHER = '\0\0\0\x04none'

const logger = createLogger('ssh-config-link')

/** Connection options from the file that no record can hold. */
export async function linkedConnectOf(host: LinkedHost, home: string): Promise<LinkedConnect> {
  const { proxyCommand, identitiesOnly } = host
  // Never ask for the passphrase of a key that the file does not name.
  const keys = await keysOf(host, home, (privateKey) => !encryptedKey(privateKey))
  return { defaultUsername: loginName(), proxyCommand, identitiesOnly, keys }
}

/**
 * What `ssh` would do with an address, by the person's own configuration, whether it is linked or not. `configName` is a
 * name that the configuration may have for it.
 */
export async function typedConnectOf(
  { address: wanted, configName = wanted }: Pick<QuickHop, 'address' | 'configName'>,
  home: string,
): Promise<TypedConnect> {
  const file = new UserConfigFile(home)
  // For a few names, a thread of its own would take longer than the work.
  const { hosts } = await parseLinkedConfig(file.path, file, [configName, wanted])
  const host = hosts.find((named) => normalizeHostAddress(named.address) === wanted) ?? hosts[1]!
  const { address, user: username, port, proxyJump = '', proxyCommand, identitiesOnly } = host
  const jump = partsOf(proxyJump, ',').map((hop) => {
    const { user = null, host: hopAddress, port: hopPort = null } = parseUserHostPort(hop)
    return { username: user, address: hopAddress, port: hopPort }
  })
  // Its passphrase is asked for only once the server has accepted it.
  const keys = await keysOf(host, home, (privateKey) => !/ENCRYPTED/.test(privateKey))
  return { address, username, port, jump, proxyCommand, identitiesOnly, keys }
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

async function keysOf(
  { alias, identityFiles, certificateFiles }: LinkedHost,
  home: string,
  isWantedUnnamed: (privateKey: string) => boolean,
): Promise<KeyMaterial[]> {
  const areNamed = identityFiles.length > 0
  const keys = []
  for (const path of areNamed ? identityFiles : DEFAULT_IDENTITIES) {
    const key = await readKey(path, certificateFiles, home)
    if (!key && areNamed) logger.warn('an IdentityFile could not be read', { host: alias, path })
    if (key && areNamed) keys.push(key)
    else if (key && isWantedUnnamed(key.privateKey)) keys.push({ ...key, isUsual: true })
  }
  return keys
}

/** Each key has its own certificate beside it, and the core leaves out certificates of other keys. */
async function readKey(path: string, certificates: readonly string[], home: string): Promise<KeyMaterial | undefined> {
  const read = (name: string) => {
    const file = name.replace(/%[du]/g, (token) => (token === '%d' ? home : loginName()))
    return readChosenFile(expandHome(file, home), KEY_INPUT_MAX_BYTES).then(String, () => undefined)
  }
  const privateKey = await read(path)
  if (!privateKey) return undefined
  const found = await Promise.all([`${path}-cert.pub`, ...certificates].map(read))
  const usable = found.filter((text) => text !== undefined)
  return { keyRef: LINKED_KEY_PREFIX + path, privateKey, ...(usable.length > 0 && { certificates: usable }) }
}

function encryptedKey(text: string): boolean {
  if (/Proc-Type:\s*4,ENCRYPTED|-----BEGIN ENCRYPTED PRIVATE KEY-----/.test(text)) return true
  const [, body = ''] = /-----BEGIN OPENSSH PRIVATE KEY-----([^-]*)-----END/.exec(text) ?? []
  const afterMagic = Buffer.from(body, 'base64').toString('latin1', CIPHER_OFFSET)
  return afterMagic.length >= 4 && !afterMagic.startsWith(NO_CIPHER)
}
