import { type ComponentProps, type MouseEvent, type ReactNode, useEffect, useState } from 'react'
import { createPortal } from 'react-dom'
import { i18n } from '../../i18n/i18n.ts'
import { cn } from '../cn.ts'
import { noteFocus } from '../layers/focus.ts'
import { IconButton } from '../controls/IconButton.tsx'
import { PointerButton } from '../controls/PointerButton.tsx'
import { MoreIcon } from '../icons.tsx'
import { type MenuEntry, orderMenuEntries } from '../layers/menu-entries.ts'
import { Menu } from '../layers/Menu.tsx'

export interface RowMenuProps {
  /**
   * A function is called when the menu opens. Its entries then stay, even if the row is reused for another record, until
   * it returns none: the record is gone.
   */
  items: readonly MenuEntry[] | (() => readonly MenuEntry[])
  /** The name of the "more" button. A function is called when there is one: a long list has no time for all its names. */
  label?: string | (() => string)
  /** Positions the "more" button. */
  moreClassName?: string
  /** Whether there is a "more" button only while the pointer is on the row or the menu is open. */
  moreOnHover?: boolean
  /** With the role "option", the button is only for the pointer: the list's own keys open the menu. */
  rowProps?: ComponentProps<'div'>
  selected?: boolean
  className?: string
  children: ReactNode
}

interface Opening {
  /** The position of the button or of the pointer. */
  anchor: DOMRect
  align: 'start' | 'end'
  build: () => readonly MenuEntry[]
  built: readonly MenuEntry[]
  returnTo: HTMLElement | undefined
}

/** One element for all rows, so that React skips it when a row renders again. */
const MORE_ICON = <MoreIcon />

/**
 * A row whose menu opens from its "more" button and on a right click. The menu is mounted only while open: closed ones
 * made a list take three times as long to render.
 */
export function RowMenu(props: RowMenuProps) {
  const { items, moreClassName, moreOnHover, rowProps, selected, className, children } = props
  const [opening, setOpening] = useState<Opening>()
  const [isPointed, setPointed] = useState(false)
  const isExpanded = opening?.align === 'end'
  const getLabel = () => (typeof props.label === 'function' ? props.label() : (props.label ?? i18n.t('actions.more')))
  const MoreButton = rowProps?.role === 'option' ? PointerButton : IconButton

  function open(anchor: DOMRect, align: Opening['align']) {
    const build = typeof items === 'function' ? items : () => items
    setOpening({ anchor, align, build, built: build(), returnTo: noteFocus()[0] })
  }

  function openAtPointer(event: MouseEvent<HTMLDivElement>) {
    rowProps?.onContextMenu?.(event)
    event.preventDefault()
    open(new DOMRect(event.clientX, event.clientY), 'start')
  }

  function openAtButton(event: MouseEvent) {
    event.stopPropagation()
    open(event.currentTarget.getBoundingClientRect(), 'end')
  }

  return (
    <>
      <div
        {...rowProps}
        data-selected={selected || undefined}
        className={className}
        onContextMenu={openAtPointer}
        {...(moreOnHover !== undefined && {
          // React misses that the pointer enters if another row has just made room for this one.
          onMouseOver: () => setPointed(true),
          onMouseLeave: () => setPointed(false),
        })}
      >
        {children}
        {(!moreOnHover || isPointed || isExpanded) && (
          <MoreButton
            label={getLabel()}
            aria-haspopup="menu"
            aria-expanded={isExpanded}
            className={cn('text-muted aria-expanded:bg-pressed', moreClassName)}
            onClick={openAtButton}
            onDoubleClick={(event: MouseEvent) => event.stopPropagation()}
          >
            {MORE_ICON}
          </MoreButton>
        )}
      </div>
      {opening && (
        <OpenMenu
          {...opening}
          items={typeof items === 'function' ? opening.built : items}
          label={getLabel()}
          onClose={() => setOpening(undefined)}
        />
      )}
    </>
  )
}

interface OpenMenuProps extends Opening {
  items: readonly MenuEntry[]
  label: string
  onClose: () => void
}

function OpenMenu({ anchor, align, build, returnTo, items, label, onClose }: OpenMenuProps) {
  // The row renders again when it loses its record. Only after that, a list knows its new records.
  useEffect(() => {
    if (build().length === 0) onClose()
  })
  return createPortal(
    <Menu
      open
      onOpenChange={onClose}
      items={orderMenuEntries(items)}
      align={align}
      // Beside the pointer, a long menu can use the window's whole height.
      side={align === 'start' ? 'right' : 'bottom'}
      returnFocus={() => returnTo}
      trigger={<span aria-label={label} className="fixed" style={boxOf(anchor)} />}
    />,
    document.body,
  )
}

const boxOf = ({ left, top, width, height }: DOMRect) => ({ left, top, width, height })
