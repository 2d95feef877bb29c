import { create } from 'zustand'
import type { ConnectProgress } from '#core-model/connect/connect-progress'
import type { Settings } from '#core-model/settings/settings'
import { without } from '../state/without.ts'
import { currentSettings, followSettings } from '../state/settings.ts'

export interface ConnectScreenConfig {
  mode: Settings['terminal.connectScreen']
  pace: Settings['terminal.connectPace']
  reducedMotion: boolean
}

export interface ConnectView {
  /** The paced record, which may lag behind the real one. */
  progress: ConnectProgress
  skippable: boolean
  motion?: unknown
}

/** Decides when the connect screen of one attempt is up, and what it draws. */
export interface ConnectScreenControl {
  update(progress: ConnectProgress | null): void
  configure(config: ConnectScreenConfig): void
  skip(): boolean
  view(): Omit<ConnectView, 'progress'> & { screen: ScreenState; progress?: ConnectProgress | null }
  dispose(): void
}

type ScreenState = 'hidden' | 'shown' | 'leaving'
type CreateControl = (config: ConnectScreenConfig, onChange: () => void) => ConnectScreenControl

/** By progress id, which is the session's for a terminal. */
interface ConnectProgressStore {
  byId: Record<string, ConnectProgress>
  screens: Record<string, 'shown' | 'leaving'>
  views: Record<string, ConnectView>
  /** The connection has just come up. */
  summaries: Record<string, true>
  /** The pane that shows an attempt that is no session of its own, such as a file pane's. */
  owners: Record<string, string>
  /** By pane id: its connect screen is up. */
  shown: Record<string, true>
  /** Null while no feature draws connect screens; every question is a dialog then. */
  createControl: CreateControl | null
}

export const SUMMARY_MS = 5000

export const useConnectProgress = create<ConnectProgressStore>(() => ({
  byId: {},
  screens: {},
  views: {},
  summaries: {},
  owners: {},
  shown: {},
  createControl: null,
}))
const { getState, setState } = useConnectProgress

const controls = new Map<string, ConnectScreenControl>()
const summaryTimers = new Map<string, ReturnType<typeof setTimeout>>()
/** Attempts that have come up while their screen was still on. */
const dueSummaries = new Set<string>()

/** The feature that draws connect screens brings their pacing along, so that a window without one loads none of it. */
export function registerConnectScreen(createControl: CreateControl): () => void {
  setState({ createControl })
  const stop = followSettings(['terminal.connectScreen', 'terminal.connectPace'], () => {
    for (const control of controls.values()) control.configure(screenConfig())
  })
  return () => {
    stop()
    setState({ createControl: null })
  }
}

/** Null: the attempt is no longer followed. */
export function applyConnectProgress(id: string, progress: ConnectProgress | null): void {
  const { byId, createControl } = getState()
  const before = byId[id]
  if (!progress) return forget(id)
  if (before?.startedAt === progress.startedAt && before.seq > progress.seq) return
  setState({ byId: { ...byId, [id]: progress } })

  const config = screenConfig()
  if (progress.phase === 'ready' && before && before.phase !== 'ready' && config.mode !== 'never') dueSummaries.add(id)
  const control = controls.get(id) ?? createControl?.(config, () => publish(id))
  if (control) controls.set(id, control)
  control?.configure(config)
  control?.update(progress)
  showDueSummary(id)
}

/** Possible only once the attempt is ready. */
export const skipConnectScreen = (id: string): boolean => controls.get(id)?.skip() ?? false

export const connectScreenOf = ({ screens }: ConnectProgressStore, id: string): ScreenState => screens[id] ?? 'hidden'

export function setConnectOwner(id: string, paneId: string | null): void {
  setState(({ owners }) => ({ owners: paneId ? { ...owners, [id]: paneId } : without(owners, id) }))
}

export function setConnectShown(paneId: string, isShown: boolean): void {
  const { shown } = getState()
  if (paneId in shown !== isShown) setState({ shown: isShown ? { ...shown, [paneId]: true } : without(shown, paneId) })
}

function screenConfig(): ConnectScreenConfig {
  const { 'terminal.connectScreen': mode, 'terminal.connectPace': pace } = currentSettings()
  return { mode, pace, reducedMotion: matchMedia('(prefers-reduced-motion: reduce)').matches }
}

function publish(id: string): void {
  const view = controls.get(id)?.view()
  const { screens, views } = getState()
  if (view?.progress && view.screen !== 'hidden') {
    const { screen, progress, skippable, motion } = view
    setState({ screens: { ...screens, [id]: screen }, views: { ...views, [id]: { progress, skippable, motion } } })
  } else setState({ screens: without(screens, id), views: without(views, id) })
  showDueSummary(id)
}

function showDueSummary(id: string): void {
  const { screens, byId, summaries } = getState()
  if (id in screens || !dueSummaries.delete(id) || byId[id]?.phase !== 'ready') return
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
  setState(({ byId, screens, views }) => ({
    byId: without(byId, id),
    screens: without(screens, id),
    views: without(views, id),
  }))
}
