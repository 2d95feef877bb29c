/*
 * Works out the next tabs and panes from the current store and hands them to commit, directly or
 * through activate, replaceTab and placePane. A tab refers to its panes by id, so an operation
 * that rebuilds a pane under the same id leaves it in its place. Operations on a pane ignore an id
 * that matches nothing, as do closeTab and moveTab, while the others that take a tab id throw
 * through mustTab.
 */
import type { TabColor } from '#core-model/hosts/host-config'
import { newId } from '#core-model/ids'
import { useUiStore } from '../state/ui.ts'
import { forgetPaneAppearance, inheritSessionTheme } from './appearance.ts'
import { leafIds, mapPaneIds, removePane } from './layout.ts'
import {
  type Pane,
  type SftpPane,
  type TerminalSpec,
  baseTitleOf,
  clonePane,
  hostIdOf,
  hostTerminalTitle,
  numbered,
  sessionIdOf,
  terminalPane,
} from './panes.ts'
import {
  type Placement,
  activate,
  activeTab,
  commit,
  findTab,
  mustTab,
  newTab,
  placePane,
  replaceTab,
  tabOfPane,
  useTabsStore,
  withTab,
  withTabsAfter,
} from './tabs-store.ts'

/**
 * What openSftp needs to find or build a file pane. An open picker is looked for first; the pane
 * of a host is reused only without duplicate and where.
 */
export interface SftpOptions {
  hostId?: string | null
  sessionId?: string | null
  title?: string
  picker?: boolean
  /** Opens another pane even if the host already has one. */
  duplicate?: boolean
  /** Chooses among the host's open panes. */
  isReusable?: (paneId: string) => boolean
  where?: Placement
  origin?: TerminalSpec
  restored?: boolean
}

const current = useTabsStore.getState
const allPanes = (): Pane[] => Object.values(current().panes)

/**
 * Operations on whole tabs and single panes. The terminal runtime follows the store, and opens and closes the sessions.
 */
