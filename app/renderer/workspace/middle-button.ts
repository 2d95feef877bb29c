import type { MouseEvent } from 'react'
import { requestCloseTab } from './close-requests.ts'

const MIDDLE_BUTTON = 1

/**
 * Props for a tab. It closes when the button is released, which on Linux would otherwise paste into the focused
 * terminal.
 */
export const closedByMiddleButton = (tabId: string) => ({
  onMouseDown(event: MouseEvent): void {
    if (isForTab(event)) event.preventDefault()
  },
  onMouseUp(event: MouseEvent): void {
    if (!isForTab(event)) return
    event.preventDefault()
    requestCloseTab(tabId)
  },
})

/** In the field that renames the tab, the middle button pastes on Linux. */
const isForTab = ({ button, target }: MouseEvent): boolean =>
  button === MIDDLE_BUTTON && !(target instanceof HTMLInputElement)
