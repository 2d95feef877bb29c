import { mkdir } from 'node:fs/promises'
import { createLogger } from '#core-model/logger'
import type { CryptoProvider } from '#crypto/provider'
import { coreImport } from '#import/importer'
import { VelmarchApp } from '#services/app'
import { openNodeSqlite } from '#store/driver'
import { removeUnfinishedRepair } from '../profile/repair.ts'
import type { FileSecretStore, SecretMode } from '../profile/secrets-file.ts'
import { FileSnapshotStorage, copyDatabaseAside } from '../profile/snapshot-storage.ts'
import type { AppContainerOptions, CorePort } from '../context/options.ts'

const logger = createLogger('container')

/** Opens the profile's database and services. */
export async function openApp(
  options: AppContainerOptions,
  { secrets, crypto, mode }: { secrets: FileSecretStore; crypto: CryptoProvider; mode: SecretMode },
): Promise<VelmarchApp> {
  const { paths, deviceName, platform, clipboard, kdf, core, appVersion } = options
  await mkdir(paths.dir, { recursive: true, mode: 0o700 })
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
      parseKey: ({ content }) => parseKey(core, content),
      signCert: async (request) => (await core.client()).request('keys.signCert', request),
      snapshots: { storage: new FileSnapshotStorage(paths.snapshots), appVersion },
      ...(kdf?.backup && { backupKdf: kdf.backup }),
      ...(kdf?.lock && { lockKdf: kdf.lock }),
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
async function parseKey(core: CorePort, content: string) {
  const read = await (await core.client()).request('keys.parse', { data: content })
  const { keyType, bits, publicKey, fingerprintSha256, comment, encrypted, normalizedPrivateKey = content } = read
  return { keyType, bits, privateKey: normalizedPrivateKey, publicKey, fingerprintSha256, comment, encrypted }
}
