/*
 * Tracks whether a drag of hosts is over an element and hands the dropped ids to the caller, who
 * spreads `dropProps` on the element.
 */
import { type ComponentProps, type DragEvent, useState } from 'react'
import { isAppBlocked } from '../../../state/lock.ts'
import { isHostDrag, readHostDrop } from '../model/drag.ts'

/** Makes an element a drop target for hosts, unless `onDrop` is undefined. */
export function useHostDrop(onDrop: ((hostIds: string[]) => void) | undefined) {
  const [isOver, setOver] = useState(false)
  function accept(event: DragEvent): void {
    if (!isHostDrag(event.dataTransfer)) return
    event.preventDefault()
    setOver(true)
  }
  const dropProps: ComponentProps<'div'> | undefined = onDrop && {
    onDragEnter: accept,
    onDragOver: accept,
    // Also fires on moving onto a child; the next `dragover` sets it again.
    onDragLeave: () => setOver(false),
    onDrop(event) {
      event.preventDefault()
      setOver(false)
      // While the app is blocked, the drop is consumed without effect.
      if (!isAppBlocked()) onDrop(readHostDrop(event.dataTransfer))
    },
  }
  return { isOver, dropProps }
}
