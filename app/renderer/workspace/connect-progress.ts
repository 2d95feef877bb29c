import { create } from 'zustand'
import type { ConnectProgress, ConnectWaypoint } from '#core-model/connect/connect-progress'
import type { Settings } from '#core-model/settings/settings'
import { connectSummary, formatConnectText } from '../format/connect.ts'
import { without } from '../state/without.ts'
import { wantsReducedMotion } from '../theme/media.ts'
import { currentSettings, followSettings } from '../state/settings.ts'
import type { Pane } from './panes.ts'

export interface ConnectScreenConfig {
  mode: Settings['terminal.connectScreen']
  pace: Settings['terminal.connectPace']
  reducedMotion: boolean
}

export type ScreenState = 'hidden' | 'shown' | 'leaving'

/** The current movement of the boat in a connect screen. */
export interface ConnectPaceMotion {
  /** "stepped" is for reduced motion. */
  kind: 'full' | 'quick' | 'stepped'
  beat: 'depart' | 'sail' | 'hold' | 'settle' | 'arrive' | 'leave' | 'done'
  /** The index of the next waypoint. */
  stop: number
  from: number
  to: number
  /** When the beat began, in wall-clock time. */
  at: number
  ms: number
  ease: 'inout' | 'out'
  arriveMs: number
  leaveMs: number
}

export interface ConnectScreenView {
  screen: Exclude<ScreenState, 'hidden'>
  /** The progress to display, which may be behind the real one. */
  progress: ConnectProgress
  skippable: boolean
  motion?: ConnectPaceMotion
}

/** Decides when the connect screen for a series of attempts is visible, and what it shows. */
export interface ConnectScreenControl {
  update(progress: ConnectProgress | null): void
  configure(config: ConnectScreenConfig): void
  skip(): boolean
  /** Undefined while the screen is hidden. */
  view(): ConnectScreenView | undefined
  dispose(): void
}

type CreateControl = (config: ConnectScreenConfig, onChange: () => void) => ConnectScreenControl

/** By progress id. For a terminal, that is its session id. */
interface ConnectProgressStore {
  byId: Record<string, ConnectProgress>
  /** The visible screens. */
  views: Record<string, ConnectScreenView>
  /** Set for a few seconds after the connection is up. */
  summaries: Record<string, true>
  /** The pane that shows an attempt without a session, such as a file pane. */
  owners: Record<string, string>
  /** Null if no feature provides connect screens; every question is then a dialog. */
  createControl: CreateControl | null
}

export const SUMMARY_MS = 5000

export const useConnectProgress = create<ConnectProgressStore>(() => ({
  byId: {},
  views: {},
  summaries: {},
  owners: {},
  createControl: null,
}))
const { getState, setState } = useConnectProgress

const controls = new Map<string, ConnectScreenControl>()
const summaryTimers = new Map<string, ReturnType<typeof setTimeout>>()
/** Attempts that became ready while their screen was still visible. */
const dueSummaries = new Set<string>()
/** The progress ids of the first connections since the window opened, by route. */
const firstToReach = new Map<string, string>()

/** Called by the feature that provides connect screens, so that a window without it does not load their animation. */
export function registerConnectScreen(createControl: CreateControl): () => void {
  setState({ createControl })
  const stop = followSettings(['terminal.connectScreen', 'terminal.connectPace'], () => {
    for (const [id, control] of controls) control.configure(screenConfig(getState().byId[id]))
  })
  return () => {
    stop()
    for (const id of controls.keys()) forget(id)
    firstToReach.clear()
    setState({ createControl: null })
  }
}

/** Null ends the tracking of the attempt. */
export function applyConnectProgress(id: string, progress: ConnectProgress | null): void {
  const { byId, createControl } = getState()
  const before = byId[id]
  if (!progress) return forget(id)
  if (before?.startedAt === progress.startedAt && before.seq > progress.seq) return
  setState({ byId: { ...byId, [id]: progress } })

  const route = routeOf(progress.waypoints)
  if (progress.phase === 'ready' && !firstToReach.has(route)) firstToReach.set(route, id)
  const config = screenConfig(progress)
  if (progress.phase === 'ready' && before && before.phase !== 'ready' && config.mode !== 'never') dueSummaries.add(id)
  const control = controls.get(id) ?? createControl?.(config, () => publish(id))
  if (control) controls.set(id, control)
  control?.configure(config)
  control?.update(progress)
  showDueSummary(id)
}

/** Only possible when the attempt is ready. */
export const skipConnectScreen = (id: string): boolean => controls.get(id)?.skip() ?? false

export function setConnectOwner(id: string, paneId: string | null): void {
  setState(({ owners }) => ({ owners: paneId ? { ...owners, [id]: paneId } : without(owners, id) }))
}

function screenConfig(progress?: ConnectProgress): ConnectScreenConfig {
  const { 'terminal.connectScreen': mode, 'terminal.connectPace': pace } = currentSettings()
  const config = { mode, pace, reducedMotion: wantsReducedMotion() }
  // The route is known within milliseconds. Until then, nobody can tell whether there is a way to sail.
  const hasRoute = progress?.waypoints.some(({ kind }) => kind === 'destination')
  if (hasRoute === false && progress?.phase === 'connecting') return { ...config, pace: 'off' }
  if (!progress || !wasReachedBefore(progress)) return config
  return { ...config, mode: mode === 'always' ? 'slow' : mode, pace: 'off' }
}

/** Only the first terminal on a machine sails there: people connect to the same ones all day. */
function wasReachedBefore({ id, waypoints }: ConnectProgress): boolean {
  return (firstToReach.get(routeOf(waypoints)) ?? id) !== id
}

const routeOf = (waypoints: readonly ConnectWaypoint[]): string =>
  JSON.stringify(waypoints.map(({ hostId, address, port }) => [hostId, address, port]))

function publish(id: string): void {
  const view = controls.get(id)?.view()
  setState(({ views }) => ({ views: view ? { ...views, [id]: view } : without(views, id) }))
  showDueSummary(id)
}

function showDueSummary(id: string): void {
  const { views, byId, summaries } = getState()
  if (id in views || !dueSummaries.delete(id) || byId[id]?.phase !== 'ready') return
  clearTimeout(summaryTimers.get(id))
  setState({ summaries: { ...summaries, [id]: true } })
  const hide = () => {
    summaryTimers.delete(id)
    setState((state) => ({ summaries: without(state.summaries, id) }))
  }
  summaryTimers.set(id, setTimeout(hide, SUMMARY_MS))
}

function forget(id: string): void {
  controls.get(id)?.dispose()
  controls.delete(id)
  dueSummaries.delete(id)
  setState(({ byId, views }) => ({ byId: without(byId, id), views: without(views, id) }))
}

/** "Connected in 0.4 s", for the first seconds after a remote terminal has connected. */
export function useConnectSummary(pane: Pane): string | undefined {
  const id = pane.kind === 'terminal' ? pane.sessionId : null
  const progress = useConnectProgress(({ byId, summaries }) => (id && summaries[id] ? byId[id] : undefined))
  if (!progress || progress.protocol === 'local' || progress.protocol === 'serial') return undefined
  const summary = connectSummary(progress)
  return summary && formatConnectText(summary)
}
