/*
 * Draws one tab and handles what can be done with it: showing, selecting, renaming, closing,
 * dragging, and dropping onto it. Most of what it displays comes from stores it subscribes to
 * itself, so the bar passes only the tab and three flags. Clicks and keys meet in `choose`, which
 * either changes the selection or activates the tab. Drags pass through `zoneOf`, which gives both
 * the highlight while hovering and the action on drop.
 */
import { type DragEvent, type KeyboardEvent, type MouseEvent, memo, useEffect, useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { cn } from '../../../kit/cn.ts'
import { PointerButton } from '../../../kit/controls/PointerButton.tsx'
import { TabColorEdge, TabColorMark } from '../../../kit/display/TabColor.tsx'
import { BroadcastIcon, CloseIcon } from '../../../kit/icons.tsx'
import { ContextMenu } from '../../../kit/layers/ContextMenu.tsx'
import { byId } from '../../../state/entities.ts'
import { hostName } from '../../../state/host-names.ts'
import { entitiesQuery, queryClient } from '../../../state/queries.ts'
import { requestCloseTab } from '../../../workspace/close-requests.ts'
import { basename } from '../../../workspace/files/paths.ts'
import { leafIds } from '../../../workspace/layout.ts'
import { closedByMiddleButton } from '../../../workspace/middle-button.ts'
import { usePaneColor } from '../../../workspace/pane-color.ts'
import { type Pane, hostIdOf, sessionIdOf } from '../../../workspace/panes.ts'
import { hostedShareOf, openShareDialog, useShares } from '../../../workspace/share/shares.ts'
import { useReported } from '../../../workspace/status.ts'
import { StatusDot, useStatusDot } from '../../../workspace/StatusDot.tsx'
import { tabOps } from '../../../workspace/tab-ops.ts'
import { type Tab, findTab, useTabsStore } from '../../../workspace/tabs-store.ts'
import { tabs } from '../../../workspace/tabs.ts'
import { useTerminalUi } from '../../../workspace/terminal-ui.ts'
import { endRenaming, startRenaming } from '../actions.ts'
import { PANE_MIME, TAB_MIME, carries, hasLeft, startDrag, takeDrop } from '../drag.ts'
import { keyboardTarget, returnKeyboard } from '../keyboard.ts'
import { tabMenuEntries, useLiveEntries } from '../menus.ts'
import { RenameField } from '../RenameField.tsx'
import { UnsavedMark } from '../UnsavedMark.tsx'
import { clearSelection, selectRange, toggleSelected } from './selection.ts'

type DropZone = 'before' | 'after' | 'merge'

const ZONE_CLASSES: Record<DropZone, string> = {
  merge: 'rounded-[inherit] border-2 bg-primary/15',
  before: 'border-l-2',
  after: 'border-r-2',
}

interface TabItemProps {
  tab: Tab
  /** Whether its panes are visible. */
  isShown: boolean
  /**
   * Part of the multiple selection made with Shift, Ctrl or Meta; this is separate from being
   * shown.
   */
  isSelected: boolean
  /** Only one tab is reached with Tab; the arrow keys move to the others. */
  isTabStop: boolean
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
  // Uses the first pane of the layout, while the color and the directory come from the focused
  // one.
  const lines = twoLines(
    title,
    useTabsStore(({ panes }) => panes[paneIds[0]!]),
  )
  const cwd = useReported(({ panes }) => panes[focusedPaneId]?.cwd)
  // With several panes, the title reported by one of them would not describe the whole tab. The
  // tooltip also leaves it out if it equals the tab's title.
  const remoteTitle = useReported(({ panes }) => (paneIds.length === 1 ? panes[focusedPaneId]?.remoteTitle : undefined))
  const dot = useStatusDot(paneIds)
  const sharedPaneId = useSharedPane(paneIds)
  // Screen readers skip what is inside a tab.
  const details = [
    dot && t(`status.${dot}`),
    paneIds.length > 1 && t('tabs.panes', { count: paneIds.length }),
    tab.broadcast && t('broadcast.badge'),
    sharedPaneId && t('share.sharedBadge'),
    cwd,
  ]
  // The store holds a single id, so at most one tab is being renamed. Meanwhile dragging and
  // clicking are off, so that the pointer can be used in the text field.
  const isRenaming = useTerminalUi(({ renamingTabId }) => renamingTabId === id)
  const [isMenuOpen, setMenuOpen] = useState(false)
  const items = useLiveEntries(isMenuOpen, () => tabMenuEntries(t, tab))
  const { zone, handlers } = useTabDrop(id)

  const element = useRef<HTMLDivElement>(null)
  // Keeps the visible tab in view; the others leave the scroll position alone. `nearest` moves the
  // strip only as far as needed, and not at all if the tab is already fully visible.
  useEffect(() => {
    const strip = element.current?.closest('[role=tablist]')
    if (!isShown || !strip) return undefined
    // Called at the start, and again when the controls beside the tabs change their width.
    const width = new ResizeObserver(() => element.current?.scrollIntoView({ block: 'nearest', inline: 'nearest' }))
    // Observes the strip and not the tab: a narrower strip can hide a tab whose own size has not
    // changed.
    width.observe(strip)
    return () => width.disconnect()
  }, [isShown])

  return (
    <ContextMenu items={items} onOpenChange={setMenuOpen} returnFocus={keyboardTarget}>
      <div
        ref={element}
        role="tab"
        aria-label={title}
        aria-description={details.filter(Boolean).join(', ')}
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
          isShown
            ? 'shrink-0 bg-background pr-1'
            : // While there is room, it has the place of the close button, so that its width is the same once it is shown.
              'border-transparent pr-2.5 text-muted after:-ml-1.5 after:w-5 after:shrink-9999 hover:bg-surface-hover',
          isSelected && 'inset-ring inset-ring-primary',
          // Wider than it is kept while the pointer is over the tabs.
          isRenaming && 'w-auto!',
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
          <span className="max-w-44 min-w-0 flex-auto *:block *:truncate">
            {lines && <span className="text-xs/3">{lines.above}</span>}
            <span className={cn(lines && 'leading-3.5 font-medium')}>
              {lines?.below ?? title}
              {cwd && <span className="ml-1.5 text-xs text-subtle">{basename(cwd)}</span>}
            </span>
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
        {sharedPaneId && <SharedMark paneId={sharedPaneId} />}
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

/**
 * The title of a host that has namesakes, in two lines, so that neither its label is cut nor what tells it from them:
 * "North · SFTP" above "web1 (2)". Undefined for any other.
 */
function twoLines(title: string, pane: Pane | undefined): { above: string; below: string } | undefined {
  // Reads the cached hosts without subscribing to them, so a changed host shows up only when the
  // tab renders for another reason.
  const host = pane && byId(queryClient.getQueryData(entitiesQuery('host').queryKey)).get(hostIdOf(pane) ?? '')
  const name = host && hostName(host)
  // One line is enough if there is no host, if its name is just the label, or if the title does
  // not contain the name, as after renaming the tab.
  if (!name || name === host.label || !title.includes(name)) return undefined
  const at = title.indexOf(name)
  // The name ends with the label, so this is the length of what precedes it. For the label "web1",
  // the name "North · web1" and the title "SFTP · North · web1 (2)", `labelAt` is 8 and `at` is 7.
  // Above come "North · " and "SFTP · ", whose last separator is removed; below is the title from
  // 15 on, "web1 (2)".
  const labelAt = name.length - host.label.length
  const above = name.slice(0, labelAt) + title.slice(0, at)
  return { above: above.replace(/ · $/, ''), below: title.slice(at + labelAt) }
}

/**
 * Shift wins over Ctrl and Meta. With any of them only the selection changes, and the visible tab
 * stays. A plain click or key clears the selection before it activates the tab.
 */
function choose({ shiftKey, ctrlKey, metaKey }: MouseEvent | KeyboardEvent, tabId: string): void {
  if (shiftKey) return selectRange(tabId)
  if (ctrlKey || metaKey) return toggleSelected(tabId)
  clearSelection()
  // Read before activating, because afterwards this tab would be the active one in any case.
  const wasShown = useTabsStore.getState().activeTabId === tabId
  tabs.activateTab(tabId)
  // A terminal that becomes visible takes the focus by itself.
  if (wasShown) returnKeyboard()
}

function handleKey(event: KeyboardEvent<HTMLElement>, tabId: string): void {
  const { key, currentTarget: tab } = event
  // The arrows move only the focus; Enter or Space then activates. They rely on the tabs being
  // direct siblings in the strip. At either end there is no sibling, so the key falls through to
  // the `return` and keeps its default effect.
  const neighbor = key === 'ArrowLeft' ? tab.previousElementSibling : key === 'ArrowRight' && tab.nextElementSibling
  if (neighbor instanceof HTMLElement) neighbor.focus()
  else if (key === 'Enter' || key === ' ') choose(event, tabId)
  else if (key === 'Delete') requestCloseTab(tabId)
  else return
  // Only for keys handled above. Otherwise Space, for example, could also scroll.
  event.preventDefault()
}

/** One of the panes whose terminal others can see. */
function useSharedPane(paneIds: string[]): string | undefined {
  const panes = useTabsStore((workspace) => workspace.panes)
  // The first shared pane in layout order. Panes without a session are passed over.
  return useShares((state) =>
    paneIds.find((id) => {
      const sessionId = sessionIdOf(panes[id])
      return sessionId !== null && hostedShareOf(state, sessionId)
    }),
  )
}

function SharedMark({ paneId }: { paneId: string }) {
  const { t } = useTranslation('terminal')
  return (
    <PointerButton
      label={t('share.sharedBadge')}
      onClick={() => openShareDialog(paneId)}
      className="h-5 w-auto bg-primary px-1.5 text-xs font-semibold text-on-primary hover:bg-primary hover:brightness-110"
    >
      {t('share.sharedShort')}
    </PointerButton>
  )
}

/** Makes a tab a drop target for panes and other tabs. `zone` is where the current drag would land. */
function useTabDrop(tabId: string) {
  const [zone, setZone] = useState<DropZone>()

  // `preventDefault` does two things: it lets the browser allow a drop here, and it tells the bar
  // around the tabs that this drag is taken. A drag of any other kind stays untouched.
  function onDragOver(event: DragEvent): void {
    const over = zoneOf(event)
    if (over) event.preventDefault()
    setZone(over)
  }

  function onDrop(event: DragEvent): void {
    // Worked out again from the drop itself, because the state may lag behind the pointer. It is
    // cleared in any case, so no highlight remains.
    const over = zoneOf(event)
    setZone(undefined)
    if (!over) return
    // The browser gives out the data only on drop; during the drag just its types can be read. A
    // type that is not there gives an empty string, so a pane id, if present, decides that this is
    // a pane and not a tab.
    const paneId = event.dataTransfer.getData(PANE_MIME)
    const dragged = event.dataTransfer.getData(TAB_MIME)
    takeDrop(event, () => (paneId ? tabOps.movePaneToTab(paneId, tabId) : dropTab(dragged, tabId, over)))
  }

  return {
    zone,
    handlers: { onDragOver, onDrop, onDragLeave: (event: DragEvent) => hasLeft(event) && setZone(undefined) },
  }
}

/** Dropping on the outer quarters of a tab reorders the tabs; dropping on its middle merges. */
function zoneOf(event: DragEvent): DropZone | undefined {
  // A pane has no place in the order of tabs, so the whole tab means merging for it.
  if (carries(event, PANE_MIME)) return 'merge'
  if (!carries(event, TAB_MIME)) return undefined
  // `currentTarget` is the tab itself, even if the pointer is over its icon or text. For a tab
  // from 100 to 300, a pointer at 140 gives 0.2 and so "before", while 250 gives exactly 0.75 and
  // still merges.
  const { left, width } = event.currentTarget.getBoundingClientRect()
  const across = (event.clientX - left) / width
  return across < 0.25 ? 'before' : across > 0.75 ? 'after' : 'merge'
}

function dropTab(dragged: string, target: string, zone: DropZone): void {
  // The dragged tab may have closed meanwhile, or belong to another window.
  if (dragged === target || !findTab(dragged)) return
  // The target comes first and the dragged tab second, so the order of the two ids matters here.
  if (zone === 'merge') return void tabOps.mergeTabs([target, dragged])
  // The position is counted without the dragged tab, which would otherwise shift it by one when
  // moving to the right. With A, B, C and D, dropping A after C leaves B, C and D; C is at 1, so
  // the new position is 2, between C and D.
  const others = useTabsStore.getState().tabs.filter(({ id }) => id !== dragged)
  tabs.moveTab(dragged, others.findIndex(({ id }) => id === target) + (zone === 'after' ? 1 : 0))
}
