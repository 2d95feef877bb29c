/*
 * Decides whether the sidebar is collapsed: a stored choice wins, and without one the window's
 * width decides. The hook and the toggle apply the same rule, the first by subscribing and the
 * second by reading once.
 */
import { useSyncExternalStore } from 'react'
import { onMediaChange } from '../theme/media.ts'
import { UI_SCALE_ROOT_PX, type UiScale, currentUiScale, subscribeUiScale } from '../theme/scale.ts'
import { useUiStore, writeSidebarPreference } from '../state/ui.ts'

const SIDEBAR_AUTO_COLLAPSE_REM = 62.5

/**
 * With a 16 px root this gives 62.5 × 16 = 1000, so the query says 999.98 px and a window of
 * exactly 1000 px stays wide.
 */
const sidebarAutoCollapsePx = (scale: UiScale): number => SIDEBAR_AUTO_COLLAPSE_REM * UI_SCALE_ROOT_PX[scale]

/** In pixels, because rem in a media query ignores the root's font size. */
const narrowQuery = (): string => `(max-width: ${sidebarAutoCollapsePx(currentUiScale()) - 0.02}px)`

const isNarrow = (): boolean => matchMedia(narrowQuery()).matches

function subscribeNarrow(onChange: () => void): () => void {
  let stopQuery = onMediaChange(narrowQuery(), onChange)
  const stopScale = subscribeUiScale(() => {
    // The query's text contains the scale, so a new scale needs a new query, whose answer may
    // differ without a resize.
    stopQuery()
    stopQuery = onMediaChange(narrowQuery(), onChange)
    onChange()
  })
  return () => {
    stopQuery()
    stopScale()
  }
}

const isSidebarCollapsed = (): boolean => useUiStore.getState().sidebarCollapsed ?? isNarrow()

export function useSidebarCollapsed(): boolean {
  const narrow = useSyncExternalStore(subscribeNarrow, isNarrow)
  return useUiStore(({ sidebarCollapsed }) => sidebarCollapsed ?? narrow)
}

/** After the first toggle, the window's width no longer matters. */
export function toggleSidebar(): void {
  const collapsed = !isSidebarCollapsed()
  useUiStore.getState().setSidebarCollapsed(collapsed)
  writeSidebarPreference(collapsed)
}