export const tabs = {
  /** Returns the new pane's id. */
  openSession(spec: TerminalSpec, placement?: Placement): string {
    const pane = terminalPane(spec, current().panes)
    // Before the pane exists, so that its terminal is created with that theme.
    if (placement?.fromPaneId) inheritSessionTheme(placement.fromPaneId, pane.paneId)
    try {
      placePane(pane, placement)
    } catch (error) {
      // placePane throws if the tab is full or missing, and the theme would then stay behind for a
      // pane that never existed.
      forgetPaneAppearance(pane.paneId)
      throw error
    }
    return pane.paneId
  },

  /** Returns the id of the new or existing pane. */
  openSftp(options: SftpOptions = {}): string {
    const open = reusableSftpPane(options)
    const pane = open ?? sftpPane(options)
    // Rebuilds the restored pane under its own id, which clears the mark and the session id, so
    // this happens only on its first reuse.
    if (open?.restored) tabs.retargetSftp(open.paneId, open.hostId)
    if (open) tabs.focusPane(open.paneId)
    else placePane(pane, options.where)
    return pane.paneId
  },

  openLogViewer(logId: string, title = 'Log'): string {
    const paneId = newId()
    placePane({ kind: 'log', paneId, title, logId })
    return paneId
  },

  /** Called when a host's label has changed. Each pane keeps its number. */
  retitleHost(hostId: string, label: string, sftpTitle: string): void {
    const panes = allPanes().flatMap((pane): Pane[] => {
      const base = pane.kind === 'terminal' ? hostTerminalTitle(label, pane.spec.tmuxSession) : sftpTitle
      // Cuts the old base off by its length and keeps the rest: web (3) with the base web leaves
      // the number, so the new title is shop (3).
      const title = base + pane.title.slice(baseTitleOf(pane).length)
      if (hostIdOf(pane) !== hostId || title === pane.title) return []
      if (pane.kind === 'terminal') return [{ ...pane, title, spec: { ...pane.spec, title: base } }]
      return pane.kind === 'sftp' ? [{ ...pane, title, baseTitle: base }] : []
    })
    if (panes.length > 0) commit({ panes })
  },

  /** Called when a quick connection has been saved as this host. */
  becomeHost(paneId: string, { id: hostId, label }: { id: string; label: string }): void {
    const pane = tabs.getPane(paneId)
    if (pane?.kind !== 'terminal') return
    const spec = { ...pane.spec, target: { hostId }, title: label }
    // Only the spec and the title change; the pane keeps its id and its session.
    commit({ panes: [{ ...pane, spec, title: numbered(current().panes, label, 'terminal', hostId, paneId) }] })
  },

  /** Called when hosts have moved to another vault, where they have new ids. */
  followHosts(newIds: Readonly<Record<string, string>>): void {
    const follow = (spec: TerminalSpec): TerminalSpec => {
      const newId = 'hostId' in spec.target ? newIds[spec.target.hostId] : undefined
      return newId === undefined ? spec : { ...spec, target: { hostId: newId } }
    }
    const panes = allPanes().flatMap((pane): Pane[] => {
      if (pane.kind === 'terminal') return [{ ...pane, spec: follow(pane.spec) }]
      if (pane.kind !== 'sftp') return []
      const hostId = newIds[pane.hostId ?? ''] ?? pane.hostId
      return [{ ...pane, hostId, ...(pane.origin && { origin: follow(pane.origin) }) }]
    })
    commit({ panes })
  },

  /** Called when the language has changed: these titles are texts of the window, and not names of hosts. */
  retitleHostless(pickerTitle: string, ownFilesTitle: string): void {
    const panes = allPanes().flatMap((pane): Pane[] => {
      if (pane.kind === 'terminal' && 'local' in pane.spec.target) return [{ ...pane, title: baseTitleOf(pane) }]
      // Panes tied to a host, a session or a quick connection are not named by these two texts,
      // and are left alone.
      if (pane.kind !== 'sftp' || pane.hostId || pane.sessionId || pane.origin) return []
      const base = pane.picker ? pickerTitle : ownFilesTitle
      return [{ ...pane, title: base + pane.title.slice(pane.baseTitle.length), baseTitle: base }]
    })
    if (panes.length > 0) commit({ panes })
  },

  /** A null host means the files of this computer. Without a title, the pane keeps its own. */
  retargetSftp(paneId: string, hostId: string | null, newTitle?: string): void {
    const pane = tabs.getPane(paneId)
    if (pane?.kind !== 'sftp') return
    const baseTitle = newTitle ?? pane.baseTitle
    const title = numbered(current().panes, baseTitle, 'sftp', hostId, paneId)
    // Built from nothing rather than spread, so that the picker and restored marks, the origin and
    // the old session are dropped. The pane id stays, and with it the place in the layout.
    commit({ panes: [{ kind: 'sftp', paneId, title, baseTitle, hostId, sessionId: null }] })
  },

  closePane(paneId: string): void {
    const tab = tabOfPane(paneId)
    if (!tab) return
    const layout = removePane(tab.layout, paneId)
    if (!layout) return tabs.closeTab(tab.id)
    const rest = leafIds(layout)
    // The pane that moves up into the freed index, or the last one if there is none: of four
    // panes, closing index 2 passes the focus to the old index 3, and closing index 3 passes it to
    // index 2.
    const heir = rest[leafIds(tab.layout).indexOf(paneId)] ?? rest.at(-1)!
    replaceTab({ ...tab, layout, focusedPaneId: tab.focusedPaneId === paneId ? heir : tab.focusedPaneId })
  },

  /** For a pane that has never been connected: whoever gives it up returns to where they opened it. */
  giveUpPane(paneId: string): void {
    // This and the next value are read before the pane closes, because closing removes the pane
    // and moves the focus.
    const openedFrom = tabs.getPane(paneId)?.openedFrom
    const isInUse = activeTab()?.focusedPaneId === paneId
    tabs.closePane(paneId)
    if (!isInUse) return
    // null means that the pane was opened outside the tabs view. If the pane it was opened from
    // has closed since, focusPane finds no tab and the focus stays where closePane put it.
    if (openedFrom === null) useUiStore.getState().showNav()
    else if (openedFrom) tabs.focusPane(openedFrom)
  },

  closeTab(tabId: string): void {
    const { tabs: open, activeTabId } = current()
    const at = open.findIndex(({ id }) => id === tabId)
    if (at < 0) return
    // The right neighbour, else the left one, and null if no other tab is open. It is used only if
    // the closed tab was active.
    const heir = (open[at + 1] ?? open[at - 1])?.id ?? null
    commit({ tabs: open.toSpliced(at, 1), activeTabId: activeTabId === tabId ? heir : activeTabId })
  },

  focusPane(paneId: string): void {
    const tab = tabOfPane(paneId)
    if (tab) activate(tab.id, tab.focusedPaneId === paneId ? {} : { tabs: withTab({ ...tab, focusedPaneId: paneId }) })
  },

  // mustTab rejects an unknown id, which activate would store as the active one without a check.
  activateTab: (tabId: string): void => activate(mustTab(tabId).id),

  setBroadcast: (tabId: string, broadcast: boolean): void => replaceTab({ ...mustTab(tabId), broadcast }),

  toggleViewMode(tabId: string): void {
    const tab = mustTab(tabId)
    replaceTab({ ...tab, viewMode: tab.viewMode === 'split' ? 'focus' : 'split' })
  },

  setTabColor(tabId: string, color?: TabColor): void {
    const { color: _, ...tab } = mustTab(tabId)
    replaceTab(color ? { ...tab, color } : tab)
  },

  /** A blank title restores the automatic one. */
  renameTab(tabId: string, text: string): void {
    const title = text.trim()
    replaceTab({ ...mustTab(tabId), title, customTitle: title !== '' })
  },

  /** Returns the copy's id. The copy does not broadcast, and belongs to no template. */
  duplicateTab(tabId: string): string {
    const { layout, focusedPaneId, title, customTitle, viewMode, color } = mustTab(tabId)
    const { panes } = current()
    const copies = new Map(leafIds(layout).map((paneId) => [paneId, clonePane(panes[paneId]!, newId(), panes)]))
    const copyOf = (paneId: string) => copies.get(paneId)!.paneId
    for (const paneId of copies.keys()) inheritSessionTheme(paneId, copyOf(paneId))
    const bare = newTab(mapPaneIds(layout, copyOf), copyOf(focusedPaneId))
    // A title that is not custom is carried over only until the commit, which derives it again
    // from the copied panes: a +1 becomes a (2) +1.
    const copy = { ...bare, title, customTitle, viewMode, ...(color && { color }) }
    activate(copy.id, { tabs: withTabsAfter(tabId, [copy]), panes: [...copies.values()] })
    return copy.id
  },

  moveTab(tabId: string, index: number): void {
    const tab = findTab(tabId)
    const others = current().tabs.filter((other) => other !== tab)
    // The index counts the other tabs only. One past the end appends, and a negative one is raised
    // to 0, since toSpliced would count it from the end.
    if (tab) commit({ tabs: others.toSpliced(Math.max(0, index), 0, tab) })
  },

  attachSession(paneId: string, sessionId: string | null): void {
    const pane = tabs.getPane(paneId)
    if (pane && 'sessionId' in pane) commit({ panes: [{ ...pane, sessionId }] })
  },

  /** Before the pane connects. What a person has typed may mean a saved host. */
  setTarget(paneId: string, target: TerminalSpec['target'], title?: string): void {
    // Leaves the pane itself out, so that its present title does not count as taken when the new
    // one is chosen.
    const { [paneId]: pane, ...others } = current().panes
    if (pane?.kind !== 'terminal') return
    const { protocol, tmuxSession } = pane.spec
    const spec = { target, protocol, ...(tmuxSession && { tmuxSession }), ...(title && { title }) }
    commit({ panes: [{ ...terminalPane(spec, others, paneId), sessionId: pane.sessionId }] })
  },

  listTabs: () => current().tabs.map((tab) => ({ ...tab, paneIds: leafIds(tab.layout) })),

  getPane: (paneId: string): Pane | undefined => current().panes[paneId],

  activeTabId: (): string | null => current().activeTabId,

  activeSessionId(): string | null {
    const tab = activeTab()
    return sessionIdOf(tab && tabs.getPane(tab.focusedPaneId))
  },
}

