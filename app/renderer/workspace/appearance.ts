/*
 * Keeps the look of each pane in two maps: overrides set for the session, and a host theme. Every
 * write replaces one map with a changed copy, and zustand merges it, so the other map stays as it
 * is. Plain functions serve code outside React, and the hooks redraw a component when its own pane
 * changes.
 */
import { create } from 'zustand'
import { normalizeFontSize, normalizeLineHeight } from '#core-model/appearance/fonts'
import type { Settings } from '#core-model/settings/settings'
import { without } from '../state/without.ts'

/** Overrides of the look of one terminal. They last as long as the pane, and are never saved. */
export type SessionAppearance = Partial<
  Pick<
    Settings,
    'fontFamily' | 'fontSize' | 'lineHeight' | 'cursorStyle' | 'cursorBlink' | 'scrollback' | 'bell' | 'boldIsBright'
  > & { themeId: string; smartHighlight: boolean }
>

interface AppearanceStore {
  /** A pane without overrides has no entry. */
  byPane: Record<string, SessionAppearance>
  hostThemeByPane: Record<string, string | null>
}

/**
 * Shared, so that the hook gets the same reference each time for a pane without overrides. A new
 * object per call would count as a change.
 */
const NO_OVERRIDES: SessionAppearance = Object.freeze({})

export const useSessionAppearanceStore = create<AppearanceStore>(() => ({ byPane: {}, hostThemeByPane: {} }))
const { getState, setState } = useSessionAppearanceStore

export const getSessionAppearance = (paneId: string): SessionAppearance => getState().byPane[paneId] ?? NO_OVERRIDES

export const useSessionAppearance = (paneId: string): SessionAppearance =>
  useSessionAppearanceStore(({ byPane }) => byPane[paneId] ?? NO_OVERRIDES)

export function setSessionAppearance(paneId: string, patch: SessionAppearance): void {
  const next = { ...getSessionAppearance(paneId), ...patch }
  // Only a field named in the patch is normalized: `{ themeId }` neither touches an earlier size
  // nor adds one.
  if ('fontSize' in patch) next.fontSize = normalizeFontSize(patch.fontSize, 'desktop')
  if ('lineHeight' in patch) next.lineHeight = normalizeLineHeight(patch.lineHeight)
  setState(({ byPane }) => ({ byPane: { ...byPane, [paneId]: next } }))
}

export function clearSessionAppearance(paneId: string, field: keyof SessionAppearance): void {
  const { [field]: cleared, ...rest } = getSessionAppearance(paneId)
  if (cleared === undefined) return
  // Clearing `fontSize` from `{ fontSize: 16 }` leaves nothing, so the whole entry goes, as
  // `byPane` requires.
  if (Object.keys(rest).length === 0) resetSessionAppearance(paneId)
  else setState(({ byPane }) => ({ byPane: { ...byPane, [paneId]: rest } }))
}

export function resetSessionAppearance(paneId: string): void {
  if (paneId in getState().byPane) setState(({ byPane }) => ({ byPane: without(byPane, paneId) }))
}

/** A split or duplicated pane gets the theme of the original, but no other override. */
export function inheritSessionTheme(from: string, to: string): void {
  const { themeId } = getSessionAppearance(from)
  if (themeId) setSessionAppearance(to, { themeId })
}

export function setHostTheme(paneId: string, themeId: string | null): void {
  const { hostThemeByPane } = getState()
  // A first null is stored too, because a missing entry is undefined. Repeating the same value
  // notifies nobody.
  if (hostThemeByPane[paneId] !== themeId) setState({ hostThemeByPane: { ...hostThemeByPane, [paneId]: themeId } })
}

export const useHostTheme = (paneId: string): string | null =>
  useSessionAppearanceStore(({ hostThemeByPane }) => hostThemeByPane[paneId] ?? null)

/**
 * Unlike a reset, this also drops the host theme, so neither map keeps an entry for the pane.
 */
export function forgetPaneAppearance(paneId: string): void {
  resetSessionAppearance(paneId)
  const { hostThemeByPane } = getState()
  if (paneId in hostThemeByPane) setState({ hostThemeByPane: without(hostThemeByPane, paneId) })
}
