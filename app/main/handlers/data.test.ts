/*
 * Moves data between two separate profiles through files, using the same requests as a window.
 * Files are written to paths that the save dialog has handed out, and the receiving profile
 * previews a backup before importing it. The order of the steps matters: the first snapshot is
 * taken between the saving of the two hosts, so it holds one of them and the backup both.
 */
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { startContainer } from '../../../test/main/container.ts'
import { CHEAP_KDF } from '../../../test/profile/profile.ts'
import { hostIn, snippetIn } from '../../../test/profile/records.ts'

async function start() {
  const main = await startContainer({ kdf: { backup: CHEAP_KDF } })
  onTestFinished(() => main.close())
  const choose = async (name: string) => {
    // The answer of the dialog must be queued before the dialog is asked for.
    main.desktop.picks.push(join(main.dir, name))
    return (await main.invoke('dialog.saveFile', {})).path!
  }
  return { invoke: main.invoke, choose, vault: await main.container.app.vaults.personal() }
}

test('backups, snapshots and snippets are transferred from one profile to another as files', async () => {
  const [here, there] = [await start(), await start()]
  const labels = async () =>
    (await there.invoke('entities.list', { type: 'host' })).map((host) => 'label' in host && host.label)
  const password = 'long enough'
  const restore = async (path: string) => {
    const { previewId } = await there.invoke('import.backupPreview', { path, password })
    return there.invoke('import.backup', { previewId, vaultIds: [], extras: [] })
  }
  await here.invoke('entities.save', { entity: hostIn(here.vault, { label: 'first' }) })
  const { id } = await here.invoke('snapshots.create')
  await here.invoke('entities.save', { entity: hostIn(here.vault, { label: 'second' }) })
  await here.invoke('entities.save', { entity: snippetIn(here.vault) })
  const [snapshot, backup, snippets] = [await here.choose('a'), await here.choose('b'), await here.choose('c')]
  await here.invoke('snapshots.export', { id, path: snapshot, password })
  await here.invoke('export.backup', { path: backup, password })
  await here.invoke('snippets.exportJson', { path: snippets })
  // The first export has used up the permission for this path, so a second one needs the dialog
  // again.
  await expect(here.invoke('export.backup', { path: backup, password })).rejects.toThrow('Choose where to save')

  await restore(snapshot)
  expect(await labels()).toEqual(['first'])
  const imported = await there.invoke('snippets.importJson', { path: snippets, vaultId: there.vault.id })
  expect(imported).toEqual({ snippets: 1, packages: 0, skipped: 0 })
  await restore(backup)
  // The first host is in both files but is not doubled.
  expect(await labels()).toEqual(['first', 'second'])

  // The import of the backup has itself made a snapshot, of the one host that was there before.
  const [before] = await there.invoke('snapshots.list')
  expect(before).toMatchObject({ reason: 'import', counts: { hosts: 1 } })
  await there.invoke('snapshots.restore', { id: before!.id })
  expect(await labels()).toEqual(['first'])
})
