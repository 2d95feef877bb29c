/*
 * Routes the forward calls of a window to the session services. Starting and approving go through
 * container.sessions(), which brings the services up if needed, while stop, status and test look
 * only at liveSessions and so never start them.
 */
import { readRule } from '#sessions/forwards/rule'
import { testForward } from '#sessions/forwards/probe'
import type { AppContainer } from '../container/container.ts'
import type { Router } from '../ipc/router.ts'

export function registerForwardHandlers(router: Router, container: AppContainer): void {
  const forwards = async () => (await container.sessions()).forwards

  router.handle('fwd.start', async ({ ruleId }) => (await forwards()).start(ruleId))
  router.handle('fwd.approval', async ({ ruleId }) => (await forwards()).approval(ruleId))
  router.handle('fwd.approve', async ({ ruleId, key }) => (await forwards()).approve(ruleId, key))
  router.handle('fwd.stop', ({ ruleId }) => container.liveSessions?.forwards.stop(ruleId))
  // With no session services there can be no forwards, so the answer is an empty list.
  router.handle('fwd.status', () => container.liveSessions?.forwards.status() ?? [])
  router.handle('fwd.test', async ({ ruleId }) => {
    // Comes before the check for live services, so that an unknown rule is an error and not merely
    // not-running.
    const rule = await readRule(container.app.entities, ruleId)
    const live = container.liveSessions?.forwards
    if (!live) return { result: 'not-running' }
    return testForward(rule, live.get(ruleId), await container.core(), live.connIdOf(ruleId))
  })
}
