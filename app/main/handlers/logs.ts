/*
 * Answers requests about recorded session logs, from listing and reading to export and deletion.
 * Reading and exporting turn the log id into a record with requireLog first and then load its
 * content. An export also needs a grant for its path, held for the sender that asks. Turning
 * logging off for a vault reaches into the running recordings too.
 */
import { isSharedVault } from '#core-model/records/approvals'
import { refusePlaintextExport } from '#services/account/team-rules'
import { exportLog } from '#sessions/logs/log-export'
import { bookmarkLog, listLogs, readLogChunks, readLogEvents, requireLog } from '#sessions/logs/logs'
import { queueWithheldLogs } from '#sync/items/log-chunks'
import type { AppContainer } from '../container/container.ts'
import { writeChosenFile } from '../disk/write-chosen.ts'
import type { Router } from '../ipc/router.ts'

export function registerLogHandlers(router: Router, container: AppContainer): void {
  const { saveGrants, recordings } = container

  router.handle('logs.list', (filter) => listLogs(container.app, filter))
  router.handle('logs.read', async ({ logId }, { senderId }) => {
    const log = await requireLog(container.app, logId)
    recordings.noteRead(senderId, logId)
    const { truncated, charset } = log
    return { events: await readLogEvents(container.app, log), truncated, charset }
  })
  router.handle('logs.export', async ({ logId, format, path }, { senderId }) => {
    const { app } = container
    // A path without a grant fails before the log is looked up. The grant is taken after the team
    // rules have agreed, so a refusal there comes before the take.
    saveGrants.check(senderId, path)
    const log = await requireLog(app, logId)
    await refusePlaintextExport(app, [log.vaultId])
    const file = saveGrants.take(senderId, path)
    const text = await exportLog({ log, chunks: await readLogChunks(app, log), format })
    await writeChosenFile(container, file, text)
    return { bytes: text.length }
  })
  router.handle('logs.sendEarlier', async () => {
    const { vaults, store } = container.app
    await queueWithheldLogs(store, (await vaults.list()).filter(isSharedVault))
  })
  router.handle('logs.bookmark', ({ logId, ...mark }) => bookmarkLog(container.app, logId, mark))
  router.handle('logs.delete', async ({ logIds }) => {
    await container.app.entities.delete(logIds)
  })
  router.handle('logs.setVaultLogging', async ({ vaultId, enabled }) => {
    await container.app.vaults.setLogging(vaultId, enabled)
    // If saving the setting fails, the running recordings go on. Turning logging on ends nothing.
    if (!enabled) await recordings.logs.endVault(vaultId)
  })
}
