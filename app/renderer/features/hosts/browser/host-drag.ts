/*
 * Carries host ids through the browser's drag and drop. The start of a drag writes them as JSON
 * under a MIME type of their own; a drop target recognises that type while the drag is over it and
 * reads the ids back on the drop.
 */
import { type ComponentProps, type DragEvent, useState } from 'react'
import { isAppBlocked } from '../../../state/lock.ts'

/** Makes an element a drop target for hosts, unless `onDrop` is undefined. */
export function useHostDrop(onDrop: ((hostIds: string[]) => void) | undefined) {
  const [isOver, setOver] = useState(false)
  function accept(event: DragEvent): void {
    if (!isHostDrag(event.dataTransfer)) return
    // Without this the browser refuses the drop.
    event.preventDefault()
    setOver(true)
  }
  const dropProps: ComponentProps<'div'> | undefined = onDrop && {
    onDragEnter: accept,
    onDragOver: accept,
    onDragLeave: () => setOver(false),
    onDrop(event) {
      event.preventDefault()
      setOver(false)
      if (!isAppBlocked()) onDrop(readHostDrop(event.dataTransfer))
    },
  }
  return { isOver, dropProps }
}

export const HOST_DRAG_MIME = 'application/x-velmarch-host-ids'

export function startHostDrag(data: DataTransfer, hostIds: readonly string[]): void {
  data.setData(HOST_DRAG_MIME, JSON.stringify(hostIds))
  data.effectAllowed = 'move'
}

/**
 * Checks the type alone, as browsers withhold the data until the drop.
 */
const isHostDrag = (data: DataTransfer): boolean => data.types.includes(HOST_DRAG_MIME)

export function readHostDrop(data: DataTransfer): string[] {
  try {
    const ids: unknown = JSON.parse(data.getData(HOST_DRAG_MIME))
    // `["a", 1]` gives `["a"]`; JSON that is no array gives no ids.
    return Array.isArray(ids) ? ids.filter((id) => typeof id === 'string') : []
  } catch {
    // The data may come from any other program.
    return []
  }
}