function reusableSftpPane(options: SftpOptions): SftpPane | undefined {
  const { picker, hostId, duplicate, where, isReusable = () => true } = options
  const panes = allPanes().filter((pane) => pane.kind === 'sftp')
  // An open picker is reused wherever it is, even if a placement is given.
  if (picker) return panes.find((pane) => pane.picker)
  if (!hostId || duplicate || where) return undefined
  return panes.find((pane) => pane.hostId === hostId && isReusable(pane.paneId))
}

function sftpPane({ hostId = null, sessionId = null, title, picker, restored, ...options }: SftpOptions): SftpPane {
  // A session id alone does not say what it is connected to. For a quick connection, the spec of
  // its terminal is therefore kept as the origin, unless the caller gives one.
  const terminals = sessionId && !hostId ? allPanes().filter((pane) => pane.kind === 'terminal') : []
  const origin =
    options.origin ?? terminals.find((pane) => pane.sessionId === sessionId && 'quick' in pane.spec.target)?.spec
  const baseTitle = title || 'SFTP'
  return {
    kind: 'sftp',
    paneId: newId(),
    title: numbered(current().panes, baseTitle, 'sftp', hostId),
    baseTitle,
    hostId,
    sessionId,
    ...(origin && { origin }),
    ...(restored && { restored }),
    ...(picker && { picker }),
  }
}
