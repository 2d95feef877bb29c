import { toHex } from '#core-model/bytes'
import type { CryptoProvider } from '#crypto/provider'

const KEY_FILE_PREFIX = 'velmarch-key'
export const KEY_FILE = `${KEY_FILE_PREFIX}.json`
const DATA_EXT = '.vlsync'

/** A file that is still being written, by this application or by the program that syncs the folder. */
export const isTemporaryName = (name: string): boolean => /^[.~]|\.(tmp|part|partial|crdownload)$/i.test(name)

/** Also matches copies that a sync program creates under names of its own. */
export const isKeyFileName = (name: string): boolean => name.toLowerCase().startsWith(KEY_FILE_PREFIX)

export const isDataFileName = (name: string): boolean => name.toLowerCase().includes(DATA_EXT)

/** Names are never reused, so that a file never changes once it is written. */
export const newDataFileName = (crypto: CryptoProvider): string => toHex(crypto.randomBytes(12)) + DATA_EXT

/** An existing file may still be arriving, with the key of all other devices, so it is not replaced. */
export const newKeyFileName = (crypto: CryptoProvider, isTaken: boolean): string =>
  isTaken ? `${KEY_FILE_PREFIX}-${toHex(crypto.randomBytes(4))}.json` : KEY_FILE
