import { type FocusEvent, type KeyboardEvent, type MouseEvent, useEffect, useMemo, useRef } from 'react'
import { useTranslation } from 'react-i18next'
import { cn } from '../../../kit/cn.ts'
import { EmptyState } from '../../../kit/display/EmptyState.tsx'
import { FolderIcon } from '../../../kit/icons.tsx'
import { ContextMenu } from '../../../kit/layers/ContextMenu.tsx'
import { FLAT_ROW_HEIGHT } from '../../../kit/screens/FlatRow.tsx'
import { VirtualList, type VirtualListHandle } from '../../../kit/screens/VirtualList.tsx'
import { isRemote } from '../../../workspace/files/targets.ts'
import { FileRow } from './FileRow.tsx'
import { listId, rowId } from './focus.ts'
import { useOtherKind } from './other-kind.ts'
import { useDrop } from './pane-drag.ts'
import { handleListKey } from './pane-keys.ts'
import { blankMenuItems } from './pane-menus.ts'
import { type PaneModel, usePane } from './pane-model.ts'

export function FileList({ pane }: { pane: PaneModel }) {
  const { t } = useTranslation('sftp')
  const { target, status, path, sortedEntries, order, selection, cursor, error } = usePane(pane, (state) => state)
  const hasOtherPane = useOtherKind(pane) !== 'none'
  const { dropDir, dropProps } = useDrop(pane)
  const list = useRef<VirtualListHandle>(null)
  const cursorIndex = useMemo(() => (cursor === null ? -1 : order.indexOf(cursor)), [order, cursor])
  const isBusy = status === 'connecting' || (status === 'loading' && path === '')

  useEffect(() => {
    document.getElementById(listId(pane))?.scrollTo(0, 0)
  }, [pane, path])
  useEffect(() => {
    if (cursorIndex >= 0) list.current?.scrollToIndex(cursorIndex)
  }, [cursorIndex])

  // React also passes on events of the rows' menus, although they are in portals elsewhere.
  function onKeyDown(event: KeyboardEvent): void {
    if (event.target !== event.currentTarget || !handleListKey(pane, event)) return
    event.preventDefault()
    event.stopPropagation()
  }

  function onClick({ target: clicked, currentTarget }: MouseEvent): void {
    if (clicked instanceof Element && currentTarget.contains(clicked) && !clicked.closest('[role=option]'))
      pane.dispatch({ type: 'clearSelection' })
  }

  // Not on a click: the list would scroll to its top between press and release.
  function onFocus({ currentTarget }: FocusEvent): void {
    if (cursor === null && currentTarget.matches(':focus-visible'))
      pane.dispatch({ type: 'moveCursor', delta: 1, mode: 'cursor' })
  }

  const hint = target.kind === 'local' || hasOtherPane ? t('table.emptyHint') : t('table.emptyHintPlain')
  return (
    <ContextMenu items={blankMenuItems(pane)}>
      <div {...dropProps} className="relative min-h-0 flex-1">
        <VirtualList
          ref={list}
          id={listId(pane)}
          role="listbox"
          tabIndex={0}
          aria-multiselectable
          aria-label={t('table.label', { place: isRemote(target) ? target.label : t('target.local') })}
          aria-activedescendant={cursorIndex >= 0 ? rowId(pane, cursorIndex) : undefined}
          // Only the focused list shows its cursor.
          className="px-1 [scrollbar-gutter:stable] not-focus:**:[.outline-1]:outline-transparent"
          items={sortedEntries}
          estimateSize={FLAT_ROW_HEIGHT}
          inset={4}
          loading={isBusy}
          empty={
            error ? <div /> : <EmptyState icon={<FolderIcon />} title={t('table.emptyTitle')} description={hint} />
          }
          renderItem={(entry, index) => (
            <FileRow
              key={entry.path}
              pane={pane}
              entry={entry}
              index={index}
              count={order.length}
              isSelected={selection.ids.has(entry.path)}
              isCurrent={index === cursorIndex}
              isDropTarget={entry.path === dropDir}
            />
          )}
          onKeyDown={onKeyDown}
          onClick={onClick}
          onFocus={onFocus}
        />
        <div
          className={cn(
            'pointer-events-none absolute inset-1 rounded-md border-2 border-dashed border-primary bg-primary/5',
            dropDir !== path && 'hidden',
          )}
        />
      </div>
    </ContextMenu>
  )
}
