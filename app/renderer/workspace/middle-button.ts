import type { MouseEvent } from 'react'
import { requestCloseTab } from './close-requests.ts'

const MIDDLE_BUTTON = 1

/**
 * Props for a tab. It closes when the button is released, which on Linux would otherwise paste into the focused
 * terminal.
 */
export const closedByMiddleButton = (tabId: string) => ({
  onMouseDown(event: MouseEvent): void {
    if (event.button === MIDDLE_BUTTON) event.preventDefault()
  },
  onMouseUp(event: MouseEvent): void {
    if (event.button !== MIDDLE_BUTTON) return
    event.preventDefault()
    requestCloseTab(tabId)
  },
})
