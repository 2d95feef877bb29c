/*
 * Derives the element ids of a pane, its list and its rows from one another, and uses them to move
 * and test keyboard focus.
 */
import type { PaneModel } from './pane-model.ts'

export const paneElementId = ({ owner, side }: PaneModel): string => `sftp-${owner}-${side}`
export const listId = (pane: PaneModel): string => `${paneElementId(pane)}-list`
export const rowId = (pane: PaneModel, index: number): string => `${listId(pane)}-row-${index}`

/** Returns false if the pane has no visible list. */
export function focusList(pane: PaneModel): boolean {
  const list = document.getElementById(listId(pane))
  list?.focus()
  return document.activeElement === list
}

/**
 * True for focus on the pane itself or on something inside it; false while it is not rendered.
 */
export const hasFocus = (pane: PaneModel): boolean =>
  document.getElementById(paneElementId(pane))?.contains(document.activeElement) ?? false
