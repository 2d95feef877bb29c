/*
 * Connects windows with the completion of a session; suggestions for a session without one come
 * back empty rather than as an error.
 */
import { noCompletions } from '#sessions/completion/items'
import type { AppContainer } from '../container/container.ts'
import type { Router } from '../ipc/router.ts'

export function registerCompletionHandlers(router: Router, { completion }: AppContainer): void {
  router.handle('session.probeAutocomplete', ({ sessionId }) => completion.probe(sessionId))
  router.handle('autocomplete.suggest', async ({ sessionId, ran, ...request }) => {
    const session = await completion.of(sessionId)
    if (!session) return noCompletions(request.line)
    // Noted before completing, so that the session already knows these lines when it is asked.
    for (const line of ran) session.noteRan(line)
    return session.complete(request)
  })
}
