import { useVirtualizer } from '@tanstack/react-virtual'
import { type ComponentProps, type ReactNode, type Ref, useImperativeHandle, useMemo, useRef, useState } from 'react'
import { flushSync } from 'react-dom'
import { cn } from '../cn.ts'
import { ListSkeleton } from './ListSkeleton.tsx'

export interface VirtualListHandle {
  /** Scrolls no further than it takes to show the row. */
  scrollToIndex: (index: number) => void
}

/** Further attributes go to the scrolling element. Without a role among them the list has no semantics of its own. */
export interface VirtualListProps<Item> extends Omit<ComponentProps<'div'>, 'ref' | 'children'> {
  /** An array, or anything that makes its items when asked. */
  items: Pick<readonly Item[], 'length' | 'at'>
  /** In pixels. Rows are measured once they are drawn. */
  estimateSize: number
  /**
   * For rows with a state or the focus, which must follow their item. Without it a row is known by its place, and a new
   * list costs nothing for the items out of view. Keep it the same function: each new one has all rows laid out again.
   */
  getKey?: (item: Item) => string | number
  renderItem: (item: Item, index: number) => ReactNode
  /** Room above the first row and below the last, in pixels. A padding class would put the scrolling off by as much. */
  inset?: number
  /** Rows drawn beyond each end of the view. Fewer will do where rows are high. */
  overscan?: number
  /** Shown while there are no items. */
  empty?: ReactNode
  /** Marks the list as busy; while it has no items, a skeleton stands in for them. */
  loading?: boolean
  ref?: Ref<VirtualListHandle>
}

/** Enough that a turn of the wheel shows no gap before the next draw. */
const OVERSCAN_ROWS = 6
/**
 * Near the top only so many rows get a place, and the rest are blank space. Placing 40,000 for each letter of a search
 * leaves a megabyte behind, and every twentieth letter then waits for the garbage collector.
 */
const TOP_ROWS = 400
/** A listbox or a list may hold nothing but its rows. */
const WITHOUT_ROWS = { role: 'group', 'aria-multiselectable': undefined } as const

/** Draws only the rows in view. It fills its parent's height, or is as high as its rows up to a `max-h-*`. */
export function VirtualList<Item>(props: VirtualListProps<Item>) {
  const {
    items,
    estimateSize,
    getKey,
    renderItem,
    inset = 0,
    overscan = OVERSCAN_ROWS,
    empty,
    loading,
    ref,
    className,
    ...scrollerProps
  } = props
  const scroller = useRef<HTMLDivElement>(null)
  const [isNearTop, setNearTop] = useState(true)
  const count = isNearTop ? Math.min(items.length, TOP_ROWS) : items.length
  // oxlint-disable-next-line react/incompatible-library -- nothing that it returns is memoised here
  const rows = useVirtualizer({
    count,
    getScrollElement: () => scroller.current,
    estimateSize: () => estimateSize,
    getItemKey: useMemo(
      () => getKey && ((index: number) => (index < items.length ? getKey(items.at(index)!) : index)),
      [items, getKey],
    ),
    paddingStart: inset,
    paddingEnd: inset + (items.length - count) * estimateSize,
    scrollPaddingStart: inset,
    scrollPaddingEnd: inset,
    overscan,
  })
  useImperativeHandle(ref, () => ({
    scrollToIndex(index) {
      if (index < TOP_ROWS) return rows.scrollToIndex(index)
      // The row must have its place first, and the caller may be an effect, which cannot draw at once.
      queueMicrotask(() => {
        flushSync(() => setNearTop(false))
        rows.scrollToIndex(index)
      })
    },
  }))

  const shown = rows.getVirtualItems()
  return (
    <div
      ref={scroller}
      role="presentation"
      tabIndex={-1}
      aria-busy={loading || undefined}
      {...scrollerProps}
      {...(items.length === 0 && props.role && (loading || empty) ? WITHOUT_ROWS : undefined)}
      onScrollCapture={({ currentTarget }) => setNearTop(currentTarget.scrollTop < (TOP_ROWS / 4) * estimateSize)}
      className={cn(
        'min-h-0 overflow-y-auto -outline-offset-2 [overflow-anchor:none] preset:h-full',
        // The row with the cursor shows the focus.
        props['aria-activedescendant'] && 'outline-none',
        className,
      )}
    >
      {items.length === 0 && loading ? (
        <div className="h-full" style={{ paddingTop: inset }}>
          <ListSkeleton rowHeight={estimateSize} className="h-full" />
        </div>
      ) : items.length === 0 ? (
        empty
      ) : (
        <div role="presentation" style={{ height: rows.getTotalSize(), paddingTop: shown[0]?.start }}>
          {shown.map(({ key, index }) => (
            <div key={key} ref={rows.measureElement} role="presentation" data-index={index} className="flow-root">
              {renderItem(items.at(index)!, index)}
            </div>
          ))}
        </div>
      )}
    </div>
  )
}
