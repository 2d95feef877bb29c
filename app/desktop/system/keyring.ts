import type { SecretStorage } from '../desktop-shell.ts'
import type { Bus } from './bus.ts'

/** Sealed bytes are this prefix, a nonce, the AES-256-GCM ciphertext and its tag. */
const MARK = Buffer.from('ks1')
const CIPHER = 'aes-256-gcm'
const KEY_BYTES = 32
const NONCE_BYTES = 12
const TAG_BYTES = 16
const ACCOUNT = 'storage-key'
const PING = {
  destination: 'org.freedesktop.secrets',
  path: '/org/freedesktop/secrets',
  interface: 'org.freedesktop.DBus.Peer',
  member: 'Ping',
}

/** Loaded when first needed, because the browser starts only after all that is imported here. */
const loadCrypto = () => import('node:crypto')

/** One random key in the system's keyring seals everything. */
export class Keyring implements SecretStorage {
  readonly #bus: Bus
  readonly #application: string
  #key: Promise<Buffer> | undefined
  /** Whether somebody who needed the key was told that it is not available. Then the next one asks the person again. */
  #isFailureTold = false

  constructor(bus: Bus, application: string) {
    this.#bus = bus
    this.#application = application
  }

  /** Reports the last attempt: a person who refused to unlock is asked again only after somebody has told them so. */
  async status(): Promise<{ available: boolean; backend?: string }> {
    const backend = process.platform === 'linux' ? 'secret-service' : process.platform
    return (this.#key ?? this.#askForKey()).then(
      () => ({ available: true, backend }),
      () => ({ available: false }),
    )
  }

  async encrypt(text: string): Promise<Uint8Array> {
    const { createCipheriv, randomBytes } = await loadCrypto()
    const nonce = randomBytes(NONCE_BYTES)
    const cipher = createCipheriv(CIPHER, await this.#needKey(), nonce)
    return Buffer.concat([MARK, nonce, cipher.update(text, 'utf8'), cipher.final(), cipher.getAuthTag()])
  }

  async decrypt(sealed: Uint8Array): Promise<string> {
    const start = MARK.length + NONCE_BYTES
    if (sealed.length < start + TAG_BYTES || !MARK.equals(sealed.subarray(0, MARK.length)))
      throw new Error('These bytes were not sealed by the secret storage')
    const { createDecipheriv } = await loadCrypto()
    const cipher = createDecipheriv(CIPHER, await this.#needKey(), sealed.subarray(MARK.length, start))
    cipher.setAuthTag(sealed.subarray(-TAG_BYTES))
    return Buffer.concat([cipher.update(sealed.subarray(start, -TAG_BYTES)), cipher.final()]).toString()
  }

  #needKey(): Promise<Buffer> {
    const key = this.#key && !this.#isFailureTold ? this.#key : this.#askForKey()
    key.catch(() => (this.#isFailureTold = true))
    return key
  }

  #askForKey(): Promise<Buffer> {
    this.#isFailureTold = false
    this.#key = this.#fetchKey().catch((cause: Error) => {
      throw new Error(`The system's keyring is not available: ${cause.message}`, { cause })
    })
    return this.#key
  }

  async #fetchKey(): Promise<Buffer> {
    // The library connects synchronously, and would block this thread for as long as the service does not answer.
    if (process.platform === 'linux') await this.#bus.call(PING)
    const { AsyncEntry } = await import('@napi-rs/keyring')
    // By default it falls back to the kernel's keyring, which a restart empties.
    const entry = new AsyncEntry(this.#application, ACCOUNT, { linux: { store: 'secret-service' } })
    let stored = await entry.getPassword()
    if (!stored) {
      const { randomBytes } = await loadCrypto()
      await entry.setPassword(randomBytes(KEY_BYTES).toString('base64'))
      stored = await entry.getPassword()
    }
    const key = Buffer.from(stored ?? '', 'base64')
    if (key.length !== KEY_BYTES) throw new Error('it holds no usable key')
    return key
  }
}
