import type { AppContainer } from '../container/container.ts'
import type { Router } from '../ipc/router.ts'

export function registerSessionHandlers(router: Router, container: AppContainer): void {
  router.handle('session.open', async (request, { senderId }) => {
    const sessions = await container.sessions()
    const sessionId = sessions.start(request)
    // In the same turn: output and questions of this session belong to the window that asked.
    container.bridge.setOwner(sessionId, senderId)
    return { sessionId }
  })
  router.handle('session.resize', async ({ sessionId, cols, rows }) => {
    const sessions = await container.sessions()
    await sessions.resize(sessionId, cols, rows)
  })
  router.handle('session.close', async ({ sessionId }) => {
    await container.liveSessions?.close(sessionId)
    container.bridge.detach(sessionId)
  })

  router.onSend('session.write', ({ sessionIds, data }) => container.liveSessions?.write(sessionIds, data))
  router.onSend('session.writeBytes', ({ sessionId, data }) => container.liveSessions?.writeBytes(sessionId, data))
  router.onSend('session.ack', ({ sessionId, bytes }, { senderId }) => container.bridge.ack(sessionId, bytes, senderId))
  router.onSend('prompt.respond', (answer) => container.prompts.respond(answer))
}
