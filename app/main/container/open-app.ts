/*
 * Prepares the profile's folder, opens its SQLite database and builds the application on that
 * driver, and it turns private key files into the form that is stored. The order is fixed: folder,
 * then cleanup of an unfinished repair, then the driver, then the services. If the services fail
 * to open, the driver is closed here; after success nothing here closes it. The core is asked for
 * only when a key is parsed or a certificate is signed, so opening a profile does not wait for it.
 */
import { mkdir } from 'node:fs/promises'
import { isVelmarchError } from '#core-model/errors'
import { createLogger } from '#core-model/logger'
import type { CryptoProvider } from '#crypto/provider'
import { coreImport } from '#import/importer'
import type { CoreClient } from '#rpc/client'
import { VelmarchApp } from '#services/app'
import type { KeyMaterial } from '#services/import/commit'
import type { KeyParser } from '#services/import/import'
import { openNodeSqlite } from '#store/driver'
import { removeUnfinishedRepair } from '../profile/repair.ts'
import type { FileSecretStore, SecretMode } from '../profile/secrets-file.ts'
import { FileSnapshotStorage, copyDatabaseAside } from '../profile/snapshot-storage.ts'
import type { AppContainerOptions } from '../context/options.ts'

const logger = createLogger('container')

/** Opens the profile's database and services. */
export async function openApp(
  options: AppContainerOptions,
  { secrets, crypto, mode }: { secrets: FileSecretStore; crypto: CryptoProvider; mode: SecretMode },
): Promise<VelmarchApp> {
  const { paths, deviceName, platform, clipboard, kdf, core, appVersion } = options
  // With `recursive`, a folder that exists already is no error, and its mode then stays as it was.
  await mkdir(paths.dir, { recursive: true, mode: 0o700 })
  // Must be done before the driver opens the database file.
  await removeUnfinishedRepair(paths)
  const driver = openNodeSqlite(paths.db)
  try {
    return await VelmarchApp.open({
      driver,
      secrets,
      crypto,
      // Each profile has a folder of its own.
      profileId: 'default',
      deviceName,
      platform,
      secretStoreFallback: mode === 'passphrase',
      clipboard,
      sync: options.createSync,
      folderSync: options.createFolderSync,
      importer: coreImport,
      // The client is asked for at each call and not kept, so that a core that was started again
      // is used.
      parseKey: async (file) => parseKey(await core.client(), file),
      signCert: async (request) => (await core.client()).request('keys.signCert', request),
      snapshots: { storage: new FileSnapshotStorage(paths.snapshots), appVersion },
      ...(kdf?.backup && { backupKdf: kdf.backup }),
      ...(kdf?.lock && { lockKdf: kdf.lock }),
      // Awaits the copy, so this callback settles only once the copy is made or has failed. `from`
      // is passed on to the copy.
      beforeMigrate: async ({ from }) => {
        const copy = await copyDatabaseAside(paths.db, paths.snapshots, from)
        logger.info('the database was copied aside before its schema is migrated', { from, copy })
      },
    })
  } catch (error) {
    // The error to report is the first one.
    await driver.close().catch(() => {})
    throw error
  }
}

/** Parses a private key in the core, and returns it in the form in which it is stored. */
async function parseKey({ methods }: CoreClient, file: Parameters<KeyParser>[0]): Promise<KeyMaterial> {
  const { content, publicKey: line = '' } = file
  // A key that is locked by a passphrase can still be described by its public key: type, bits and
  // fingerprint come from there, and the locked text is stored unchanged. Any other error, or a
  // locked key without a public key, is passed on.
  const read = await methods['keys.parse']({ data: content }).catch(async (error: unknown) => {
    if (!isVelmarchError(error, 'KEY_PASSPHRASE_REQUIRED') || !line) throw error
    // The passphrase is then asked for at the login.
    const { sha256: fingerprintSha256, keyType, bits } = await methods['keys.fingerprint']({ publicKey: line })
    const publicKey = line.trim()
    return { keyType, bits, publicKey, fingerprintSha256, comment: '', encrypted: true, normalizedPrivateKey: content }
  })
  // When the core returns no normalized form, the text of the file is stored as it is.
  const { keyType, bits, publicKey, fingerprintSha256, comment, encrypted, normalizedPrivateKey = content } = read
  const certificates = []
  for (const text of file.certificates ?? []) {
    const certificate = text.trim()
    // A certificate that cannot be parsed has no fingerprint to match, and is left out without an
    // error, like one for another key. Of three files, one fitting, one foreign and one broken,
    // only the first is kept.
    const info = await methods['keys.parseCert']({ data: certificate }).catch(() => undefined)
    if (info?.publicKeyFingerprintSha256 === fingerprintSha256) certificates.push({ certificate, info })
  }
  const key = { keyType, bits, publicKey, fingerprintSha256, comment, encrypted }
  return { ...key, privateKey: normalizedPrivateKey, certificates }
}
