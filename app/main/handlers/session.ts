import { telnetWarnedMetaKey } from '#core-model/records/approvals'
import { VelmarchError } from '#core-model/errors'
import { shellWord } from '#core-model/text/shell-quoting'
import type { PaneSpec } from '#core-model/records/workspace'
import { isSafeCwd } from '#core-model/records/workspace-limits'
import { Typist } from '#sessions/extras/typing'
import { sessionNotFound } from '#sessions/session/manager'
import type { AppContainer } from '../container/container.ts'
import type { Router } from '../ipc/router.ts'

export function registerSessionHandlers(router: Router, container: AppContainer): void {
  router.handle('session.open', async (request, { senderId }) => {
    const pageSignal = container.sessionLayer.pageSignal(senderId)
    const sessions = await container.sessions()
    pageSignal.throwIfAborted()
    const sessionId = sessions.start(request)
    // In the same turn: output and questions of this session belong to the window that asked.
    container.bridge.setOwner(sessionId, senderId)
    return { sessionId }
  })
  router.handle('session.resize', async ({ sessionId, cols, rows }) =>
    (await container.sessions()).resize(sessionId, cols, rows),
  )
  router.handle('session.close', ({ sessionId }) => container.liveSessions?.close(sessionId))
  router.handle('session.reconnect', async ({ sessionId }) => (await container.sessions()).reconnect(sessionId))
  router.handle('session.connectionLog', ({ sessionId }) => ({
    entries: container.liveSessions?.connectionLog(sessionId) ?? [],
  }))
  router.handle('session.connectProgress', ({ id }) => ({
    progress: container.liveSessions?.progress.get(id) ?? null,
    log: container.liveSessions?.connectionLog(id) ?? [],
  }))
  router.handle('session.cancelConnect', ({ id }) => container.liveSessions?.cancelConnect(id))
  router.handle('workspace.restorePane', async ({ sessionId, pane }) => ({
    scheduled: await restorePane(container, sessionId, pane),
  }))

  router.handle('terminal.upload', async ({ uploadId, sessionId, files }) => {
    await container.files.terminalUpload.start(uploadId, sessionId, files)
    return { uploadId }
  })
  router.handle('terminal.uploadCancel', ({ uploadId }) => container.files.terminalUpload.cancel(uploadId))

  router.handle('terminal.shells', async () => (await container.core()).request('pty.shells', {}))
  router.handle('serial.list', async () => (await container.core()).request('serial.list', {}))
  router.handle('telnet.warned', async ({ hostId }) => {
    return (await container.app.store.meta.get(telnetWarnedMetaKey(hostId))) === true
  })
  router.handle('telnet.setWarned', ({ hostId }) => container.app.store.meta.set(telnetWarnedMetaKey(hostId), true))

  router.onSend('session.write', ({ sessionIds, data, confirmed }) =>
    container.liveSessions?.write(sessionIds, data, { confirmed }),
  )
  router.onSend('session.writeBytes', ({ sessionId, data }) => container.liveSessions?.writeBytes(sessionId, data))
  router.onSend('session.typeSavedPassword', ({ sessionId }) => typeSavedPassword(container, sessionId))
  router.onSend('session.ack', ({ sessionId, bytes }, { senderId }) => container.bridge.ack(sessionId, bytes, senderId))
  router.onSend('prompt.respond', (answer) => container.prompts.respond(answer))
}

/**
 * The password never reaches a window, and the person presses Enter. Another member may have saved it: with a Ctrl-C
 * in it the rest would go to the shell.
 */
async function typeSavedPassword({ app, liveSessions: sessions }: AppContainer, sessionId: string): Promise<void> {
  const hostId = sessions?.info(sessionId)?.hostId
  if (!sessions || !hostId) return
  const password = (await app.hosts.resolve(hostId)).effectivePassword.value
  // Asked last: had the prompt gone meanwhile, the shell would show the password.
  if (password && sessions.status.isAwaitingInput(sessionId))
    await sessions.write([sessionId], password.replace(/\p{Cc}/gu, ''))
}

/** Whether the shell will be taken back to the folder that the pane was saved in. */
async function restorePane(container: AppContainer, sessionId: string, pane: PaneSpec): Promise<boolean> {
  const sessions = await container.sessions()
  const info = sessions.info(sessionId)
  if (!info) throw sessionNotFound(sessionId)
  if (pane.kind !== 'host') return false
  if (pane.hostId !== info.hostId) throw new VelmarchError('VALIDATION', 'The pane does not belong to this session')
  if (pane.cwd === undefined || !isSafeCwd(pane.cwd, true)) return false
  if (!(await container.app.hosts.resolve(pane.hostId)).shellIntegration.value) return false
  const line = `cd ${shellWord(pane.cwd)}\r`
  const stop = sessions.onReady(sessionId, (signal) => {
    // It fails when the stream ends first: the next one is taken there.
    new Typist(sessions, sessionId, signal).type(() => line).then(stop, () => {})
  })
  return true
}
