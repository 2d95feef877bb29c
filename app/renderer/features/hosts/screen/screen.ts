import { createContext, use, useCallback, useEffect, useMemo, useState } from 'react'
import type { Settings } from '#core-model/settings/settings'
import { reportError } from '../../../kit/layers/toast.ts'
import { EMPTY_SELECTION, type Selection } from '../../../kit/screens/selection.ts'
import { useGroups, useHosts, useTags, useVaults } from '../../../state/entities.ts'
import { useHostContext } from '../../../state/host-resolver.ts'
import { patchSettings, useSettings } from '../../../state/settings.ts'
import { useSshConfigLink } from '../../../state/ssh-config-link.ts'
import type { useTeamPolicy } from '../../../state/team-policy.ts'
import { useUiStore } from '../../../state/ui.ts'
import { useLeftBehind } from '../../../workspace/left-behind.ts'
import { type Panes, hostIdOf, sessionIdOf } from '../../../workspace/panes.ts'
import { useFileConnections } from '../../../workspace/files/connections.ts'
import { type PaneStatus, statusDot, useWorkspaceStatus } from '../../../workspace/status.ts'
import { useTabsStore } from '../../../workspace/tabs-store.ts'
import { type BrowseInput, browse, libraryOf, prepareSearch } from '../model/browse.ts'
import { type Entries, type EntryKey, entryIndex, hostsWithIds } from '../model/entries.ts'
import { useLastUsed } from '../model/last-used.ts'
import type { OpenDialog } from './dialog-props.ts'

/** State that is reset when the screen is left, apart from the open folder. */
interface ScreenState extends Pick<BrowseInput, 'query' | 'tagIds' | 'tagMatch' | 'openGroupId'> {
  /** Undefined for all vaults. */
  vaultId?: string
  /** Like the cursor, this may refer to hosts that a search hides. */
  selection: Selection
  cursor: EntryKey | null
  /** What was listed when the cursor was moved, and by which filter. */
  listed?: { entries: Entries; filter: string }
  /** In a window too narrow for both, the detail covers the list. */
  isDetailOpen: boolean
  dialog?: OpenDialog
  /** Loaded only if there is a team vault. */
  policy?: ReturnType<typeof useTeamPolicy>
}

/** The state of the hosts screen and everything derived from it. Its operations are functions of this. */
export type Screen = ReturnType<typeof useScreen>

/** Returns the current screen. Used by the event handlers of entries, which do not re-render whenever it changes. */
export const ScreenContext = createContext<(() => Screen) | null>(null)

const INITIAL: Omit<ScreenState, 'openGroupId'> = {
  query: '',
  tagIds: [],
  tagMatch: 'all',
  selection: EMPTY_SELECTION,
  cursor: null,
  isDetailOpen: false,
}
const NONE: never[] = []

export function useScreen() {
  const [state, setState] = useState<ScreenState>(() => ({
    ...INITIAL,
    openGroupId: useUiStore.getState().hostsFolderId,
  }))
  const set = useCallback((change: Partial<ScreenState> | ((current: ScreenState) => Partial<ScreenState>)) => {
    setState((current) => ({ ...current, ...(typeof change === 'function' ? change(current) : change) }))
  }, [])
  const { query, tagIds, tagMatch, openGroupId, selection, cursor } = state
  useEffect(() => useUiStore.setState({ hostsFolderId: openGroupId }), [openGroupId])
  const { hostsSort: sort, hostsView: view, hostsGroupByTag: groupByTag } = useSettings(({ settings }) => settings)

  const vaults = useVaults().data ?? NONE
  // Access to a vault can be revoked while it is shown.
  const vaultId = vaults.find(({ id }) => id === state.vaultId)?.id
  const { library, isLoading, error } = useLibrary(vaultId)
  const lastUsed = useLastUsed()
  useEffect(() => {
    const waiting = requestIdleCallback(() => prepareSearch(library, sort, lastUsed))
    return () => cancelIdleCallback(waiting)
  }, [library, sort, lastUsed])

  const result = useMemo(
    () => browse(library, { query, tagIds, tagMatch, openGroupId, sort, lastUsed, groupByTag }),
    [library, query, tagIds, tagMatch, openGroupId, sort, lastUsed, groupByTag],
  )
  const selected = useMemo(() => hostsWithIds(library.hosts, selection.ids), [library, selection])
  const only = useMemo(
    // "Connect" must never belong to a host that a search hides.
    () => (selected.length === 1 ? result.hosts.find(({ id }) => id === selected[0]!.id) : undefined),
    [selected, result],
  )
  const isUntouched = selected.length === 0 && !result.flat
  const shown =
    only ?? (isUntouched ? (result.hosts.find(({ id }) => id === lastShownId) ?? result.hosts[0]) : undefined)
  useEffect(() => {
    if (only) lastShownId = only.id
  }, [only])
  const cursorIndex = useMemo(() => entryIndex(result, cursor), [result, cursor])

  return {
    ...state,
    set,
    sort,
    view,
    groupByTag,
    vaults,
    vaultId,
    library,
    isLoading,
    error,
    lastUsed,
    result,
    selected,
    /** The host in the detail. There is always something to read, though nothing is selected that a key could delete. */
    shown,
    /** Index among the visible entries; -1 without a cursor or while its entry is hidden. */
    cursorIndex,
    filter: JSON.stringify([vaultId, query, tagIds, tagMatch, openGroupId]),
    live: useLiveSessions(),
    withFiles: useHostsWithFiles(),
    link: useSshConfigLink(),
  }
}

