import type { DragEvent } from 'react'
import { isAppBlocked } from '../../state/lock.ts'
import { notifyPaneLimit } from '../../workspace/notices.ts'

// A drag inside the workspace carries the id of a pane or of a tab, and only ever moves it.

export const PANE_MIME = 'application/x-velmarch-pane'
export const TAB_MIME = 'application/x-velmarch-tab'

export function startDrag({ dataTransfer }: DragEvent, type: string, id: string): void {
  dataTransfer.setData(type, id)
  dataTransfer.effectAllowed = 'move'
}

/** Its data can be read only at the drop. */
export const carries = ({ dataTransfer }: DragEvent, type: string): boolean => dataTransfer.types.includes(type)

/** Passing over a child of the target counts as leaving too. */
export const hasLeft = ({ currentTarget, relatedTarget }: DragEvent): boolean =>
  !(relatedTarget instanceof Node && currentTarget.contains(relatedTarget))

/** Takes the drop from whatever lies around the target. A tab may be full, and the lock may fall during a drag. */
export function takeDrop(event: DragEvent, rearrange: () => unknown): void {
  event.preventDefault()
  try {
    if (!isAppBlocked()) rearrange()
  } catch (error) {
    notifyPaneLimit(error)
  }
}
