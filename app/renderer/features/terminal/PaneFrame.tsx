/*
 * Draws one pane of a tab: its header, its content and the border that marks it as focused or as a
 * drop target. Mouse and focus events from anywhere inside make it the tab's focused pane, and a
 * pane that is dropped on it is swapped or moved in. Terminals stay mounted in hidden tabs while
 * everything around them goes, whereas other kinds of pane are looked up in a registry and
 * unmounted. The header offers the actions of the pane and hides parts of itself by its own width.
 */
import { Rows2 } from 'lucide-react'
import { type ComponentProps, type DragEvent, createElement, useEffect, useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { type PaneSlotProps, getPane, useRegistered } from '../../frame/registry.ts'
import { cn } from '../../kit/cn.ts'
import { IconButton } from '../../kit/controls/IconButton.tsx'
import { Badge } from '../../kit/display/Badge.tsx'
import { EmptyState } from '../../kit/display/EmptyState.tsx'
import { TabColorMark } from '../../kit/display/TabColor.tsx'
import { CloseIcon, type Icon, MoreIcon, SplitIcon, icon } from '../../kit/icons.tsx'
import { overlayOpen } from '../../kit/layers/key-target.ts'
import { focusPlace } from '../../kit/layers/lost-focus.ts'
import { Menu } from '../../kit/layers/Menu.tsx'
import { requestClosePane } from '../../workspace/close-requests.ts'
import { useConnectSummary } from '../../workspace/connect-progress.ts'
import { basename } from '../../workspace/files/paths.ts'
import { usePaneColor } from '../../workspace/pane-color.ts'
import type { Pane, TerminalPane } from '../../workspace/panes.ts'
import { STATE_WORDS, usePaneStatus } from '../../workspace/status.ts'
import { StatusDot } from '../../workspace/StatusDot.tsx'
import { tabOps } from '../../workspace/tab-ops.ts'
import { type Tab, tabOfPane, useTabsStore } from '../../workspace/tabs-store.ts'
import { tabs } from '../../workspace/tabs.ts'
import { splitPane } from './actions.ts'
import { PANE_MIME, carries, hasLeft, startDrag, takeDrop } from './drag.ts'
import { keyboardTarget, returnKeyboard } from './keyboard.ts'
import { sessionMenuEntries, useLiveEntries } from './menus.ts'
import { nameInTab } from './place.ts'
import { PaneSlot, TerminalView } from './TerminalView.tsx'

const SplitDownIcon = icon(Rows2)

interface PaneFrameProps {
  tab: Tab
  paneId: string
  /** Whether the pane's tab is visible. In a hidden tab, only terminal widgets stay mounted. */
  isShown: boolean
  /** Whether the tab has other panes. */
  isOneOfMany: boolean
}

/**
 * Renders nothing for a pane that has left the store, or for one that is no terminal in a hidden
 * tab. That return comes after the hooks, which must run in the same order on each render.
 */
export function PaneFrame({ tab, paneId, isShown, isOneOfMany }: PaneFrameProps) {
  const { t } = useTranslation('terminal')
  const pane = useTabsStore(({ panes }) => panes[paneId])
  const [isDropTarget, setDropTarget] = useState(false)
  if (!pane || (!isShown && pane.kind !== 'terminal')) return null
  // False in a hidden tab even for the pane that the tab remembers as focused, so its content does
  // not act as if it had the keyboard.
  const isFocused = isShown && tab.focusedPaneId === paneId
  // Shortcuts act on the focused pane, so it must be the one that gets the keys, however it was reached.
  const focus = () => isFocused || !isShown || tabs.focusPane(paneId)

  function dragOver(event: DragEvent): void {
    if (!carries(event, PANE_MIME)) return
    // The browser sends a drop event only to elements that cancel dragover. Other drags are left
    // alone, so files can still be handled by the terminal.
    event.preventDefault()
    setDropTarget(true)
  }

  function drop(event: DragEvent): void {
    // Comes before the check, so the border goes away whatever was dropped.
    setDropTarget(false)
    const dragged = event.dataTransfer.getData(PANE_MIME)
    // Empty when something other than a pane was dropped.
    if (!dragged) return
    // Within one tab the two panes trade places. A pane from another tab joins this one.
    const isOwn = tabOfPane(dragged)?.id === tab.id
    takeDrop(event, () => (isOwn ? tabOps.swapPanes(tab.id, dragged, paneId) : tabOps.movePaneToTab(dragged, tab.id)))
  }

  // The handlers work in the capture phase, so the pane is focused before anything inside handles
  // the event. React also passes on focus events from menus that are rendered elsewhere in the
  // page, which the check with contains leaves out. The border lies over the content but ignores
  // the pointer, so clicks reach what is below; a drop target outranks the colour for broadcast,
  // which outranks the plain focus colour.
  return (
    <section
      data-pane={paneId}
      aria-label={isShown ? nameInTab(t, tab.layout, pane) : undefined}
      onMouseDownCapture={focus}
      onFocusCapture={({ target, currentTarget }) => currentTarget.contains(target) && focus()}
      onDragOver={dragOver}
      onDragLeave={(event) => hasLeft(event) && setDropTarget(false)}
      onDrop={drop}
      className="@container relative flex size-full min-w-0 flex-col overflow-hidden outline-none"
    >
      {isShown && (isOneOfMany || pane.kind === 'terminal') && <PaneHeader tab={tab} pane={pane} />}
      {pane.kind === 'terminal' ? (
        <TerminalBody pane={pane} tab={tab} isFocused={isFocused} isShown={isShown} />
      ) : (
        <FeaturePane pane={pane} tabId={tab.id} active={isFocused} />
      )}
      {(isDropTarget || (isOneOfMany && isFocused)) && (
        <div
          className={cn(
            'pointer-events-none absolute inset-0 z-20 forced-colors:border-2 forced-colors:border-[Highlight]',
            isDropTarget
              ? 'border-2 border-primary'
              : tab.broadcast
                ? 'border border-warning'
                : 'border border-primary',
          )}
        />
      )}
    </section>
  )
}

/**
 * The terminal view keeps its place in the tree whether shown or not, so hiding a tab does not
 * unmount it. The strip and side slots around it exist only while the tab is shown.
 */
function TerminalBody({ isShown, ...props }: PaneSlotProps & { isShown: boolean }) {
  return (
    <>
      {isShown && <PaneSlot slot="strip" {...props} />}
      <div className="flex min-h-0 flex-1">
        <TerminalView {...props} isShown={isShown} />
        {isShown && <PaneSlot slot="side" {...props} />}
      </div>
    </>
  )
}

function FeaturePane(props: { pane: Pane; tabId: string; active: boolean }) {
  // Until a component is registered for this kind, the pane shows its title as a placeholder.
  const component = useRegistered(() => getPane(props.pane.kind))
  const holder = useRef<HTMLDivElement>(null)

  // Until its content takes the focus, if it does. It would otherwise stay in the hidden tab, or nowhere.
  useEffect(() => {
    // The section of PaneFrame, found through the attribute that it sets, so this component must
    // be rendered inside one.
    const frame = holder.current!.closest<HTMLElement>('[data-pane]')!
    // Leaves the focus alone if it is already somewhere in the pane, or if an open overlay needs
    // it.
    if (props.active && !frame.contains(document.activeElement) && !overlayOpen()) focusPlace(frame)
  }, [props.active])

  return (
    <div ref={holder} className="relative min-h-0 flex-1">
      {component ? createElement(component, props) : <EmptyState title={props.pane.title} />}
    </div>
  )
}

/**
 * Shows the pane's name and the state of its session, and is the handle to drag it. As it gets narrower, it drops what
 * is also in the menu, the dot and the bar, and keeps the name and the close button.
 */
function PaneHeader({ tab, pane }: { tab: Tab; pane: Pane }) {
  const { t } = useTranslation('terminal')
  const { paneId, title } = pane
  const { state, asking, remoteTitle, cwd } = usePaneStatus(paneId)
  const color = usePaneColor(tab, pane)
  // Goes before the other words for the state: without a summary the header says that the session
  // awaits an answer, and failing that, names its state.
  const summary = useConnectSummary(pane)
  const isTerminal = pane.kind === 'terminal'
  // Colours the header by the tab's own record, independent of where the keyboard is.
  const isFocused = tab.focusedPaneId === paneId

  // The widths are those of the header itself, not of the window, so each pane of a split adapts
  // alone. At 20rem, for example, the split buttons, the broadcast badge, the remote title and the
  // folder are hidden, while the dot, the name, the state and the menu stay. Below 16rem the state
  // goes too, below 9rem the menu, and below 7rem the dot and the colour mark. The remote title is
  // left out when it only repeats the name.
  return (
    <header
      draggable
      onDragStart={(event) => startDrag(event, PANE_MIME, paneId)}
      onKeyDown={({ key, target, currentTarget }) => {
        // React also passes on keys of the menu, which is elsewhere in the page.
        if (key === 'Escape' && currentTarget.contains(target as Node)) returnKeyboard()
      }}
      className={cn(
        '@container h-control shrink-0 cursor-grab border-b text-sm',
        isFocused ? 'bg-raised' : 'bg-surface text-muted',
      )}
    >
      <div className="flex h-full items-center pl-1 @min-[7rem]:gap-1.5 @min-[7rem]:pr-1 @min-[7rem]:pl-2.5">
        <span className="flex items-center gap-1.5 @max-[7rem]:hidden">
          <StatusDot paneIds={[paneId]} />
          <TabColorMark color={color} />
        </span>
        <span title={title} className="truncate font-medium @min-[16rem]:max-w-3/5 @min-[16rem]:min-w-8">
          {title}
        </span>
        <div className="flex min-w-0 flex-1 items-center gap-2 pl-0.5 @max-[16rem]:hidden">
          {remoteTitle && remoteTitle !== title && (
            <span title={remoteTitle} className="max-w-max flex-1 truncate text-muted @max-[22rem]:hidden">
              {remoteTitle}
            </span>
          )}
          {isTerminal && (
            <span title={summary} className="truncate text-subtle">
              {summary ?? t(asking ? 'status.awaiting' : `sessionMenu.state.${STATE_WORDS[state]}`)}
            </span>
          )}
          {cwd && (
            <span title={cwd} className="max-w-max flex-1 truncate text-subtle @max-[22rem]:hidden">
              · {basename(cwd)}
            </span>
          )}
        </div>
        {isTerminal && <PaneSlot slot="header" pane={pane} tab={tab} isFocused={isFocused} />}
        <div className="ml-auto flex shrink-0 items-center">
          {isTerminal && (
            <>
              <span className="flex items-center @max-[24rem]:hidden">
                {tab.broadcast && <Badge tone="warning">{t('broadcast.badge')}</Badge>}
                <Tool label={t('pane.splitRight')} icon={SplitIcon} onClick={() => splitPane(paneId, 'right')} />
                <Tool label={t('pane.splitDown')} icon={SplitDownIcon} onClick={() => splitPane(paneId, 'down')} />
              </span>
              <SessionMenu tab={tab} pane={pane} />
            </>
          )}
          <Tool
            label={t('pane.close')}
            icon={CloseIcon}
            onClick={() => requestClosePane(paneId)}
            className="@max-[7rem]:w-4"
          />
        </div>
      </div>
    </header>
  )
}

function SessionMenu({ tab, pane }: { tab: Tab; pane: TerminalPane }) {
  const { t } = useTranslation('terminal')
  const [isOpen, setOpen] = useState(false)
  // The open state is held here because the entries depend on it as well as the menu.
  const items = useLiveEntries(isOpen, () => sessionMenuEntries(t, pane, tab))
  return (
    <Menu
      align="end"
      items={items}
      open={isOpen}
      onOpenChange={setOpen}
      returnFocus={keyboardTarget}
      trigger={
        <Tool label={t('sessionMenu.labelFor', { title: pane.title })} icon={MoreIcon} className="@max-[9rem]:hidden" />
      }
    />
  )
}

/**
 * The icon is renamed because JSX takes a lowercase tag for an HTML element. All other props go on
 * to the button, including those set on a Tool that serves as a menu's trigger, and className can
 * override the defaults.
 */
function Tool({ icon: Picture, className, ...button }: ComponentProps<typeof IconButton> & { icon: Icon }) {
  return (
    <IconButton {...button} className={cn('size-6 text-muted hover:text-text', className)}>
      <Picture className="size-3.5" />
    </IconButton>
  )
}
