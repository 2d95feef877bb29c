import { type ComponentProps, type DragEvent, useState } from 'react'
import { isAppBlocked } from '../../../state/lock.ts'
import { isHostDrag, readHostDrop } from '../model/drag.ts'

/** Makes an element a place to drop hosts on, unless there is no `onDrop`. */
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
    onDragLeave: () => setOver(false),
    onDrop(event) {
      event.preventDefault()
      setOver(false)
      if (!isAppBlocked()) onDrop(readHostDrop(event.dataTransfer))
    },
  }
  return { isOver, dropProps }
}
