/*
 * Starts and controls snippet runs on many hosts, and macros in one session. A start first turns a
 * saved snippet or a given script into a snippet and then passes it to `container.snippets`. Later
 * requests name the run by its `runId` and go straight to `fleetRuns` or `macros`.
 */
import { internalError } from '#core-model/errors'
import type { AppContainer } from '../container/container.ts'
import type { Router } from '../ipc/router.ts'
import { fleetHosts } from './fleet.ts'
import { commandOf, snippetOf } from './snippets.ts'

/** Snippets that run on many hosts at once, and macros. */
export function registerRunHandlers(router: Router, container: AppContainer): void {
  const { fleetRuns, macros } = container.snippets

  // What remains after the named fields are taken out describes the targets.
  router.handle('fleet.run.start', async ({ snippetId, script, values, ...targets }) => {
    const snippet = await commandOf(container.app, { snippetId, script })
    // The hosts are resolved before the call, so if that fails, nothing has started on any host.
    return container.snippets.runOnHosts(snippet, values, await fleetHosts(container.app, targets))
  })
  router.handle('fleet.run.rerun', ({ runId, hostIds }) => fleetRuns.rerun(runId, hostIds))
  router.handle('fleet.run.cancel', ({ runId }) => fleetRuns.cancel(runId))
  router.handle('fleet.run.stop', ({ runId, hostId }) => fleetRuns.stop(runId, hostId))
  router.handle('fleet.run.output', ({ runId, hostId }) => ({ text: fleetRuns.output(runId, hostId) }))
  router.handle('fleet.run.forget', ({ runId }) => fleetRuns.forget(runId))

  router.handle('macro.start', async ({ snippetId, script, sessionId, values }) => {
    const snippet = await snippetOf(container.app, { snippetId, script })
    // The kind is known only once the snippet is resolved, so it is checked here, before anything
    // is typed.
    if (snippet.kind !== 'macro') throw internalError('VALIDATION', 'This snippet is not a macro')
    return container.snippets.startMacro(snippet, values, sessionId)
  })
  router.handle('macro.cancel', ({ runId }) => macros.cancel(runId))
  router.handle('macro.continue', ({ runId }) => macros.continue(runId))
}
