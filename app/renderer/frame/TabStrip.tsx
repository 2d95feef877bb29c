import { type MouseEvent, createElement } from 'react'
import { useTranslation } from 'react-i18next'
import { cn } from '../kit/cn.ts'
import { IconButton } from '../kit/controls/IconButton.tsx'
import { CloseIcon } from '../kit/icons.tsx'
import { useUiStore } from '../state/ui.ts'
import { requestCloseTab } from '../workspace/close-requests.ts'
import { useTabsStore } from '../workspace/tabs-store.ts'
import { tabs } from '../workspace/tabs.ts'
import { Boundary } from './Boundary.tsx'
import { getTabStrip, useRegistered } from './registry.ts'

const MIDDLE_BUTTON = 1

export function TabStrip() {
  const { t } = useTranslation()
  const strip = useRegistered(getTabStrip) ?? PlainTabs
  return (
    <div role="tablist" aria-label={t('app.tabs')} className="flex h-full min-w-0 flex-1 items-center">
      <Boundary name="tab-strip" whenFailed={() => <PlainTabs />}>
        {createElement(strip)}
      </Boundary>
    </div>
  )
}

/** Keeps the tabs within reach without the terminal feature's strip. */
function PlainTabs() {
  const { t } = useTranslation()
  const { tabs: open, activeTabId } = useTabsStore()
  const shownId = useUiStore(({ view }) => view === 'tabs') ? activeTabId : null

  /** At the release, which on Linux would otherwise paste the selected text into whichever terminal has the focus. */
  function closeByMiddleButton(event: MouseEvent, tabId: string): void {
    if (event.button !== MIDDLE_BUTTON) return
    event.preventDefault()
    requestCloseTab(tabId)
  }

  return (
    <div className="flex min-w-0 gap-1 overflow-x-auto p-1 [scrollbar-width:none]">
      {open.map(({ id, title }) => (
        <div
          key={id}
          ref={id === shownId ? reveal : undefined}
          role="tab"
          aria-label={title}
          aria-selected={id === shownId}
          onMouseDown={(event) => event.button === MIDDLE_BUTTON && event.preventDefault()}
          onMouseUp={(event) => closeByMiddleButton(event, id)}
          className={cn(
            'group flex h-control-sm max-w-48 min-w-24 items-center rounded-md pr-1',
            id === shownId ? 'bg-pressed' : 'text-muted hover:bg-hover',
          )}
        >
          <button className="h-full flex-1 truncate rounded-md px-2.5 text-left" onClick={() => tabs.activateTab(id)}>
            {title}
          </button>
          <IconButton
            label={t('app.closeTab', { title })}
            className={cn(
              'size-5 text-muted',
              id !== shownId && 'opacity-0 group-hover:opacity-100 focus-visible:opacity-100',
            )}
            onClick={() => requestCloseTab(id)}
          >
            <CloseIcon className="size-3" />
          </IconButton>
        </div>
      ))}
    </div>
  )
}

const reveal = (tab: HTMLElement | null): void => tab?.scrollIntoView({ block: 'nearest', inline: 'nearest' })
