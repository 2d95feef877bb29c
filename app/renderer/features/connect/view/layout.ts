import { type RefObject, useLayoutEffect, useState } from 'react'

export interface Size {
  width: number
  height: number
}

// All in rem.
const COMPACT_BELOW: Size = { width: 26, height: 20 }
const ROW_REM_PER_STOP = 7
const LIST_FROM_REM = 30
const COLUMN_REM = { min: 33, max: 44 }

/** The layout for a view of this size. `room` must match the column width in connect.css. */
export function layoutOf({ width, height }: Size, stops: number, variant: 'page' | 'overlay') {
  const compact = width < COMPACT_BELOW.width || height < COMPACT_BELOW.height
  const pane = width - (variant === 'overlay' ? 1.5 : 0)
  const room = Math.min(pane, Math.max(0.6 * pane, COLUMN_REM.min), COLUMN_REM.max) - (compact ? 1.5 : 3)
  const layout = room >= stops * ROW_REM_PER_STOP ? 'row' : 'column'
  return { compact, layout, hasRoomForList: !compact && height >= LIST_FROM_REM } as const
}

/** Measured before the first paint, and again at every change. */
export function useSizeRem(element: RefObject<HTMLElement | null>): Size {
  const [size, setSize] = useState<Size>({ width: COLUMN_REM.max, height: LIST_FROM_REM })
  useLayoutEffect(() => {
    const box = element.current!
    function measure(): void {
      const rem = parseFloat(getComputedStyle(document.documentElement).fontSize)
      if (box.offsetWidth > 0) setSize({ width: box.offsetWidth / rem, height: box.offsetHeight / rem })
    }
    measure()
    const observer = new ResizeObserver(measure)
    observer.observe(box)
    return () => observer.disconnect()
  }, [element])
  return size
}
