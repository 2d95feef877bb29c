/*
 * Lets windows write vault data to files, read it back, and work with snapshots and histories.
 * Exports write to a path only with a grant that the sending window holds for it, whereas imports
 * read the path they are given. The app is looked up in the container at each request and not kept
 * from the time of registration.
 */
import { internalError } from '#core-model/errors'
import { SNIPPETS_FILE_MAX_BYTES } from '#core-model/snippets/snippets-file'
import { importSnippetsJson } from '#services/import/snippets'
import type { AppContainer } from '../container/container.ts'
import { expandHome, readChosenFile } from '../disk/read-chosen.ts'
import { writeChosenFile } from '../disk/write-chosen.ts'
import type { Router } from '../ipc/router.ts'
import { refusePlaintextExport } from '#services/account/team-rules'

/** Backups, exports, snapshots and histories of the vaults. */
export function registerDataHandlers(router: Router, container: AppContainer): void {
  const { saveGrants } = container
  const { terminalBackground } = container.files
  const atHome = (path: string) => expandHome(path, container.options.home)
  const snapshots = () => container.app.snapshots

  router.handle('snippets.exportJson', async ({ vaultId, ids, path }, { senderId }) => {
    const { app } = container
    // The vaults of the chosen snippets are needed for the team's rules; a record that no longer
    // exists adds none. With vaultId set, that vault alone is checked.
    const chosen = ids && (await Promise.all(ids.map((id) => app.entities.get(id))))
    await refusePlaintextExport(app, vaultId ? [vaultId] : chosen?.flatMap((snippet) => snippet?.vaultId ?? []))
    const text = await app.exporter.snippetsJson({ vaultId, ids })
    // The grant is taken last, so a refused or failed export leaves it for another try.
    await writeChosenFile(container, saveGrants.take(senderId, path), text)
  })
  router.handle('snippets.importJson', async ({ path, vaultId }) => {
    // Bytes that are not UTF-8 become replacement characters here instead of an error, and a byte
    // order mark is dropped.
    const text = new TextDecoder().decode(await readChosenFile(atHome(path), SNIPPETS_FILE_MAX_BYTES))
    return importSnippetsJson(container.app.entities.by('person'), text, vaultId)
  })

  router.handle('export.backup', async ({ path, password, vaultIds }, { senderId }) => {
    // Taken before the backup is made: without a grant the request fails before that work.
    const file = saveGrants.take(senderId, path)
    const { exporter, settings } = container.app
    // This part belongs to the device and not to a vault, so a backup of chosen vaults goes
    // without it.
    const device = vaultIds ? undefined : await terminalBackground.forBackup(settings.get())
    await writeChosenFile(container, file, await exporter.backup(password, { vaultIds, device }))
  })
  router.handle('import.backupPreview', async ({ path, password }) =>
    container.app.exporter.previewBackup(await readChosenFile(atHome(path)), password),
  )
  router.handle('import.backup', ({ previewId, ...choices }) => container.restoreBackup(previewId, choices))

  router.handle('snapshots.list', () => snapshots().list())
  router.handle('snapshots.create', async () => {
    const snapshot = await snapshots().create('manual')
    // A missing snapshot must reach the window as an error and not as an empty answer.
    if (!snapshot) throw internalError('NOT_AVAILABLE', 'This profile keeps no snapshots')
    return snapshot
  })
  router.handle('snapshots.preview', ({ id }) => snapshots().preview(id))
  router.handle('snapshots.restore', ({ id, ...choices }) =>
    container.sshConfig.whileRestoring(() => snapshots().restore(id, choices)),
  )
  router.handle('snapshots.delete', ({ id }) => snapshots().delete(id))
  router.handle('snapshots.export', async ({ id, path, password }, { senderId }) => {
    const file = saveGrants.take(senderId, path)
    // Sealed with the password, the snapshot can be imported like a backup.
    await writeChosenFile(container, file, await container.app.exporter.seal(await snapshots().read(id), password))
  })

  router.handle('history.list', ({ kind, hostId }) => container.app.history.list(kind, hostId))
  router.handle('history.clear', ({ kind, hostId }) => container.app.history.clear(kind, hostId))
  router.handle('history.removeCommand', ({ hostId, command }) => container.app.history.removeCommand(hostId, command))
  router.handle('history.lastConnected', () => container.app.history.lastConnected())
}
