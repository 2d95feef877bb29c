/*
 * Builds the Debian package, unpacks it into a temporary folder and runs its programs there,
 * without installing anything on the system. A profile is written first under version 0.9.0 and
 * closed, so that the packaged program finds an older one to upgrade.
 */
import { rmSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { System } from '../../app/desktop/system/system.ts'
import { setEnvironment } from '../desktop/environment.ts'
import { run, startDesktop, startKeyring } from '../desktop/private-desktop.ts'
import { startContainer } from '../main/container.ts'
import { hostIn } from '../profile/records.ts'
import { temporaryFolder } from '../system/folder.ts'

const ROOT = join(import.meta.dirname, '../..')

test('the Debian package contains everything that the application needs, and opens a profile of the previous version', async () => {
  const desktop = await startDesktop()
  onTestFinished(() => desktop.end())
  await startKeyring(desktop)
  const { secrets } = new System('velmarch', [])
  await secrets.encrypt('')
  const dir = join(desktop.home, '.config/velmarch')
  const old = await startContainer({ dir, appVersion: '0.9.0', safeStorage: secrets })
  const { entities, vaults } = old.container.app
  await entities.save(hostIn(await vaults.personal()))
  await old.close()

  // The packaging script prints the path of the package at the start of a line, followed by a
  // colon. The expression takes the part before the colon.
  const [, file = ''] = /^(\/.*\.deb):/m.exec(await run(process.execPath, join(ROOT, 'scripts/package.ts'))) ?? []
  const unpacked = temporaryFolder()
  await run('dpkg-deb', '-x', file, unpacked)
  const program = join(unpacked, 'usr/bin/velmarch')
  expect(await run(join(unpacked, 'usr/bin/velmarch-cli'), 'help')).toContain('velmarch-cli hosts')
  expect(await run(join(unpacked, 'usr/bin/velmarch-cli'), '--version')).toMatch(/^Velmarch \d/)

  // As in an update, the installed files go while this version runs on.
  const scripts = temporaryFolder()
  // Unpacks the scripts that dpkg would run. `DPKG_ROOT` points `postinst` to the unpacked folder
  // instead of the system.
  await run('dpkg-deb', '-e', file, scripts)
  onTestFinished(setEnvironment({ DPKG_ROOT: unpacked }))
  await run(join(scripts, 'postinst'), 'configure')
  // From here on the program has to run without these folders, so it depends on what `postinst`
  // has set up.
  for (const part of ['app', 'bin', 'core', 'dist', 'node_modules', 'packages', 'resources'])
    rmSync(join(unpacked, 'usr/lib/velmarch', part), { recursive: true })

  // In another language, since texts that the packager has missed would show in English.
  onTestFinished(setEnvironment({ VELMARCH_SMOKE_UPGRADE: '1', LANG: 'de_DE.UTF-8' }))
  // `$0` is the program. Its error output is merged in, so that a warning there is noticed too.
  const headless = await run('sh', '-c', '"$0" --smoke-test=headless 2>&1', program)
  expect(headless).toMatch(/upgrade snapshot ok \(before update to 1\.0\.0\+\d+ from 0\.9\.0: 1 items, 1 hosts/)
  expect(headless).toContain('smoke: PASS')
  expect(headless).not.toContain('WARN')
  expect(await run(program, '--smoke-test')).toContain('smoke: PASS')
})
