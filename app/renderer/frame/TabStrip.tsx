/*
 * Draws the tabs in the title bar, using the registered strip if there is one and a plain tab bar
 * otherwise. The plain bar also takes over when the registered strip fails to draw, so tabs can
 * still be switched and closed. It reads the open tabs from the store and passes activation and
 * closing on to the workspace, without keeping any state itself.
 */
import { type KeyboardEvent, createElement } from 'react'
import { useTranslation } from 'react-i18next'
import { cn } from '../kit/cn.ts'
import { PointerButton } from '../kit/controls/PointerButton.tsx'
import { CloseIcon } from '../kit/icons.tsx'
import { useUiStore } from '../state/ui.ts'
import { requestCloseTab } from '../workspace/close-requests.ts'
import { closedByMiddleButton } from '../workspace/middle-button.ts'
import { useTabsStore } from '../workspace/tabs-store.ts'
import { tabs } from '../workspace/tabs.ts'
import { Boundary } from './Boundary.tsx'
import { getTabStrip, useRegistered } from './registry.ts'

export function TabStrip() {
  // Chosen before the boundary, because a missing strip is not an error and should not be logged
  // as one.
  const strip = useRegistered(getTabStrip) ?? PlainTabs
  return (
    <div className="flex h-full min-w-0 flex-1 items-center">
      <Boundary name="tab-strip" whenFailed={() => <PlainTabs />}>
        {createElement(strip)}
      </Boundary>
    </div>
  )
}

/** A simple tab bar, used when the terminal feature is missing. */
function PlainTabs() {
  const { t } = useTranslation()
  // The list is renamed to open, because tabs is the imported object that activates them.
  const { tabs: open, activeTabId } = useTabsStore()
  // In another view the store still remembers its active tab, but none is marked as selected.
  const shownId = useUiStore(({ view }) => view === 'tabs') ? activeTabId : null

  return (
    <div
      role="tablist"
      aria-label={t('app.tabs')}
      className="flex min-w-0 gap-1 overflow-x-auto p-1 [scrollbar-width:none]"
    >
      {open.map(({ id, title }) => (
        <div
          key={id}
          ref={id === shownId ? reveal : undefined}
          role="tab"
          aria-label={title}
          aria-selected={id === shownId}
          aria-keyshortcuts="Delete"
          tabIndex={0}
          onClick={() => tabs.activateTab(id)}
          onKeyDown={(event) => handleTabKey(event, id)}
          {...closedByMiddleButton(id)}
          className={cn(
            'group flex h-control-sm max-w-48 min-w-24 items-center rounded-md pr-1',
            id === shownId ? 'bg-pressed' : 'text-muted hover:bg-hover',
          )}
        >
          <span className="flex-1 truncate px-2.5">{title}</span>
          <PointerButton
            label={t('app.closeTab', { title })}
            className={cn(
              'size-5 text-muted',
              id !== shownId && 'opacity-0 group-hover:opacity-100 group-focus-visible:opacity-100',
            )}
            onClick={() => requestCloseTab(id)}
          >
            <CloseIcon className="size-3" />
          </PointerButton>
        </div>
      ))}
    </div>
  )
}

/**
 * A tab is a div, which the browser does not activate from the keyboard as it would a button, so
 * Enter and Space are handled here.
 */
function handleTabKey(event: KeyboardEvent, tabId: string): void {
  if (event.key === 'Enter' || event.key === ' ') tabs.activateTab(tabId)
  else if (event.key === 'Delete') requestCloseTab(tabId)
  else return
  // Reached only for handled keys. It keeps Space from scrolling, while keys such as Tab return
  // earlier and work as usual.
  event.preventDefault()
}

/**
 * Defined once outside the component, so React calls it when a tab becomes the shown one and not
 * on each render, which would undo the person's own scrolling. It gets null when the tab is
 * removed.
 */
const reveal = (tab: HTMLElement | null): void => tab?.scrollIntoView({ block: 'nearest', inline: 'nearest' })
