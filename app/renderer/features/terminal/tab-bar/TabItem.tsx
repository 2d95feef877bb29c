import { type KeyboardEvent, type MouseEvent, memo, useEffect, useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { cn } from '../../../kit/cn.ts'
import { PointerButton } from '../../../kit/controls/PointerButton.tsx'
import { TabColorEdge, TabColorMark } from '../../../kit/display/TabColor.tsx'
import { BroadcastIcon, CloseIcon } from '../../../kit/icons.tsx'
import { ContextMenu } from '../../../kit/layers/ContextMenu.tsx'
import { requestCloseTab } from '../../../workspace/close-requests.ts'
import { leafIds } from '../../../workspace/layout.ts'
import { closedByMiddleButton } from '../../../workspace/middle-button.ts'
import { usePaneColor } from '../../../workspace/pane-color.ts'
import { useWorkspaceStatus } from '../../../workspace/status.ts'
import { StatusDot } from '../../../workspace/StatusDot.tsx'
import { type Tab, useTabsStore } from '../../../workspace/tabs-store.ts'
import { tabs } from '../../../workspace/tabs.ts'
import { useTerminalUi } from '../../../workspace/terminal-ui.ts'
import { startRenaming } from '../actions.ts'
import { TAB_MIME, startDrag } from '../drag.ts'
import { folderName } from '../folder-name.ts'
import { keyboardTarget, returnKeyboard } from '../keyboard.ts'
import { useLiveEntries } from '../menus/live-entries.ts'
import { tabMenuEntries } from '../menus/tab-menu.ts'
import { RenameField } from '../RenameField.tsx'
import { UnsavedMark } from '../UnsavedMark.tsx'
import { SharedMark } from './SharedMark.tsx'
import { clearSelection, selectRange, toggleSelected } from './selection.ts'
import { type DropZone, useTabDrop } from './tab-drop.ts'

interface TabItemProps {
  tab: Tab
  /** Whether its panes are visible. */
  isShown: boolean
  isSelected: boolean
  /** Only one tab is reached with Tab; the arrow keys move to the others. */
  isTabStop: boolean
}

const ZONE_CLASSES: Record<DropZone, string> = {
  merge: 'rounded-[inherit] border-2 bg-primary/15',
  before: 'border-l-2',
  after: 'border-r-2',
}

/** Memoized: when the active tab changes, only two of these render. */
export const TabItem = memo(function TabItem({ tab, isShown, isSelected, isTabStop }: TabItemProps) {
  const { t } = useTranslation('terminal')
  const { id, title, focusedPaneId } = tab
  const paneIds = leafIds(tab.layout)
  const color = usePaneColor(
    tab,
    useTabsStore(({ panes }) => panes[focusedPaneId]),
  )
  const cwd = useWorkspaceStatus(({ panes }) => panes[focusedPaneId]?.cwd)
  const remoteTitle = useWorkspaceStatus(({ panes }) =>
    paneIds.length === 1 ? panes[focusedPaneId]?.remoteTitle : undefined,
  )
  const isRenaming = useTerminalUi(({ renamingTabId }) => renamingTabId === id)
  const [isMenuOpen, setMenuOpen] = useState(false)
  const items = useLiveEntries(isMenuOpen, () => tabMenuEntries(t, tab))
  const { zone, handlers } = useTabDrop(id)

  const element = useRef<HTMLDivElement>(null)
  useEffect(() => {
    const strip = element.current?.closest('[role=tablist]')
    if (!isShown || !strip) return undefined
    // Called at the start, and again when the controls beside the tabs change their width.
    const width = new ResizeObserver(() => element.current?.scrollIntoView({ block: 'nearest', inline: 'nearest' }))
    width.observe(strip)
    return () => width.disconnect()
  }, [isShown])

  return (
    <ContextMenu items={items} onOpenChange={setMenuOpen} returnFocus={keyboardTarget}>
      <div
        ref={element}
        role="tab"
        aria-label={title}
        aria-selected={isShown}
        aria-keyshortcuts="Delete"
        tabIndex={isTabStop ? 0 : -1}
        title={[title, remoteTitle !== title && remoteTitle, cwd].filter(Boolean).join(' — ')}
        draggable={!isRenaming}
        onDragStart={(event) => isRenaming || startDrag(event, TAB_MIME, id)}
        onDragEnd={returnKeyboard}
        {...handlers}
        onClick={(event) => isRenaming || choose(event, id)}
        onDoubleClick={() => startRenaming(id)}
        onKeyDown={(event) => handleKey(event, id)}
        {...closedByMiddleButton(id)}
        className={cn(
          'group relative flex h-8.5 max-w-56 min-w-24 items-center gap-1.5 rounded-t-lg border border-b-0 pb-1.75 pl-2.5 -outline-offset-2',
          isShown ? 'shrink-0 bg-background pr-1' : 'border-transparent pr-2.5 text-muted hover:bg-surface-hover',
          isSelected && 'inset-ring inset-ring-primary',
        )}
      >
        <TabColorEdge color={color} />
        {tab.broadcast && <span className="absolute inset-x-1.5 -top-px h-0.5 rounded-full bg-warning" />}
        <StatusDot paneIds={paneIds} />
        <TabColorMark color={color} />
        {isRenaming ? (
          <RenameField
            label={t('tabs.renameLabel')}
            name={title}
            className="h-6 w-36 px-1.5 text-text"
            onCommit={(name) => endRenaming(() => tabs.renameTab(id, name))}
            onCancel={() => endRenaming()}
          />
        ) : (
          <span className="max-w-44 min-w-0 flex-auto truncate">
            {title}
            {cwd && <span className="ml-1.5 text-xs text-subtle">{folderName(cwd)}</span>}
          </span>
        )}
        {tab.customTitle && paneIds.length > 1 && (
          <span
            title={t('tabs.panes', { count: paneIds.length })}
            className="rounded-full bg-pressed px-1.5 text-xs font-medium"
          >
            {paneIds.length}
          </span>
        )}
        {tab.broadcast && (
          <span role="img" aria-label={t('broadcast.badge')} title={t('broadcast.badge')} className="text-warning">
            <BroadcastIcon className="size-3.5" />
          </span>
        )}
        <SharedMark paneIds={paneIds} />
        <UnsavedMark tab={tab} />
        <PointerButton
          label={t('tabs.closeNamed', { title })}
          onClick={() => requestCloseTab(id)}
          className={cn(
            'size-5 text-muted hover:text-text',
            !isShown &&
              'absolute right-1 bg-surface-hover opacity-0 group-hover:opacity-100 group-focus-visible:opacity-100 hover:bg-surface-alt!',
          )}
        >
          <CloseIcon className="size-3" />
        </PointerButton>
        {zone && <span className={cn('pointer-events-none absolute inset-0 border-primary', ZONE_CLASSES[zone])} />}
      </div>
    </ContextMenu>
  )
})

function choose({ shiftKey, ctrlKey, metaKey }: MouseEvent | KeyboardEvent, tabId: string): void {
  if (shiftKey) return selectRange(tabId)
  if (ctrlKey || metaKey) return toggleSelected(tabId)
  clearSelection()
  const wasShown = useTabsStore.getState().activeTabId === tabId
  tabs.activateTab(tabId)
  // A terminal that becomes visible takes the focus by itself.
  if (wasShown) returnKeyboard()
}

function handleKey(event: KeyboardEvent<HTMLElement>, tabId: string): void {
  const { key, currentTarget: tab } = event
  const neighbor = key === 'ArrowLeft' ? tab.previousElementSibling : key === 'ArrowRight' && tab.nextElementSibling
  if (neighbor instanceof HTMLElement) neighbor.focus()
  else if (key === 'Enter' || key === ' ') choose(event, tabId)
  else if (key === 'Delete') requestCloseTab(tabId)
  else return
  event.preventDefault()
}

function endRenaming(rename?: () => void): void {
  // If the person has clicked elsewhere, the focus stays there.
  const isEndedByKey = document.activeElement?.closest('[role=tab]')
  rename?.()
  useTerminalUi.setState({ renamingTabId: null })
  if (isEndedByKey) returnKeyboard()
}
