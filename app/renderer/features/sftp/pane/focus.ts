import type { PaneModel } from './pane-model.ts'

export const listId = ({ owner, side }: PaneModel): string => `sftp-${owner}-${side}`
export const rowId = (pane: PaneModel, index: number): string => `${listId(pane)}-row-${index}`

/** Whether the pane has a list on screen to take it. */
export function focusList(pane: PaneModel): boolean {
  const list = document.getElementById(listId(pane))
  list?.focus()
  return list !== null
}

export const hasFocus = (pane: PaneModel): boolean =>
  document.getElementById(listId(pane))?.closest('section')?.contains(document.activeElement) ?? false
