/*
 * Connects the window's notification requests to the hub, which holds the list, the test and the
 * triggers of each session, while attention is recorded for each sender.
 */
import { cutText } from '#core-model/text/cut-text'
import type { AppContainer } from '../container/container.ts'
import type { Router } from '../ipc/router.ts'

/** Some systems give very long reasons for a refusal. */
const TEST_DETAIL_MAX = 400

export function registerNotificationHandlers(router: Router, { notifications }: AppContainer): void {
  router.handle('notifications.list', () => notifications.hub.snapshot())
  router.handle('notifications.markRead', ({ ids }) => notifications.hub.store.markRead(ids))
  router.handle('notifications.remove', ({ id }) => notifications.hub.store.remove(id))
  router.handle('notifications.clear', () => notifications.hub.store.clear())
  router.handle('notifications.test', async () => {
    const { outcome, detail } = await notifications.hub.service.test()
    // An empty or absent detail adds no key, so the answer is then the outcome alone.
    return { outcome, ...(detail && { detail: cutText(detail, TEST_DETAIL_MAX) }) }
  })
  // The sender comes from the router and not from the request, so a window reports attention for
  // itself.
  router.handle('notifications.attention', (shown, { senderId }) => notifications.setAttention(senderId, shown))
  router.handle('notifications.triggers', ({ sessionId }) => notifications.hub.triggers(sessionId))
  router.handle('notifications.setTriggers', ({ sessionId, triggers }) =>
    notifications.hub.setTriggers(sessionId, triggers),
  )
}
