/*
 * Lists, reads, exports and deletes stored recordings, controls the live ones, and exports a table
 * of activity. Both exports take the path from `saveGrants` for the window that asks and write
 * through `writeChosenFile`. Stored recordings can be used without a live recorder;
 * `recordings.live` may be absent, and its handlers then have a fallback answer.
 */
import { stat } from 'node:fs/promises'
import { refuseTeamExport } from '#services/account/team-rules'
import { activityFile, activityRows } from '#sessions/recordings/activity'
import { listLogs } from '#sessions/logs/logs'
import type { AppContainer } from '../container/container.ts'
import { writeChosenFile } from '../disk/write-chosen.ts'
import type { Router } from '../ipc/router.ts'

export function registerRecordingHandlers(router: Router, container: AppContainer): void {
  const { saveGrants, recordings } = container

  router.handle('recordings.list', () => recordings.stored.list())
  router.handle('recordings.read', async ({ id, start, end }) => {
    // Comes first, so that an id it rejects ends the request before any data is read.
    await recordings.stored.require(id)
    return { cast: await recordings.stored.deflated(id, start, end) }
  })
  router.handle('recordings.export', async ({ id, path }, { senderId }) => {
    const { stored } = recordings
    const teamId = await stored.teamOf(await stored.require(id))
    // Before the grant is taken, so a refused export leaves it unused and writes nothing.
    if (teamId) refuseTeamExport(container.app, teamId)
    const file = saveGrants.take(senderId, path)
    await writeChosenFile(container, file, stored.cast(id))
    return { bytes: (await stat(file)).size }
  })
  router.handle('recordings.delete', async ({ ids }) => {
    await recordings.stored.delete(ids)
    // After the deletion has finished, so that whoever lists the recordings on this notice no
    // longer finds them.
    recordings.notifyOfChange()
  })

  router.handle('session.recording.get', ({ sessionId }) => recordings.live?.recordingOf(sessionId) ?? null)
  router.handle('session.recording.start', async ({ sessionId, input }) => {
    // Waited for before `recordings.live` is read on the next line.
    await container.sessions()
    return (await recordings.live?.start(sessionId, input)) ?? null
  })
  // Without a live recorder nothing is being recorded, which counts as stopped.
  router.handle('session.recording.stop', async ({ sessionId }) => ({
    stopped: (await recordings.live?.stop(sessionId)) ?? true,
  }))

  router.handle('activity.export', async ({ format, path }, { senderId }) => {
    const { app } = container
    const file = saveGrants.take(senderId, path)
    const [isOwn, connections, logs, stored] = await Promise.all([
      app.history.ownership(),
      app.history.list('connection'),
      listLogs(app),
      recordings.stored.list(),
    ])
    // Whoever has commented on a log is not its author.
    const ownLogs = logs.filter(({ vaultId, authorUserId }) => isOwn({ vaultId, updatedBy: authorUserId ?? undefined }))
    const rows = activityRows({ connections, logs: ownLogs, recordings: stored })
    // A buffer, so the length returned below counts bytes and not characters: an "é" counts as 2.
    const text = Buffer.from(activityFile(rows, format))
    await writeChosenFile(container, file, text)
    return { rows: rows.length, bytes: text.length }
  })
}
