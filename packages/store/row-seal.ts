import { fromUtf8, utf8 } from '#core-model/bytes'
import { createLogger } from '#core-model/logger'
import { localAd, openLocal, openLong, sealLocal, sealLong } from '#crypto/envelope'
import type { CryptoProvider } from '#crypto/provider'

const logger = createLogger('core-store')

/**
 * Encrypts the content of the database with the device data key. An encrypted value can be opened only for its own row.
 */
export class RowSeal {
  readonly #crypto: CryptoProvider
  readonly #key: Uint8Array

  constructor(crypto: CryptoProvider, key: Uint8Array) {
    this.#crypto = crypto
    this.#key = key
  }

  seal(type: string, rowId: string, data: Uint8Array): Uint8Array {
    return sealLocal(this.#crypto, this.#key, { rowId, type }, data)
  }

  open(type: string, rowId: string, sealed: Uint8Array): Uint8Array {
    return openLocal(this.#crypto, this.#key, { rowId, type }, sealed)
  }

  sealLong(type: string, rowId: string, parts: readonly Uint8Array[]): Promise<Uint8Array> {
    return sealLong(this.#crypto, this.#key, localAd({ rowId, type }), parts)
  }

  openLong(type: string, rowId: string, sealed: Uint8Array): Uint8Array {
    return openLong(this.#crypto, this.#key, localAd({ rowId, type }), sealed)
  }

  sealJson(type: string, rowId: string, value: unknown): Uint8Array {
    return this.seal(type, rowId, utf8(JSON.stringify(value ?? null)))
  }

  /** Parsed without a check of its depth, which would double the time: this device has written it. */
  openJson(type: string, rowId: string, sealed: Uint8Array): unknown {
    return JSON.parse(fromUtf8(this.open(type, rowId, sealed)))
  }
}

/** Skips and logs rows that cannot be decrypted, so that the others remain readable. */
export function readable<Row, Value>(
  rows: readonly Row[],
  read: (row: Row) => Value,
  name: (row: Row) => object,
  note?: (row: Row, error: unknown) => void,
) {
  return rows.flatMap((row) => {
    try {
      return [read(row)]
    } catch (error) {
      logger.error('A stored row cannot be read and is left out', { ...name(row), error })
      note?.(row, error)
      return []
    }
  })
}
