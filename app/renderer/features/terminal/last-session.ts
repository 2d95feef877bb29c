import { QueryObserver } from '@tanstack/react-query'
import { messageOf } from '#core-model/errors'
import { createLogger } from '#core-model/logger'
import type { OpenTabs } from '#core-model/settings/settings-records'
import { invoke, on } from '../../bridge.ts'
import { byId } from '../../state/entities.ts'
import { hostName, loadHostNames } from '../../state/host-names.ts'
import { isAppBlocked, onAppUnblocked } from '../../state/lock.ts'
import { entitiesQuery, queryClient } from '../../state/queries.ts'
import { loadSettings } from '../../state/settings.ts'
import { stopAll } from '../../state/subscriptions.ts'
import { useUiStore } from '../../state/ui.ts'
import { leafIds } from '../../workspace/layout.ts'
import { sftpTitle } from '../../workspace/open-sftp.ts'
import { hostIdOf, type Pane } from '../../workspace/panes.ts'
import { openWorkspaceTabs, toSavableWorkspaceTab } from '../../workspace/saved-tabs.ts'
import { setPendingConnect, useWorkspaceStatus } from '../../workspace/status.ts'
import { tabOps } from '../../workspace/tab-ops.ts'
import { tabOfPane, useTabsStore } from '../../workspace/tabs-store.ts'
import { tabs } from '../../workspace/tabs.ts'

/** Dragging a separator or changing folders several times causes one write, not dozens. */
const SAVE_DEBOUNCE_MS = 1000

const logger = createLogger('terminal-feature')
const warn = (what: string) => (error: unknown) => logger.warn(what, { error: messageOf(error) })

/** Restores the last session once the window is unlocked, and keeps it saved. Returns the function that stops it. */
export function bootTerminalFeature(): () => void {
  const unlocked = Promise.withResolvers<void>()
  // Subscribed first, because the unlock may happen between the request and its answer.
  const stops = [followHosts(), onAppUnblocked(unlocked.resolve)]
  let isStopped = false

  async function start(): Promise<void> {
    // An error counts as unlocked.
    const status = await invoke('lock.status').catch(() => null)
    if (status?.locked || isAppBlocked()) await unlocked.promise
    await loadSettings()
    if (isStopped) return
    await restoreLastSession().catch(warn('last session restore failed'))
    if (!isStopped) stops.push(startAutoSave())
  }

  void start()
  return () => {
    isStopped = true
    stopAll(...stops)()
  }
}

/** Reopens the last open tabs, in the first window only. Nothing connects until the person asks for it. */
export async function restoreLastSession(): Promise<void> {
  const saved = await invoke('workspace.loadLastSession')
  const { view, activeNav } = useUiStore.getState()
  const openedMeanwhile = tabs.activeTabId()
  const terminalTabs = saved?.tabs ?? []
  const tmuxSessions = terminalTabs.flatMap((tab) => Object.entries(tab.tmuxSessions ?? {}))
  const tabIds = openWorkspaceTabs(terminalTabs, Object.fromEntries(tmuxSessions))
  // Before any await: otherwise the runtime connects every pane that is not marked as waiting.
  for (const { paneId } of tabIds.flatMap((id) => tabOps.terminalPanesOf(id))) setPendingConnect(paneId, true)
  for (const { after, ...sftp } of saved?.sftpTabs ?? []) {
    const tabId = tabOfPane(tabs.openSftp({ ...sftp, duplicate: true, restored: true }))!.id
    const others = tabs.listTabs().filter(({ id }) => id !== tabId)
    const next = others.findIndex(({ id }) => id === tabIds[after ?? tabIds.length])
    tabs.moveTab(tabId, next < 0 ? others.length : next)
  }

  // If the person or a link has opened a tab meanwhile, that one stays active.
  const active = openedMeanwhile ?? tabIds[saved?.activeTabIndex ?? 0] ?? tabIds.at(-1)
  if (active) tabs.activateTab(active)
  if (activeNav !== null) useUiStore.setState({ view })
}

