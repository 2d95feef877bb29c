import { toHex } from '#core-model/bytes'
import type { CryptoProvider } from '#crypto/provider'

const KEY_FILE_PREFIX = 'velmarch-key'
export const KEY_FILE = `${KEY_FILE_PREFIX}.json`
const DATA_EXT = '.vlsync'

/** Still being written, by us or by the program that carries the files. */
export const isTemporaryName = (name: string): boolean => /^[.~]|\.(tmp|part|partial|crdownload)$/i.test(name)

/** Also the copies that a sync tool makes under names of its own. */
export const isKeyFileName = (name: string): boolean => name.toLowerCase().startsWith(KEY_FILE_PREFIX)

export const isDataFileName = (name: string): boolean => name.toLowerCase().includes(DATA_EXT)

/** No name is ever used twice, so that no file changes once it is written. */
export const newDataFileName = (crypto: CryptoProvider): string => toHex(crypto.randomBytes(12)) + DATA_EXT

/** One that is taken may be a file that is still arriving, with the key of all the other devices. */
export const newKeyFileName = (crypto: CryptoProvider, isTaken: boolean): string =>
  isTaken ? `${KEY_FILE_PREFIX}-${toHex(crypto.randomBytes(4))}.json` : KEY_FILE
