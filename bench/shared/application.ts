import { mkdtemp, readFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { VelmarchApp } from '#services/app'
import { PassphraseSealer } from '../../app/main/profile/passphrase-sealer.ts'
import { type ProfilePaths, profilePaths } from '../../app/main/profile/paths.ts'
import { FileSecretStore } from '../../app/main/profile/secrets-file.ts'
import { TEST_PASSPHRASE, startApplication } from '../../test/application/application.ts'
import { crypto, openApp } from '../../test/profile/profile.ts'
import { fillProfile } from './profile.ts'

/**
 * Creates a profile with 20,000 hosts in 500 groups and what `addMore` adds, for `startApplication`. The caller removes
 * its folder.
 */
export async function makeLargeProfile(addMore?: (app: VelmarchApp) => Promise<void>): Promise<ProfilePaths> {
  const paths = profilePaths(await mkdtemp(join(tmpdir(), 'velmarch-')))
  // The first start creates the profile's secrets.
  await (await startApplication(paths.dir)).end()
  const { sealer, text } = await PassphraseSealer.open(crypto, await readFile(paths.secrets), TEST_PASSPHRASE)
  const app = await openApp(paths.db, { secrets: new FileSecretStore(paths.secrets, sealer.seal, text) })
  await fillProfile(app)
  await addMore?.(app)
  await app.close()
  return paths
}
