import type { DragEvent } from 'react'
import { isAppBlocked } from '../../state/lock.ts'
import { notifyPaneLimit } from '../../workspace/notices.ts'

// A drag inside the workspace carries the id of a pane or tab, and always moves it.

export const PANE_MIME = 'application/x-velmarch-pane'
export const TAB_MIME = 'application/x-velmarch-tab'

export function startDrag({ dataTransfer }: DragEvent, type: string, id: string): void {
  dataTransfer.setData(type, id)
  dataTransfer.effectAllowed = 'move'
}

/** Whether a drag has this type. Its data can be read only on drop. */
export const carries = ({ dataTransfer }: DragEvent, type: string): boolean => dataTransfer.types.includes(type)

/** Browsers also fire this event when the pointer moves onto a child of the target. */
export const hasLeft = ({ currentTarget, relatedTarget }: DragEvent): boolean =>
  !(relatedTarget instanceof Node && currentTarget.contains(relatedTarget))

/** Handles a drop, so that surrounding targets do not. The tab may be full, or the window locked since the drag began. */
export function takeDrop(event: DragEvent, rearrange: () => unknown): void {
  event.preventDefault()
  try {
    if (!isAppBlocked()) rearrange()
  } catch (error) {
    notifyPaneLimit(error)
  }
}
