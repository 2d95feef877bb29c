import { hash, hkdfSync, randomBytes, timingSafeEqual } from 'node:crypto'
import { existsSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { DATABASE_FILE } from './database.ts'

export const KEY_FILE = 'secret.key'
const KEY_BYTES = 32

/** Keys derived from a file beside the database, so that a copy of the database alone reveals no secrets. */
export class ServerSecrets {
  readonly #root: Buffer

  constructor(folder: string) {
    const path = join(folder, KEY_FILE)
    // Second factors are encrypted with a key derived from it, so that a new one fits only a new database.
    if (!existsSync(path)) {
      if (existsSync(join(folder, DATABASE_FILE)))
        throw new Error(`${path} is missing: restore it from the backup that the database is from`)
      writeFileSync(path, randomBytes(KEY_BYTES), { flag: 'wx', mode: 0o600, flush: true })
    }
    this.#root = readFileSync(path)
    if (this.#root.length !== KEY_BYTES) throw new Error(`${path} is damaged: restore it from a backup`)
  }

  /** `use` is one of `SERVER_KEY_INFO`. */
  derive(use: string): Uint8Array {
    return new Uint8Array(hkdfSync('sha256', this.#root, '', use, KEY_BYTES))
  }
}

/** The stored hash of a credential. Credentials are random or derived keys, so a slow hash would add nothing. */
export const digestOf = (credential: string): Uint8Array => hash('sha256', credential, 'buffer')

export function matches(credential: string, digest: Uint8Array | null): boolean {
  return digest !== null && timingSafeEqual(digestOf(credential), digest)
}

export const newToken = (): string => randomBytes(KEY_BYTES).toString('base64url')