export function useGetScreen(): () => Screen {
  const getScreen = use(ScreenContext)
  if (!getScreen) throw new Error('useGetScreen must be used inside the hosts screen')
  return getScreen
}

/** Filtered here and not in the request, so that choosing a vault fetches nothing. */
function useLibrary(vaultId: string | undefined) {
  const [hosts, groups, tags] = [useHosts(), useGroups(), useTags()]
  const { targetOf } = useHostContext()
  const isLoading = !hosts.data || !groups.data || !tags.data
  const library = useMemo(() => {
    // All or nothing: hosts that arrive before their groups would briefly show at the top level.
    if (!hosts.data || !groups.data || !tags.data) return libraryOf(NONE, NONE, NONE, targetOf)
    const limited = <Row extends { vaultId: string }>(rows: Row[]) =>
      vaultId === undefined ? rows : rows.filter((row) => row.vaultId === vaultId)
    return libraryOf(limited(hosts.data), limited(groups.data), limited(tags.data), targetOf)
  }, [hosts.data, groups.data, tags.data, vaultId, targetOf])
  return { library, isLoading, error: isLoading ? (hosts.error ?? groups.error ?? tags.error) : null }
}

export type HostsView = Settings['hostsView']

/** Updates the screen at once, and keeps the choice even if saving it fails. */
export function patchHostsView(patch: Partial<Pick<Settings, 'hostsSort' | 'hostsView' | 'hostsGroupByTag'>>): void {
  useSettings.setState(({ settings }) => ({ settings: { ...settings, ...patch } }))
  patchSettings(patch).catch(reportError)
}

/** The host that was last looked at. */
let lastShownId: string | undefined

export type LiveState = 'connected' | 'connecting' | 'waiting' | 'failed'

/** The terminal of this window for each host, by host id. */
type LiveSessions = ReadonlyMap<string, { paneId: string; state: LiveState }>

const LIVE_STATES: Partial<Record<PaneStatus['state'], LiveState>> = {
  ready: 'connected',
  connecting: 'connecting',
  authenticating: 'connecting',
  reconnecting: 'connecting',
}
const RANKS: Record<LiveState, number> = { connected: 2, connecting: 1, waiting: 1, failed: 0 }

/** A host is also connected while only its files are open, even if a terminal has failed. */
export function liveStateOf({ live, withFiles }: Pick<Screen, 'live' | 'withFiles'>, hostId: string) {
  const state = live.get(hostId)?.state
  return withFiles.has(hostId) && (!state || state === 'failed') ? 'connected' : state
}

function useHostsWithFiles(): ReadonlySet<string | null> {
  const panes = useTabsStore((workspace) => workspace.panes)
  const connections = useFileConnections()
  return useMemo(
    () =>
      new Set(Object.values(panes).map((pane) => (connections[pane.paneId] === 'connected' ? hostIdOf(pane) : null))),
    [panes, connections],
  )
}

function useLiveSessions(): LiveSessions {
  const panes = useTabsStore((workspace) => workspace.panes)
  const statuses = useWorkspaceStatus((status) => status.panes)
  const leftBehind = useLeftBehind(({ sessionIds }) => sessionIds)
  return useMemo(() => liveSessions(panes, statuses, leftBehind), [panes, statuses, leftBehind])
}

/**
 * The newest pane of a host is used, but a connected one is preferred to one that is connecting, and that to one that has
 * failed. One that is still connected to where the host led before it was edited does not count.
 */
function liveSessions(panes: Panes, statuses: Record<string, PaneStatus>, leftBehind: readonly string[]): LiveSessions {
  const live = new Map<string, { paneId: string; state: LiveState }>()
  for (const pane of Object.values(panes)) {
    const hostId = pane.kind === 'terminal' ? hostIdOf(pane) : null
    const status = statuses[pane.paneId]
    const hasFailed = statusDot(status) === 'error'
    const state = hasFailed ? 'failed' : status?.asking ? 'waiting' : LIVE_STATES[status?.state ?? 'idle']
    if (hostId === null || !state || leftBehind.includes(sessionIdOf(pane) ?? '')) continue
    const other = live.get(hostId)?.state ?? state
    if (RANKS[state] >= RANKS[other]) live.set(hostId, { paneId: pane.paneId, state })
  }
  return live
}
