/*
 * Gives folders and hosts the same behaviour whether they are shown as a list row or as a card.
 * EntryFrame collects the ARIA attributes, mouse handlers and drag props in one object and passes
 * it to FlatRow or RowMenu, so the two views differ only in layout. The handlers ask for the
 * screen at the moment they run, so an entry need not take it as a prop and render whenever it
 * changes.
 */
import type { ComponentProps, ReactNode } from 'react'
import type { Group, Host } from '#core-model/hosts/hosts'
import { cn } from '../../../kit/cn.ts'
import { FlatRow } from '../../../kit/screens/FlatRow.tsx'
import { RowMenu } from '../../../kit/screens/RowMenu.tsx'
import { entryDomId, entryKey } from '../model/entries.ts'
import { activate } from '../screen/actions.ts'
import { folderMenu, hostMenu } from '../screen/menus.ts'
import { useGetScreen } from '../screen/screen.ts'
import { chooseEntry, pointAt } from '../screen/selecting.ts'
import type { HostsView } from '../screen/view-settings.ts'

/** Props of every entry. Plain values only, so that a memoized entry renders only when one of them changes. */
export interface EntryProps {
  view: HostsView
  /** Whether the cursor is on it. */
  current: boolean
  viewOnly: boolean
  /**
   * Ends up in aria-posinset, which counts from 1, not from 0.
   */
  posInSet: number
  setSize: number
}

interface EntryFrameProps extends EntryProps {
  entry: Group | Host
  menuLabel: string
  selected?: boolean
  dropTarget?: boolean
  /**
   * Spread last into the row props, so a handler or attribute given here replaces one of the same
   * name.
   */
  dragProps: ComponentProps<'div'> | undefined
  children: ReactNode
}

/** The row or card of a folder or host: an option of the list box, with its clicks and its menu. */
export function EntryFrame(props: EntryFrameProps) {
  const { entry, view, current, selected = false, dropTarget, menuLabel } = props
  const getScreen = useGetScreen()
  // A function, so that the items are built from the screen as it is when they are requested.
  const menu = () => (entry.type === 'host' ? hostMenu(getScreen(), entry) : folderMenu(getScreen(), entry))
  // The element with the texts derives its id from this one, and aria-describedby refers to it, so
  // both have to change together. Its "contents" class gives it no box of its own, which lets the
  // children take part directly in the layout of the row or card.
  const id = entryDomId(entryKey(entry))
  const children = (
    <span id={`${id}-texts`} className="contents">
      {props.children}
    </span>
  )
  const rowProps: ComponentProps<'div'> = {
    id,
    role: 'option',
    'aria-label': entry.type === 'host' ? entry.label : entry.name,
    'aria-describedby': `${id}-texts`,
    'aria-selected': selected,
    'aria-posinset': props.posInSet,
    'aria-setsize': props.setSize,
    // Ctrl or Cmd asks for a toggle and Shift for a range. The two are independent, so both can be
    // set by one click.
    onClick: ({ ctrlKey, metaKey, shiftKey }) =>
      chooseEntry(getScreen(), entry, { toggle: ctrlKey || metaKey, range: shiftKey }),
    onDoubleClick: () => activate(getScreen(), entry),
    onContextMenu: () => pointAt(getScreen(), entry),
    ...props.dragProps,
  }
  if (view === 'list')
    return (
      <FlatRow
        menu={menu}
        menuLabel={menuLabel}
        rowProps={rowProps}
        selected={selected}
        current={current}
        dropTarget={dropTarget}
        className="h-row"
      >
        {children}
      </FlatRow>
    )
  // On a card, the dashed outline of a drop target takes precedence over the solid one of the
  // cursor. The menu button stays visible on the current card; on others it appears on hover or
  // while its menu is open.
  return (
    <RowMenu
      items={menu}
      label={menuLabel}
      moreClassName={cn(
        'absolute top-2 right-1.5 size-6',
        !current && 'hidden group-hover/card:flex aria-expanded:flex',
      )}
      rowProps={rowProps}
      selected={selected}
      className={cn(
        'group/card relative flex min-w-0 gap-3 rounded-lg border px-3 py-2.5 -outline-offset-1 outline-primary',
        selected || dropTarget
          ? 'border-primary/60 bg-primary-surface'
          : 'bg-surface shadow-control hover:bg-surface-hover',
        dropTarget ? 'outline-2 outline-dashed' : current && 'outline-2',
      )}
    >
      {children}
    </RowMenu>
  )
}
