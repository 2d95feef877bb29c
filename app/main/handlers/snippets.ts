/*
 * Renders snippets, handles their approval and runs them on several hosts, each in a new terminal
 * session. Requests for approval, rendering and running go through `snippetOf`, so that all three
 * work on the same script, even if the stored one has changed. A run first collects what it needs
 * to know about each host, then starts sessions only where this succeeded, and makes the window
 * that asked their owner.
 */
import { internalError } from '#core-model/errors'
import { errorWithText } from '#core-model/error-text'
import { newId } from '#core-model/ids'
import { renderSnippet } from '#core-model/snippets/snippet-template'
import type { Snippet } from '#core-model/snippets/snippets'
import type { VelmarchApp } from '#services/app'
import type { AppContainer } from '../container/container.ts'
import { hostLabel } from '../fleet/job.ts'
import { toIpcError } from '../ipc/errors.ts'
import type { Router } from '../ipc/router.ts'
import { builtinsOf, type TerminalRun } from '../snippets/service.ts'

/** Used if the window cannot tell the size of its terminal. */
const FIRST_SIZE = { cols: 120, rows: 32 }

export function registerSnippetHandlers(router: Router, container: AppContainer): void {
  router.handle('snippets.approval', async (request) =>
    container.snippets.approvals.pending(await snippetOf(container.app, request)),
  )
  router.handle('snippets.approve', ({ snippetId, key }) => container.snippets.approvals.approve(snippetId, key))
  router.handle('snippets.render', async ({ values, hostId, ...request }) => {
    const { script } = await snippetOf(container.app, request)
    // The login shell is handed over as a function, so nothing is looked up here in advance. It
    // gives null without a host, without live sessions or if no shell is known.
    const builtins = await container.snippets.builtins(
      hostId,
      script,
      async () => (hostId && (await container.liveSessions?.loginShellForHost(hostId))) || null,
    )
    return { script: renderSnippet(script, values, builtins, { interactive: true }) }
  })

  router.handle('snippets.runOnHosts', async ({ hostIds, values, ...request }, { senderId }) => {
    // Notes and macros are refused here, before any session has started.
    const { name, script } = await commandOf(container.app, request)
    const { manager, extras } = await container.sessionLayer.wiring()
    const runFor = async (hostId: string): Promise<TerminalRun> => {
      const builtins = await builtinsOf(container.app, hostId)
      // As this happens in an async function, it becomes a rejection for this one host, which is
      // collected below.
      if (!builtins) throw errorWithText('NOT_FOUND_record', { id: hostId })
      return { name, host: await hostLabel(container.app, hostId), snippet: { script, values, builtins } }
    }
    const runOn = (hostId: string, run: TerminalRun): string => {
      const paneId = `snippet-${newId()}`
      const sessionId = manager.start(
        { target: { hostId }, protocol: 'ssh', ...FIRST_SIZE, paneId },
        { isShown: false },
      )
      // No `await` lies between the start and this call, so nothing else can run in the main
      // process while the session has no owner.
      container.bridge.setOwner(sessionId, senderId)
      // Not awaited: the window gets the session ids at once, while the scripts may still be
      // running.
      void container.snippets.runInNewTerminal(extras, sessionId, run)
      return sessionId
    }
    // `allSettled` keeps the order of `hostIds`, so the index pairs each outcome with its host.
    // For two hosts of which the second is missing, the first gets a session id, and the second
    // gets null and an error.
    const known = await Promise.allSettled(hostIds.map(runFor))
    const results = hostIds.map((hostId, at) => {
      const outcome = known[at]!
      return outcome.status === 'fulfilled'
        ? { hostId, sessionId: runOn(hostId, outcome.value) }
        : { hostId, sessionId: null, error: toIpcError(outcome.reason) }
    })
    return { results }
  })
  router.handle('snippets.cancelRun', ({ sessionId }) => container.snippets.cancelRun(sessionId))
  router.handle('snippets.typeNow', async ({ sessionId }) =>
    (await container.sessionLayer.wiring()).extras.endLogin(sessionId),
  )
}

interface SnippetRequest {
  snippetId: string
  script?: string | undefined
}

/** The snippet with the script that the person has seen, whatever was saved meanwhile. */
export async function snippetOf(
  { entities }: VelmarchApp,
  { snippetId: id, script }: SnippetRequest,
): Promise<Snippet> {
  const snippet = await entities.get(id)
  if (snippet?.type !== 'snippet') throw errorWithText('NOT_FOUND_record', { id })
  // Only undefined falls back to the stored script; an empty one counts as seen. The copy leaves
  // the stored record unchanged.
  return script === undefined ? snippet : { ...snippet, script }
}

/** A snippet that can run on hosts. */
export async function commandOf(app: VelmarchApp, request: SnippetRequest): Promise<Snippet> {
  const snippet = await snippetOf(app, request)
  if (snippet.kind === 'note') throw internalError('VALIDATION', 'Notes can only be pasted, not run on hosts')
  if (snippet.kind === 'macro')
    throw internalError('VALIDATION', 'Macros run in a terminal, and cannot be run on hosts')
  return snippet
}