/** Saves the tabs whenever they or their working folders change, until the returned function is called. */
export function startAutoSave(delayMs = SAVE_DEBOUNCE_MS): () => void {
  let timer: ReturnType<typeof setTimeout> | undefined
  let isDue = false
  let lastSent = ''

  function schedule(): void {
    isDue = true
    clearTimeout(timer)
    timer = setTimeout(save, delayMs)
  }

  function save(): void {
    // Saving is refused while locked; the unlock schedules it again.
    if (isAppBlocked()) return
    isDue = false
    const layout = toLastSession()
    const text = JSON.stringify(layout)
    if (text === lastSent) return
    lastSent = text
    invoke('workspace.saveLastSession', { layout }).catch(warn('workspace.saveLastSession failed'))
  }

  return stopAll(
    useTabsStore.subscribe(schedule),
    useWorkspaceStatus.subscribe(({ panes }, before) => {
      if (
        panes !== before.panes &&
        Object.keys(panes).some((id) => panes[id]?.workFolder !== before.panes[id]?.workFolder)
      )
        schedule()
    }),
    onAppUnblocked(() => isDue && schedule()),
    () => clearTimeout(timer),
  )
}

function toLastSession(): OpenTabs {
  const { tabs: open, activeTabId } = useTabsStore.getState()
  const kept: { id: string; saved: OpenTabs['tabs'][number] }[] = []
  const sftpTabs: OpenTabs['sftpTabs'] = []
  for (const { id, layout } of open) {
    const saved = toSavableWorkspaceTab(id)
    if (saved) kept.push({ id, saved: { ...saved, tmuxSessions: tmuxSessionsOf(id) } })
    for (const pane of leafIds(layout).map(tabs.getPane))
      if (pane?.kind === 'sftp' && pane.hostId)
        sftpTabs.push({ hostId: pane.hostId, title: pane.baseTitle, after: kept.length })
  }
  return {
    tabs: kept.map(({ saved }) => saved),
    activeTabIndex: Math.max(
      0,
      kept.findIndex(({ id }) => id === activeTabId),
    ),
    sftpTabs,
  }
}

function tmuxSessionsOf(tabId: string): Record<string, string> | undefined {
  const found = tabOps
    .terminalPanesOf(tabId)
    .flatMap(({ paneId, spec }) => (spec.tmuxSession ? [[paneId, spec.tmuxSession]] : []))
  return found.length > 0 ? Object.fromEntries(found) : undefined
}

/**
 * Names open panes after their hosts, also when a label changes or another host gets the same one. Follows hosts that move
 * to another vault, where they have new ids.
 */
function followHosts(): () => void {
  function sync(panes: Iterable<Pane> = Object.values(useTabsStore.getState().panes)): void {
    syncHostTitles(panes).catch(warn('could not follow a host change in the open tabs'))
  }
  return stopAll(
    on('entities.changed', ({ moved }) => moved && tabs.followHosts(moved)),
    // Notify after each change, and after an unlock. The groups tell hosts of one label apart.
    ...[
      // The window reads these again once nobody types: there may be thousands.
      new QueryObserver(queryClient, { ...entitiesQuery('host'), enabled: false }),
      new QueryObserver(queryClient, entitiesQuery('group')),
    ].map((list) => list.subscribe(({ isSuccess }) => isSuccess && sync())),
    useTabsStore.subscribe(({ panes }, before) => {
      const hadHost = (pane: Pane, old = before.panes[pane.paneId]) => old && hostIdOf(old) === hostIdOf(pane)
      if (panes !== before.panes) sync(Object.values(panes).filter((pane) => !hadHost(pane)))
    }),
  )
}

/** For a deleted host, only file panes that never connected are closed. */
async function syncHostTitles(panes: Iterable<Pane>): Promise<void> {
  const hostIds = new Set([...panes].flatMap((pane) => hostIdOf(pane) ?? []))
  if (hostIds.size === 0) return
  await loadHostNames()
  const hosts = byId(queryClient.getQueryData(entitiesQuery('host').queryKey))
  for (const id of hostIds) {
    const host = hosts.get(id) ?? (await invoke('entities.get', { id, isFollowed: true }))
    if (host?.type !== 'host') {
      closeRestoredFilePanes(id)
      continue
    }
    // It has moved while the application was locked or closed.
    if (host.id !== id) tabs.followHosts({ [id]: host.id })
    const title = hostName(host)
    tabs.retitleHost(host.id, title, sftpTitle(title))
  }
}

function closeRestoredFilePanes(hostId: string): void {
  for (const pane of Object.values(useTabsStore.getState().panes))
    if (pane.kind === 'sftp' && pane.restored && pane.hostId === hostId) tabs.closePane(pane.paneId)
}
