/*
 * Drives the terminal background through the calls a page would make: choosing a file, reading the
 * image back, clearing it and carrying it to another profile in a backup. Each test starts
 * containers of its own. A path must be queued in `picks` before the call that opens a dialog,
 * since the dialog takes its answer from there.
 */
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { everythingIn } from '#core-model/records/restore-plan'
import { BACKGROUND_IMAGE_MAX_BYTES } from '#core-model/appearance/background-limits'
import { containerForTest } from '../../../test/main/container.ts'
import { PNG } from '../../../test/main/files.ts'
import { CHEAP_KDF } from '../../../test/profile/profile.ts'

const SHOWN = { dataUrl: `data:image/png;base64,${PNG.toString('base64')}`, width: 1, height: 1 }

async function start() {
  const main = await containerForTest({ kdf: { backup: CHEAP_KDF } })
  const pick = (path: string) => {
    main.desktop.picks.push(path)
    return main.invoke('terminalBackground.choose')
  }
  const choose = (content: string | Buffer) => {
    writeFileSync(join(main.dir, 'a.png'), content)
    return pick(join(main.dir, 'a.png'))
  }
  return { ...main, pick, choose, shown: () => main.invoke('terminalBackground.get') }
}

test('only an image within the limits is stored, and only one is shown', async () => {
  const { invoke, container, pick, choose, shown } = await start()
  // Given a total length, `Buffer.concat` fills up with zeros, so the file starts as a PNG and has
  // exactly `size` bytes. The limit itself is still accepted; one byte more is `tooLarge`.
  const padded = (size: number) => Buffer.concat([PNG], size)
  expect(await choose(padded(BACKGROUND_IMAGE_MAX_BYTES))).toEqual({ status: 'set', width: 1, height: 1 })
  await choose(PNG)
  // The calls run in turn, and none of them replaces the stored PNG. The last has no path queued,
  // which counts as a cancelled dialog.
  expect([
    await choose(padded(BACKGROUND_IMAGE_MAX_BYTES + 1)),
    await choose('text'),
    await pick('/dev/zero'),
    await invoke('terminalBackground.choose'),
  ]).toMatchObject([{ reason: 'tooLarge' }, { reason: 'notImage' }, { reason: 'unreadable' }, { status: 'canceled' }])
  expect(await shown()).toEqual(SHOWN)
  await invoke('terminalBackground.clear')
  expect(await shown()).toBeNull()
  // Reading checks the content too: a stored file that is not an accepted image shows as none.
  writeFileSync(container.paths.terminalBackground, '<svg/>')
  expect(await shown()).toBeNull()
})

test('an image that is removed while it is being stored stays removed', async () => {
  const { container, shown } = await start()
  const { terminalBackground } = container.files
  // `clear` is called while `keep` is still pending, and the later call has to win.
  await Promise.all([terminalBackground.keep(PNG), terminalBackground.clear()])
  expect(await shown()).toBeNull()
})

test('the image is included in a backup of the whole profile, if chosen', async () => {
  const [here, there] = [await start(), await start()]
  // All calls import into the same `there`, so the cases that expect no image must come before the
  // one that brings it.
  const carry = async (vaultIds?: string[]) => {
    const file = { path: join(here.dir, 'backup'), password: 'long enough' }
    here.desktop.picks.push(file.path)
    await here.invoke('dialog.saveFile', {})
    await here.invoke('export.backup', { ...file, vaultIds })
    const plan = await there.invoke('import.backupPreview', file)
    await there.invoke('import.backup', { previewId: plan.previewId, ...everythingIn(plan) })
    return there.shown()
  }
  await here.choose(PNG)
  expect(await carry()).toBeNull()
  await here.invoke('settings.set', { patch: { 'terminal.backgroundInBackups': true, 'terminal.backgroundBlur': 7 } })
  // With the setting on, a list of vaults still leaves the image out; only a backup without
  // `vaultIds` includes it.
  expect(await carry([(await here.container.app.vaults.personal()).id])).toBeNull()
  expect(await carry()).toEqual(SHOWN)
  expect(await there.invoke('settings.get')).toMatchObject({ 'terminal.backgroundBlur': 7 })
})
