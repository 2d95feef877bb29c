/*
 * Fills the main area with the active tab or with the screen of the chosen destination. The tab
 * layer is always mounted and only hidden, while a screen exists just as long as no tab is shown.
 * Both are wrapped in Page, which supplies the loading and failure displays. Components are looked
 * up in the registry, and a destination or pane whose component is not there gets a placeholder.
 */
import { type ReactNode, createElement, useEffect } from 'react'
import { useTranslation } from 'react-i18next'
import { cn } from '../kit/cn.ts'
import { EmptyState } from '../kit/display/EmptyState.tsx'
import { LoadFailure } from '../kit/display/LoadFailure.tsx'
import { focusScreen } from '../kit/screens/screen-focus.ts'
import { useUiStore } from '../state/ui.ts'
import { activeTab, useTabsStore } from '../workspace/tabs-store.ts'
import { Boundary } from './Boundary.tsx'
import { type NavItem, defaultNavId, getPane, getTabRenderer, useRegistered } from './registry.ts'

/** The active tab, or the screen of the active destination. */
export function Content({ items }: { items: NavItem[] }) {
  const { t } = useTranslation()
  const showsTabs = useUiStore(({ view }) => view === 'tabs')
  // Undefined both in another view and in the tabs view without an active tab, so closing the last
  // tab brings back the destination's screen.
  const tabId = useTabsStore((workspace) => (showsTabs ? activeTab(workspace)?.id : undefined))
  const navId = useUiStore(({ activeNav }) => activeNav) ?? defaultNavId(items)
  const renderer = useRegistered(getTabRenderer)
  // Undefined when no item has this id, in which case the loading text is shown instead.
  const screen = items.find(({ id }) => id === navId)?.component

  return (
    <>
      {/* Stays mounted behind other screens, because recreating every terminal would take noticeable time. */}
      <div className={cn('absolute inset-0', !tabId && '-z-10 [content-visibility:hidden]')}>
        <Page name="tabs">
          {renderer ? createElement(renderer, { tabId }) : tabId && <FocusedPane tabId={tabId} />}
        </Page>
      </div>
      {!tabId && (
        <Page key={navId} name={navId ?? 'screen'}>
          {screen ? <Screen>{createElement(screen)}</Screen> : <Waiting title={t('app.loading')} />}
        </Page>
      )}
    </>
  )
}

function Screen({ children }: { children: ReactNode }) {
  // Runs once per mount. Page is keyed by the destination, so going to another one mounts a new
  // Screen and moves the focus again.
  useEffect(focusScreen, [])
  // The wrapper creates no box of its own, so the screen is laid out as if it were a direct child
  // of the page.
  return (
    <div data-screen className="contents [&_h1]:outline-none">
      {children}
    </div>
  )
}

/**
 * The name is what the log shows for a failure. Retrying clears the failure and draws the same
 * children again.
 */
function Page({ name, children }: { name: string; children: ReactNode }) {
  return (
    <Boundary
      name={name}
      whileLoading={<Waiting title="…" />}
      whenFailed={(error, retry) => <LoadFailure error={error} onRetry={retry} />}
    >
      {children}
    </Boundary>
  )
}

/** Shown only after a delay, because loading usually takes a few frames. */
function Waiting({ title }: { title: string }) {
  // The opacity starts at 0 and begins to change after 300 ms, so a load that takes 100 ms shows
  // no text at all.
  return (
    <div className="size-full text-muted transition-opacity delay-300 starting:opacity-0">
      <EmptyState title={title} />
    </div>
  )
}

/** Shows the focused pane of a tab when the terminal feature, which renders layouts, is missing. */
function FocusedPane({ tabId }: { tabId: string }) {
  const { t } = useTranslation()
  const pane = useTabsStore((workspace) => workspace.panes[activeTab(workspace)?.focusedPaneId ?? ''])
  // Looked up by the kind of the pane, so this stays undefined while there is no pane or its kind
  // is not registered.
  const component = useRegistered(() => pane && getPane(pane.kind))
  if (!pane) return null
  if (!component) return <EmptyState title={pane.title} description={t('placeholder.noPane', { kind: pane.kind })} />
  // The key gives each pane its own instance. Without it, moving the focus between two panes of
  // one kind would carry over the state of the first.
  return createElement(component, { key: pane.paneId, pane, tabId, active: true })
}
