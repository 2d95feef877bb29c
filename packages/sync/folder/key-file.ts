import { z } from 'zod'
import { Id } from '#core-model/base'
import { fromB64U, utf8 } from '#core-model/bytes'
import { internalError, messageOf } from '#core-model/errors'
import { parseForeignJson } from '#core-model/foreign-json'
import type { CryptoProvider } from '#crypto/provider'
import { isKeyFileName, KEY_FILE, newKeyFileName } from './file-names.ts'
import type { FolderEntry, FolderIo } from './folder-io.ts'

/** Holds the folder's key, encrypted with the sync passphrase. */
export const KeyFile = z.object({
  velmarchFolderSync: z.literal(1),
  /** Every device that joins gives its local vault this id. */
  vaultId: Id,
  createdAt: z.number(),
  /** The cost is checked before a passphrase is hashed with it. */
  kdf: z.object({ alg: z.literal('argon2id13'), salt: z.string(), opslimit: z.number(), memlimit: z.number() }),
  wrappedKey: z.string().refine(isB64U),
})
export type KeyFile = z.infer<typeof KeyFile>

/** Larger than any valid key file. */
const MAX_BYTES = 16 * 1024

export async function writeKeyFile(io: FolderIo, crypto: CryptoProvider, keyFile: KeyFile): Promise<void> {
  const isTaken = (await listFolder(io)).some(({ name }) => name === KEY_FILE)
  const text = `${JSON.stringify(keyFile, null, 2)}\n`
  await io.write(newKeyFileName(crypto, isTaken), utf8(text)).catch(refuseUnavailable)
}

/** Undefined if the file is damaged, incomplete or not a key file. */
function decodeKeyFile(bytes: Uint8Array): KeyFile | undefined {
  try {
    return KeyFile.safeParse(parseForeignJson(bytes)).data
  } catch {
    return undefined
  }
}

/** The valid key files. They are sorted, so that all devices use the same first one. */
export async function readKeyFiles(io: FolderIo): Promise<KeyFile[]> {
  const entries = await listFolder(io)
  const found = []
  for (const { name, size } of entries) {
    if (!isKeyFileName(name) || size > MAX_BYTES) continue
    // A file that cannot be read now may still be arriving.
    const keyFile = await io.read(name, 0, MAX_BYTES).then(decodeKeyFile, () => undefined)
    if (keyFile) found.push(keyFile)
  }
  return found.toSorted((a, b) => a.createdAt - b.createdAt || (a.vaultId < b.vaultId ? -1 : 1))
}

const listFolder = (io: FolderIo): Promise<FolderEntry[]> => io.list().catch(refuseUnavailable)

export function refuseUnavailable(error: unknown): never {
  const code = FAILURES[String(Object(error).code)] ?? 'FOLDER_UNAVAILABLE'
  throw internalError(code, messageOf(error))
}

/** What a person can do something about, by the error code of the system. */
const FAILURES: Readonly<Partial<Record<string, string>>> = {
  ENOSPC: 'FOLDER_FULL',
  EDQUOT: 'FOLDER_FULL',
  EACCES: 'FOLDER_READ_ONLY',
  EPERM: 'FOLDER_READ_ONLY',
  EROFS: 'FOLDER_READ_ONLY',
}

function isB64U(text: string): boolean {
  try {
    fromB64U(text)
    return true
  } catch {
    return false
  }
}
