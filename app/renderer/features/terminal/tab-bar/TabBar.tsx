/*
 * Draws the bar above the terminals: the overview button, the scrollable tabs, the button for a
 * new tab, and the controls of the visible tab. Measured widths of the bar and the controls go
 * into `stripDensity`, whose result decides how compact the controls are and whether the group
 * button shows words. The bar is also a drop target that turns a dragged pane into a tab of its
 * own. Tabs handle drag events first, and the bar takes only what they leave.
 */
import {
  type DragEvent,
  type RefCallback,
  type WheelEvent,
  memo,
  useCallback,
  useEffect,
  useRef,
  useState,
} from 'react'
import { useTranslation } from 'react-i18next'
import { showSessionsOverview, useCurrentDestination } from '../../../frame/navigation.ts'
import { getNavItems, useRegistered } from '../../../frame/registry.ts'
import { cn } from '../../../kit/cn.ts'
import { Button } from '../../../kit/controls/Button.tsx'
import { IconButton } from '../../../kit/controls/IconButton.tsx'
import { OverviewIcon, PlusIcon, SplitIcon } from '../../../kit/icons.tsx'
import { useUiStore } from '../../../state/ui.ts'
import { UI_SCALE_ROOT_PX, useUiScale } from '../../../theme/scale.ts'
import { NewSessionMenu } from '../../../workspace/NewSessionMenu.tsx'
import { tabOps } from '../../../workspace/tab-ops.ts'
import { activeTab, useTabsStore } from '../../../workspace/tabs-store.ts'
import { useTerminalUi } from '../../../workspace/terminal-ui.ts'
import { PANE_MIME, carries, hasLeft, takeDrop } from '../drag.ts'
import { CHAR_REM, GAP_REM, stripDensity } from './density.ts'
import { groupSelectedTabs, selectedTabs } from './selection.ts'
import { keepWidths, useWholeDoubleClicks } from './steady.ts'
import { TabItem } from './TabItem.tsx'
import { WorkspaceControls } from './WorkspaceControls.tsx'
import './tab-bar.css'

/** The window's tabs, with a button for a new one and the controls of the visible one. */
export function TabBar() {
  const { t } = useTranslation(['terminal', 'common'])
  const workspace = useTabsStore()
  // Undefined while another view is open. No tab then looks selected and the controls are gone,
  // but `activeTabId` still names the tab that the Tab key reaches.
  const shown = useUiStore(({ view }) => view === 'tabs') ? activeTab(workspace) : undefined
  const selected = selectedTabs(useTerminalUi(({ selectedTabIds }) => selectedTabIds))
  const [isDropTarget, setDropTarget] = useState(false)

  const [stripRem, measureStrip] = useWidthRem()
  const [controlsRem, measureControls] = useWidthRem()
  const hasTools = shown !== undefined && workspace.panes[shown.focusedPaneId]?.kind === 'terminal'
  const titles = workspace.tabs.map(({ title }) => title)
  // Without controls the width is 0 and stays 0; the gap is added only if there is something to
  // separate.
  const densityAt = (widthRem: number) => stripDensity(widthRem, titles, hasTools, controlsRem && controlsRem + GAP_REM)
  const density = densityAt(stripRem)

  const strip = useRef<HTMLDivElement>(null)
  // A tab that grows or shrinks causes no scroll event, so the list and each tab are observed. The
  // effect depends on the tabs because a new one has to be observed too. Observing reports once at
  // the start, which sets the first marks.
  useEffect(() => {
    const list = strip.current!
    const resized = new ResizeObserver(() => markHiddenTabs(list))
    for (const element of [list, ...list.children]) resized.observe(element)
    return () => resized.disconnect()
  }, [workspace.tabs])

  // Also measured by its length: the density is worked out again for a bar that is narrower by
  // this many characters, and the words are used only if the result is the same.
  const groupText = t('tabs.groupSelected', { count: selected.length })
  // Shows a text only if that does not shrink the tabs.
  const isGroupInWords = density < 2 && densityAt(stripRem - groupText.length * CHAR_REM) === density

  /** Whether the pointer is over the empty part of the bar. A tab below the pointer handles the event first. */
  const isOverFreeStrip = (event: DragEvent) => carries(event, PANE_MIME) && !event.defaultPrevented

  // Without `preventDefault` the browser would refuse the drop. Over a tab that accepts the drag,
  // the event arrives already prevented, so the bar drops its own highlight.
  function dragOver(event: DragEvent): void {
    const isTarget = isOverFreeStrip(event)
    if (isTarget) event.preventDefault()
    setDropTarget(isTarget)
  }

  // The highlight goes first, whether or not the drop is meant for the bar.
  function drop(event: DragEvent): void {
    setDropTarget(false)
    if (isOverFreeStrip(event)) takeDrop(event, () => tabOps.movePaneToNewTab(event.dataTransfer.getData(PANE_MIME)))
  }

  return (
    <div
      ref={measureStrip}
      title={isDropTarget ? t('tabs.dropNewTab') : undefined}
      onDragOver={dragOver}
      onDragLeave={(event) => hasLeft(event) && setDropTarget(false)}
      onDrop={drop}
      {...useWholeDoubleClicks()}
      className={cn(
        'flex h-full min-w-0 flex-1 items-center gap-1',
        isDropTarget && 'rounded-md outline-2 -outline-offset-2 outline-primary',
      )}
    >
      <OverviewButton isTabShown={shown !== undefined} showsText={titles.length === 0} />
      <div
        ref={strip}
        role="tablist"
        data-tab-strip=""
        aria-label={t('common:app.tabs')}
        onWheel={scrollSideways}
        onScroll={({ currentTarget }) => markHiddenTabs(currentTarget)}
        onPointerEnter={keepWidths}
        className="-mb-px flex min-w-0 items-end gap-1 self-stretch overflow-x-auto overflow-y-hidden [scrollbar-width:none]"
      >
        {workspace.tabs.map((tab) => (
          <TabItem
            key={tab.id}
            tab={tab}
            isShown={tab === shown}
            isSelected={selected.includes(tab.id)}
            isTabStop={tab.id === workspace.activeTabId}
          />
        ))}
      </div>
      <NewTabButton />
      {selected.length > 1 && (
        <Button variant="primary" size="sm" aria-label={groupText} title={groupText} onClick={groupSelectedTabs}>
          {isGroupInWords ? (
            groupText
          ) : (
            <>
              <SplitIcon /> {selected.length}
            </>
          )}
        </Button>
      )}
      {shown && (
        <div ref={measureControls} className="ml-auto flex shrink-0 items-center gap-1">
          <WorkspaceControls tab={shown} density={hasTools ? density : 0} />
        </div>
      )}
    </div>
  )
}

