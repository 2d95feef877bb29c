import { readFile } from 'node:fs/promises'
import { fromB64U, toB64U } from '#core-model/bytes'
import { internalError, messageOf, unlessMissing } from '#core-model/errors'
import { TaskQueue } from '#core-model/task-queue'
import { isRecord } from '#crypto/envelope'
import type { SecretStore } from '#store/store'
import type { DesktopShell } from '../../desktop/desktop-shell.ts'
import { writeWhole } from '../disk/write-whole.ts'
import { isPassphraseFile } from './passphrase-sealer.ts'

/** What the secrets file is encrypted with: the system's secret storage or, where there is none, a passphrase. */
export type SecretMode = 'safe-storage' | 'passphrase'
export type SafeStorage = Pick<DesktopShell['secrets'], 'encrypt' | 'decrypt'>

type Seal = (text: string) => Uint8Array | Promise<Uint8Array>

/** Null when there is no file. */
export async function readSecretsFile(path: string): Promise<Uint8Array | null> {
  return (await unlessMissing(readFile(path))) ?? null
}

/** An existing file keeps its mode, whatever the system offers now. */
export function detectSecretMode(existing: Uint8Array | null, isSafeStorageAvailable: boolean): SecretMode {
  return (existing ? isPassphraseFile(existing) : !isSafeStorageAvailable) ? 'passphrase' : 'safe-storage'
}

export async function openSafeStorageSecrets(path: string, existing: Uint8Array | null, safe: SafeStorage) {
  const seal: Seal = (text) => safe.encrypt(text)
  if (!existing) return new FileSecretStore(path, seal)
  const text = await safe.decrypt(existing).catch((error: unknown) => {
    const message = 'The OS keychain could not decrypt secrets.bin'
    throw internalError('SECRET_STORE_UNAVAILABLE', message, { cause: messageOf(error) })
  })
  return new FileSecretStore(path, seal, text)
}

/** The named secrets of a profile, among them the only key of its database. Each change writes the whole file. */
export class FileSecretStore implements SecretStore {
  readonly #path: string
  readonly #secrets: Map<string, Uint8Array>
  readonly #writes = new TaskQueue()
  #seal: Seal

  /** `text` is the decrypted content of the file. */
  constructor(path: string, seal: Seal, text = '{}') {
    this.#path = path
    this.#seal = seal
    this.#secrets = decodeMap(text)
  }

  async get(name: string): Promise<Uint8Array | null> {
    return this.#secrets.get(name)?.slice() ?? null
  }

  set(name: string, bytes: Uint8Array): Promise<void> {
    this.#secrets.set(name, Uint8Array.from(bytes))
    return this.persist()
  }

  delete(name: string): Promise<void> {
    this.#secrets.delete(name)
    return this.persist()
  }

  /** After a failure the old seal stays in use. */
  reseal(seal: Seal): Promise<void> {
    return this.#writes.run(async () => {
      await this.#write(seal)
      this.#seal = seal
    })
  }

  persist(): Promise<void> {
    return this.#writes.run(() => this.#write(this.#seal))
  }

  async #write(seal: Seal): Promise<void> {
    await writeWhole(this.#path, await seal(encodeMap(this.#secrets)))
  }
}

function encodeMap(secrets: ReadonlyMap<string, Uint8Array>): string {
  return JSON.stringify(Object.fromEntries(secrets.entries().map(([name, bytes]) => [name, toB64U(bytes)])))
}

function decodeMap(text: string): Map<string, Uint8Array> {
  const map: unknown = JSON.parse(text)
  if (!isRecord(map) || Array.isArray(map))
    throw internalError('SECRET_STORE_CORRUPT', 'secrets.bin is not a secret map')
  return new Map(
    Object.entries(map).flatMap(([name, value]) => (typeof value === 'string' ? [[name, fromB64U(value)]] : [])),
  )
}
