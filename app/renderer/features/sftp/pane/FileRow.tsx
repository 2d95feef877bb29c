/*
 * Draws one folder entry as a selectable option and turns mouse actions on it into calls on the
 * pane. The row holds no state of its own: whether it is selected, current or a drop target
 * arrives through props, while clicks leave as dispatched actions. Double clicks, drags and the
 * menu hand the entry to the pane's helper functions.
 */
import { File, Link2 } from 'lucide-react'
import { memo } from 'react'
import { useTranslation } from 'react-i18next'
import type { FsEntry } from '#core-model/files/fs-entry'
import { formatBytes, formatMtime, formatMtimeShort } from '../../../format/bytes.ts'
import { shownName } from '../../../format/file-name.ts'
import { FolderIcon, WarningIcon, icon } from '../../../kit/icons.tsx'
import { FlatRow } from '../../../kit/screens/FlatRow.tsx'
import { modeToOctalString, modeToRwxString } from '../mode.ts'
import { COLUMNS } from './ColumnHeaders.tsx'
import { isDirLike } from './entries.ts'
import { focusList, rowId } from './focus.ts'
import { goInto } from './pane-actions.ts'
import { startDrag } from './pane-drag.ts'
import { menuItemsFor } from './pane-menus.ts'
import type { PaneModel } from './pane-model.ts'

interface FileRowProps {
  pane: PaneModel
  entry: FsEntry
  /**
   * Zero-based, so the first of 20 rows has index 0 and is announced as position 1 of 20.
   */
  index: number
  count: number
  isSelected: boolean
  isCurrent: boolean
  isDropTarget: boolean
}

/**
 * Built once at module level so that React sees the same component type on every render and does
 * not remount the icons.
 */
const FileIcon = icon(File)
const LinkIcon = icon(Link2)

/**
 * The memo compares props shallowly, so a row renders again when its entry is replaced by a new
 * object, even one with equal fields.
 */
export const FileRow = memo(function FileRow(props: FileRowProps) {
  const { pane, entry, index, count, isSelected, isCurrent, isDropTarget } = props
  const { t } = useTranslation('sftp')
  const { path, type, size, mtime, mode, linkTarget } = entry
  const name = shownName(entry.name)
  const fullTime = formatMtime(mtime)

  function click(modifiers: { toggle?: boolean; range?: boolean }): void {
    pane.dispatch({ type: 'click', path, ...modifiers })
    focusList(pane)
  }

  return (
    <FlatRow
      selected={isSelected}
      current={isCurrent}
      dropTarget={isDropTarget}
      menu={() => menuItemsFor(pane, entry)}
      menuLabel={t('table.actions', { name })}
      rowProps={{
        id: rowId(pane, index),
        role: 'option',
        'aria-label': name,
        'aria-selected': isSelected,
        'aria-setsize': count,
        'aria-posinset': index + 1,
        ...(isDirLike(entry) && { 'data-folder': index }),
        title: linkTarget ? `${name} -> ${shownName(linkTarget)}` : name,
        draggable: true,
        // Ctrl+Shift sets both flags; the row leaves it to the pane to decide which one wins.
        onClick: ({ ctrlKey, metaKey, shiftKey }) => click({ toggle: ctrlKey || metaKey, range: shiftKey }),
        // The browser fires two click events before this one, so the entry has already been
        // through click twice.
        onDoubleClick: () => goInto(pane, entry),
        // A right click inside the selection must not reduce it to one row, since the menu may be
        // meant for all selected entries. Any other row is first clicked without modifiers.
        onContextMenu: () => (isSelected ? focusList(pane) : click({})),
        onDragStart: (event) => startDrag(pane, entry, event),
      }}
    >
      <EntryIcon entry={entry} />
      <span className={`${COLUMNS.name} overflow-hidden text-ellipsis whitespace-pre`}>{name}</span>
      <span className={`${COLUMNS.size} text-sm text-muted tabular-nums`}>{type === 'file' && formatBytes(size)}</span>
      <span title={fullTime} className={`${COLUMNS.mtime} truncate text-sm text-muted tabular-nums`}>
        <span className="@4xl:hidden">{formatMtimeShort(mtime)}</span>
        <span className="hidden @4xl:inline">{fullTime}</span>
      </span>
      <span title={modeToOctalString(mode)} className={`${COLUMNS.mode} font-mono text-sm text-muted`}>
        {modeToRwxString(mode)}
      </span>
    </FlatRow>
  )
})

/**
 * A symlink keeps the link icon even when it points to a folder; only a broken one gets the
 * warning. Types other than dir and symlink share the file icon.
 */
function EntryIcon({ entry: { type, linkTargetType } }: { entry: FsEntry }) {
  if (type === 'dir') return <FolderIcon className="fill-primary/20 text-primary" />
  if (type !== 'symlink') return <FileIcon className="text-muted" />
  return linkTargetType === 'broken' ? <WarningIcon className="text-warning" /> : <LinkIcon className="text-muted" />
}