/** A scroll-driven animation would keep the edge after the last hidden tab was closed. */
function markHiddenTabs(list: HTMLElement): void {
  // One pixel of tolerance: scrolled to 100 with 400 visible of 500.5, the sum 500 is not below
  // 499.5, so no further tabs are announced at the end.
  const { scrollLeft, clientWidth, scrollWidth } = list
  list.toggleAttribute('data-more-before', scrollLeft > 0)
  // At some scales the widths are not whole.
  list.toggleAttribute('data-more-after', scrollLeft + clientWidth < scrollWidth - 1)
}

/** An icon as soon as there are tabs, which would otherwise move when its text comes and goes. */
function OverviewButton({ isTabShown, showsText }: { isTabShown: boolean; showsText: boolean }) {
  const { t } = useTranslation('terminal')
  const items = useRegistered(getNavItems)
  const destination = useCurrentDestination(items)
  // Pressed only while no tab is visible and the current destination is an item marked as
  // `workspace`.
  const isPressed = !isTabShown && items.some(({ id, workspace }) => workspace && id === destination)
  return (
    <Button
      variant="text"
      size="sm"
      aria-label={t('tabs.overview')}
      title={t('tabs.overview')}
      aria-pressed={isPressed}
      onClick={() => showSessionsOverview()}
      className={cn('px-1.5', isPressed ? 'bg-primary-surface text-primary' : 'text-muted')}
    >
      <OverviewIcon />
      {showsText && t('tabs.overview')}
    </Button>
  )
}

/**
 * The bar renders at each change of the tabs store. This has no props, so `memo` keeps it out of
 * that.
 */
const NewTabButton = memo(function NewTabButton() {
  const { t } = useTranslation('terminal')
  return (
    <NewSessionMenu
      trigger={
        <IconButton size="sm" label={t('tabs.new')} className="text-muted">
          <PlusIcon />
        </IconButton>
      }
    />
  )
})

/** The width in rem of the element with the returned ref; 0 without an element. */
function useWidthRem(): [number, RefCallback<HTMLElement>] {
  const [width, setWidth] = useState(0)
  // React runs the returned cleanup instead of calling the ref with null, so `element` is set
  // here. The callback has to stay the same between renders: a new one would detach and attach
  // again each time, setting the width to 0 in between. The reset matters when the controls
  // disappear, so that their old width no longer counts.
  const measure = useCallback((element: HTMLElement | null) => {
    const observer = new ResizeObserver(([entry]) => setWidth(entry!.contentRect.width))
    observer.observe(element!)
    return () => {
      observer.disconnect()
      setWidth(0)
    }
  }, [])
  // The observer reports pixels. Divided by the root size of the current scale, 320 pixels at a
  // root of 16 become 20rem.
  return [width / UI_SCALE_ROOT_PX[useUiScale()], measure]
}

/**
 * Turns a vertical wheel into sideways scrolling. A device that already reports `deltaX` is left
 * to the browser, or the tabs would move twice.
 */
function scrollSideways({ currentTarget, deltaX, deltaY }: WheelEvent): void {
  if (deltaX === 0) currentTarget.scrollBy({ left: deltaY })
}
