import type { ComponentProps, ReactNode, SyntheticEvent } from 'react'
import { useTranslation } from 'react-i18next'
import { ContextMenu } from './ContextMenu.tsx'
import { IconButton } from './IconButton.tsx'
import { MoreIcon } from './icons.tsx'
import { type MenuEntry, orderMenuEntries } from './menu-entries.ts'
import { Menu } from './Menu.tsx'

export interface RowMenuProps {
  items: readonly MenuEntry[]
  /** Of the "more" button. */
  label?: string
  /** Places the "more" button. */
  moreClassName?: string
  /** False in a list whose own keys open the menu. */
  moreFocusable?: boolean
  rowProps?: ComponentProps<'div'>
  selected?: boolean
  className?: string
  children: ReactNode
}

/** A row whose actions open from its "more" button and from a right click. */
export function RowMenu(props: RowMenuProps) {
  const { items, label, moreClassName, moreFocusable = true, rowProps, selected, className, children } = props
  const { t } = useTranslation()
  const entries = orderMenuEntries(items)
  const more = (
    <IconButton size="sm" label={label ?? t('actions.more')} tabIndex={moreFocusable ? 0 : -1} className="text-muted">
      <MoreIcon />
    </IconButton>
  )
  return (
    <ContextMenu items={entries}>
      <div {...rowProps} data-selected={selected || undefined} className={className}>
        {children}
        <div className={moreClassName} onClick={keepFromRow} onDoubleClick={keepFromRow}>
          <Menu trigger={more} items={entries} align="end" />
        </div>
      </div>
    </ContextMenu>
  )
}

/** Clicks in the menu rise to the row too, although the menu is drawn elsewhere. */
const keepFromRow = (event: SyntheticEvent): void => event.stopPropagation()
