import { messageOf } from '#core-model/errors'
import type { Host } from '#core-model/hosts/hosts'
import { invoke } from '../../../bridge.ts'
import { i18n } from '../../../i18n/i18n.ts'
import { toast } from '../../../kit/layers/toast.ts'
import { MAX_PANES } from '../../../workspace/layout.ts'
import { sendSize } from '../../../workspace/runtime/input.ts'
import { loadHostOverrides } from '../../../workspace/runtime/look.ts'
import { ensureRuntime } from '../../../workspace/runtime/runtime.ts'
import type { Snippet, SnippetValues } from '../../../workspace/snippets/sending.ts'
import { bindSession } from '../../../workspace/status.ts'
import { tabOps } from '../../../workspace/tab-ops.ts'
import { tabs } from '../../../workspace/tabs.ts'

/** The limit of one request. */
export const TERMINALS_MAX = 64

interface Started {
  sessionId: string
  host: Host
}

/** Opens a terminal for each host. The main process types the snippet once the shell is ready. */
export async function runInNewTerminals(
  { id: snippetId }: Snippet,
  values: SnippetValues,
  hosts: readonly Host[],
): Promise<void> {
  // Loaded first, because output that arrives before its terminal exists is lost.
  await import('../../../workspace/terminal/widget.ts')
  const { results } = await invoke('snippets.runOnHosts', { snippetId, values, hostIds: hosts.map(({ id }) => id) })
  const started = results.flatMap(({ sessionId, hostId }): Started[] => {
    const host = hosts.find(({ id }) => id === hostId)
    return sessionId && host ? [{ sessionId, host }] : []
  })
  for (let at = 0; at < started.length; at += MAX_PANES) openTab(started.slice(at, at + MAX_PANES))

  const t = i18n.getFixedT(null, 'snippets')
  const failed = results.filter(({ error }) => error)
  if (started.length > 0) toast({ title: t('runOnHosts.started', { count: started.length }), variant: 'success' })
  if (failed.length > 0)
    toast({
      title: t('runOnHosts.someFailed', { count: failed.length }),
      description: messageOf(failed[0]!.error),
      variant: 'error',
    })
}

/** Connects panes and sessions in one step: a pane without a session would open one of its own. */
function openTab(started: readonly Started[]): void {
  const tabId = tabOps.openWorkspace(
    started.map(({ host: { id: hostId, label: title } }) => ({ target: { hostId }, protocol: 'ssh', title })),
  )
  tabOps.terminalPanesOf(tabId).forEach(({ paneId }, at) => {
    const { sessionId } = started[at]!
    tabs.attachSession(paneId, sessionId)
    bindSession(paneId, sessionId)
    void showSession(paneId)
  })
}

async function showSession(paneId: string): Promise<void> {
  const runtime = await ensureRuntime(paneId)
  if (runtime) await loadHostOverrides(runtime)
  sendSize(paneId)
}
