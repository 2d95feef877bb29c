import { KEY_INPUT_MAX_BYTES } from '#core-model/files/file-limits'
import { createLogger } from '#core-model/logger'
import type { LinkedHost } from '#import/ssh-config/linked'
import type { LinkedConnect } from '#sessions/connect/ports'
import { LINKED_KEY_PREFIX } from '#sessions/connect/spec'
import { expandHome, readChosenFile } from '../disk/read-chosen.ts'
import { loginName } from './login-name.ts'

const DEFAULT_IDENTITIES = ['rsa', 'ecdsa', 'ecdsa_sk', 'ed25519', 'ed25519_sk'].map((type) => `~/.ssh/id_${type}`)
/** Where an OpenSSH key has its cipher: the length of the name, then the name. */
const CIPHER_OFFSET = 'openssh-key-v1\0'.length
const NO_CIPHER = '\0\0\0\x04none'

const logger = createLogger('ssh-config-link')

/** Connection options from the file that no record can hold. A host without a block of its own has none. */
export async function linkedConnectOf(host: LinkedHost | undefined, home: string): Promise<LinkedConnect> {
  const defaultUsername = loginName()
  if (!host) return { defaultUsername }
  const { alias, identityFiles, proxyCommand, identitiesOnly } = host
  const areNamed = identityFiles.length > 0
  const keys = []
  for (const path of areNamed ? identityFiles : DEFAULT_IDENTITIES) {
    const file = path.replace(/%[du]/g, (token) => (token === '%d' ? home : defaultUsername))
    const privateKey = await readChosenFile(expandHome(file, home), { maxBytes: KEY_INPUT_MAX_BYTES }).then(
      String,
      () => undefined,
    )
    if (!privateKey && areNamed) logger.warn('an IdentityFile could not be read', { host: alias, path })
    // Never ask for the passphrase of a key that the file does not name.
    if (privateKey && (areNamed || !encryptedKey(privateKey)))
      keys.push({ keyRef: LINKED_KEY_PREFIX + path, privateKey })
  }
  return { defaultUsername, proxyCommand, identitiesOnly, keys }
}

function encryptedKey(text: string): boolean {
  if (/Proc-Type:\s*4,ENCRYPTED|-----BEGIN ENCRYPTED PRIVATE KEY-----/.test(text)) return true
  const [, body = ''] = /-----BEGIN OPENSSH PRIVATE KEY-----([^-]*)-----END/.exec(text) ?? []
  const afterMagic = Buffer.from(body, 'base64').toString('latin1', CIPHER_OFFSET)
  return afterMagic.length >= 4 && !afterMagic.startsWith(NO_CIPHER)
}
