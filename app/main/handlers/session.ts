/*
 * Connects windows with their terminal sessions: opening, typing, passwords, uploads and what they
 * ask about a connection. Requests that need the session layer wait for `container.sessions()`;
 * those that read or end what exists use `liveSessions` and have an answer or do nothing without
 * it. Invoke channels return a result, while the send channels at the end carry input and
 * acknowledgements without one. A session has an owner window from the moment it starts.
 */
import { telnetWarnedMetaKey } from '#core-model/records/approvals'
import { restorePane } from '#sessions/typing/restore-pane'
import { typeSavedPassword, wantedPassword } from '#sessions/typing/saved-password'
import { typeAtPrompt, typeInView } from '#sessions/typing/typist'
import type { AppContainer } from '../container/container.ts'
import type { Router } from '../ipc/router.ts'

export function registerSessionHandlers(router: Router, container: AppContainer): void {
  router.handle('session.open', async (request, { senderId }) => {
    // Taken before the wait for sessions, so that a page that goes away meanwhile is noticed.
    const pageSignal = container.sessionLayer.pageSignal(senderId)
    const sessions = await container.sessions()
    // Must come before the start, or a session would open for a page that is gone.
    pageSignal.throwIfAborted()
    const sessionId = sessions.start(request)
    // Before any await: output and questions of this session belong to the window that asked.
    container.bridge.setOwner(sessionId, senderId)
    return { sessionId }
  })
  router.handle('session.target', async (link) => (await container.sessions()).targetOf(link))
  router.handle('session.resize', async ({ sessionId, cols, rows }) =>
    // A pane may still report its size after it has closed its session.
    (await container.sessions()).find(sessionId)?.resize(cols, rows),
  )
  router.handle('session.shown', async ({ sessionId }) => (await container.sessions()).find(sessionId)?.shown())
  // Closing does not wait for the session layer: without one there is nothing to close.
  router.handle('session.close', ({ sessionId }) => container.liveSessions?.close(sessionId))
  router.handle('session.reconnect', async ({ sessionId }) =>
    (await container.sessions()).session(sessionId).reconnect(),
  )
  router.handle('session.becomeHost', async ({ sessionId, hostId }) =>
    (await container.sessions()).session(sessionId).becomeHost(hostId),
  )
  router.handle('session.connectionLog', ({ sessionId }) => ({
    entries: container.liveSessions?.connectionLog(sessionId) ?? [],
  }))
  // Both parts have an empty form, null and [], so a window may ask before there is any progress.
  router.handle('session.connectProgress', ({ id }) => ({
    progress: container.liveSessions?.progress.get(id) ?? null,
    log: container.liveSessions?.connectionLog(id) ?? [],
  }))
  router.handle('session.cancelConnect', ({ id }) => container.liveSessions?.cancelConnect(id))
  router.handle('workspace.restorePane', async ({ sessionId, pane }) => ({
    scheduled: await restorePane((await container.sessions()).session(sessionId), container.app.hosts, pane),
  }))

  router.handle('session.typingProblem', async ({ sessionId, row }) => {
    const session = (await container.sessions()).find(sessionId)
    // Awaited first, so that the problem below is judged after the prompt was asked for.
    await session?.keyboard.askForPrompt()
    // Null means that typing is possible; a missing session is 'disconnected'.
    return { problem: session ? (session.keyboard.typingProblem({ row }) ?? null) : 'disconnected' }
  })
  // Without waiting for anything first: a key that follows at once must not overtake the text.
  router.handle('session.type', async ({ sessionId, goal, sourceId, ...typing }) => {
    const session = container.liveSessions?.find(sessionId)
    if (!session) return { problem: 'disconnected', hasBegun: false }
    // `goal` was taken out of `typing`, so it is put back for `typeInView`. `typeAtPrompt` gets
    // the rest without it.
    const typed = await (goal === 'prompt' ? typeAtPrompt(session, typing) : typeInView(session, { ...typing, goal }))
    // Looked up only when the typing had no problem. Without a `sourceId` this is false and no
    // typed line is shared.
    const source = sourceId !== undefined && !typed.problem && container.liveSessions?.find(sourceId)
    if (source) session.typedLine.share(source.typedLine)
    return typed
  })
  router.handle('session.savedPassword', async ({ sessionId }) => {
    const session = (await container.sessions()).find(sessionId)
    // The window learns only whether a password is wanted, not the password itself.
    return { isWanted: session !== undefined && (await wantedPassword(session, container.app.hosts)) !== undefined }
  })

  router.handle('terminal.upload', async ({ uploadId, sessionId, files }) => {
    await container.files.terminalUpload.start(uploadId, sessionId, files)
    return { uploadId }
  })
  router.handle('terminal.uploadCancel', ({ uploadId }) => container.files.terminalUpload.cancel(uploadId))

  router.handle('terminal.shells', async () => (await container.core()).request('pty.shells', {}))
  router.handle('serial.list', async () => (await container.core()).request('serial.list', {}))
  router.handle('telnet.warned', async ({ hostId }) => {
    // Compared with true, so a host without an entry counts as not yet warned.
    return (await container.app.store.meta.get(telnetWarnedMetaKey(hostId))) === true
  })
  router.handle('telnet.setWarned', ({ hostId }) => container.app.store.meta.set(telnetWarnedMetaKey(hostId), true))

  // May go to several sessions at once, unlike the two channels below, which look up a single one.
  // Without live sessions the input is dropped.
  router.onSend('session.write', ({ sessionIds, data, sourceId }) =>
    container.liveSessions?.write(sessionIds, data, sourceId),
  )
  router.onSend('session.writeBytes', ({ sessionId, data }) =>
    container.liveSessions?.find(sessionId)?.keyboard.writeBytes(data),
  )
  router.onSend('session.report', ({ sessionId, data }) =>
    container.liveSessions?.find(sessionId)?.keyboard.write(data),
  )
  // The window sends only the session id; the password is found and typed in this process.
  router.onSend('session.typeSavedPassword', ({ sessionId }) => {
    const session = container.liveSessions?.find(sessionId)
    return session && typeSavedPassword(session, container.app.hosts)
  })
  // The sender is passed along with the count, so the bridge knows which window acknowledges the
  // bytes.
  router.onSend('session.ack', ({ sessionId, bytes }, { senderId }) => container.bridge.ack(sessionId, bytes, senderId))
  router.onSend('prompt.respond', (answer) => container.prompts.respond(answer))
}
