/*
 * Tests two parts of the self-check: the questions put to the page, whose scripts run in a
 * `node:vm` context with a small made-up document and bridge, and the check of the snapshot before
 * an update, which runs on containers that open the same temporary folder in turn.
 */
import { runInNewContext } from 'node:vm'
import { expect, test } from 'vitest'
import { containerForTest } from '../../../test/main/container.ts'
import { temporaryFolder } from '../../../test/system/folder.ts'
import { hostIn } from '../../../test/profile/records.ts'
import { checkUpgradeSnapshot } from './upgrade.ts'
import { checkRenderer } from './window.ts'

test.each([
  ['renderer did not render the app frame', null],
  ['window.velmarch exposes [invoke,on], expected [invoke,on,pathForFile,platform,send]', {}],
])('a broken page fails the check: %s', async (message, sidebar) => {
  // A null `sidebar` means that the frame is never drawn. Any object lets the check go on to the
  // bridge, which has two of the five expected names here.
  const page = { document: { querySelector: () => sidebar }, velmarch: { on: null, invoke: null } }
  await expect(checkRenderer({ run: async (script) => runInNewContext(script, page) }, 0)).rejects.toThrow(message)
})

test('the check of the snapshot before an update passes if it has the same records as the profile', async () => {
  const dir = temporaryFolder()
  const old = await containerForTest({ dir, appVersion: '1.0.0' })
  const vault = await old.container.app.vaults.personal()
  await old.container.app.entities.save(hostIn(vault))
  await old.close()

  const main = await containerForTest({ dir, appVersion: '2.0.0' })
  const { app } = main.container
  expect(await checkUpgradeSnapshot(app, '2.0.0')).toBe(
    'ok (before update to 2.0.0 from 1.0.0: 1 items, 1 hosts, 0 keys; restored: 1 items, the same counts)',
  )
  // The snapshot has one host, so restoring it takes the second one away again.
  await app.entities.save(hostIn(vault))
  await expect(checkUpgradeSnapshot(app, '2.0.0')).rejects.toThrow('{"host":2} before, {"host":1} after')
})
