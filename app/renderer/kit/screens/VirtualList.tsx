import { useVirtualizer } from '@tanstack/react-virtual'
import {
  type ComponentProps,
  type ReactNode,
  type Ref,
  memo,
  useImperativeHandle,
  useLayoutEffect,
  useMemo,
  useRef,
  useState,
} from 'react'
import { flushSync } from 'react-dom'
import { cn } from '../cn.ts'
import { ListSkeleton } from './ListSkeleton.tsx'

export interface VirtualListHandle {
  /** Scrolls only as far as needed to show the row. */
  scrollToIndex: (index: number) => void
  scrollToTop: () => void
}

/** Other attributes are set on the scrolling element. Without a role, the list has no semantics. */
export interface VirtualListProps<Item> extends Omit<ComponentProps<'div'>, 'ref' | 'children'> {
  /** An array, or an object that creates its items on demand. */
  items: Pick<readonly Item[], 'length' | 'at'>
  /** In pixels. Rendered rows are measured. */
  estimateSize: number
  /**
   * For rows with state or focus, which must follow their item, or of different heights: a measured height is kept for
   * the key. By default a row is identified by its index, so that a new list costs nothing for the items out of view.
   * Pass a stable function: every new one lays out all rows again.
   */
  getKey?: (item: Item, index: number) => string | number
  renderItem: (item: Item, index: number) => ReactNode
  /**
   * Space above the first and below the last row in pixels. A padding class would shift the scroll positions by as
   * much.
   */
  inset?: number
  /** Rows rendered beyond each end of the visible area. Fewer are enough for high rows. */
  overscan?: number
  /** Shown while there are no items. */
  empty?: ReactNode
  /** Marks the list as busy, and shows a skeleton while it has no items. */
  loading?: boolean
  ref?: Ref<VirtualListHandle>
}

/** Enough that one step of the mouse wheel shows no gap before the next render. */
const OVERSCAN_ROWS = 6
/**
 * Near the top only this many rows get a position, and the rest is one blank space. Positioning 40,000 rows for each
 * letter of a search leaves a megabyte of garbage, and every twentieth letter would wait for the garbage collector.
 */
const TOP_ROWS = 400
/** A listbox or list may contain only its rows, so without any it has another role. */
const WITHOUT_ROWS = { role: 'group', 'aria-multiselectable': undefined } as const

/** Renders only the visible rows. Fills its parent's height, or is as high as its rows up to a `max-h-*`. */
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
  /** Where the list scrolls once it has rendered. */
  const [target, setTarget] = useState<{ top: number }>()
  /** Since a jump, the virtualizer may not know yet where the list is. */
  const hasJumped = useRef(false)
  const count = isNearTop ? Math.min(items.length, TOP_ROWS) : items.length
  // oxlint-disable-next-line react/incompatible-library -- nothing that it returns is memoised here
  const rows = useVirtualizer({
    count,
    getScrollElement: () => scroller.current,
    estimateSize: () => estimateSize,
    getItemKey: useMemo(
      () => getKey && ((index: number) => (index < items.length ? getKey(items.at(index)!, index) : index)),
      [items, getKey],
    ),
    paddingStart: inset,
    paddingEnd: inset + (items.length - count) * estimateSize,
    scrollPaddingStart: inset,
    scrollPaddingEnd: inset,
    overscan,
  })
  /** The rows there are rendered first, so that the browser lays out the list once, and not before and after them. */
  function scrollTo(top: number): void {
    if (top === rows.scrollOffset && !hasJumped.current) return
    hasJumped.current = false
    rows.scrollOffset = top
    setTarget({ top })
  }
  useImperativeHandle(ref, () => ({
    scrollToIndex(index) {
      const row = rows.getVirtualItems().find((one) => one.index === index)
      if (row) {
        // An earlier command may still be following its row, and would scroll back to it.
        rows.cancelScroll()
        const top = (hasJumped.current ? scroller.current!.scrollTop : rows.scrollOffset) ?? 0
        const height = rows.scrollRect?.height ?? 0
        return scrollTo(Math.min(row.start - inset, Math.max(top, row.end + inset - height)))
      }
      setTarget(undefined)
      hasJumped.current = true
      if (index < TOP_ROWS) return rows.scrollToIndex(index)
      // The row needs a position first, and the caller may be an effect, where `flushSync` is not allowed.
      queueMicrotask(() => {
        flushSync(() => setNearTop(false))
        rows.scrollToIndex(index)
      })
    },
    scrollToTop() {
      rows.cancelScroll()
      scrollTo(0)
    },
  }))
  useLayoutEffect(() => {
    if (!target) return
    scroller.current!.scrollTop = target.top
    // Rounded by the browser. The virtualizer ignores the event of a position that it has.
    const { scrollTop } = scroller.current!
    rows.scrollOffset = scrollTop
    // A hidden list does not scroll.
    if (Math.abs(scrollTop - target.top) >= 1) setTarget({ top: scrollTop })
  }, [rows, target])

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
        // The row with the cursor shows the focus ring.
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
              <Row items={items} index={index} render={renderItem} />
            </div>
          ))}
        </div>
      )}
    </div>
  )
}

interface RowProps {
  items: VirtualListProps<unknown>['items']
  index: number
  render(item: unknown, index: number): ReactNode
}

/** Scrolling alone keeps `render`, and leaves the rows as they are. */
const Row = memo(function Row(props: RowProps) {
  return props.render(props.items.at(props.index), props.index)
})
