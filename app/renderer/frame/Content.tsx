import { type ReactNode, createElement } from 'react'
import { useTranslation } from 'react-i18next'
import { cn } from '../kit/cn.ts'
import { EmptyState } from '../kit/display/EmptyState.tsx'
import { LoadFailure } from '../kit/display/LoadFailure.tsx'
import { useUiStore } from '../state/ui.ts'
import { activeTab, useTabsStore } from '../workspace/tabs-store.ts'
import { Boundary } from './Boundary.tsx'
import { type NavItem, defaultNavId, getPane, getTabRenderer, useRegistered } from './registry.ts'

/** The active tab, or the screen of the active destination. */
export function Content({ items }: { items: NavItem[] }) {
  const { t } = useTranslation()
  const showsTabs = useUiStore(({ view }) => view === 'tabs')
  const tabId = useTabsStore((workspace) => (showsTabs ? activeTab(workspace)?.id : undefined))
  const navId = useUiStore(({ activeNav }) => activeNav) ?? defaultNavId(items)
  const renderer = useRegistered(getTabRenderer)
  const screen = items.find(({ id }) => id === navId)?.component

  return (
    <>
      {/* Kept behind the other screens: taking down every terminal and building it up again would be felt. */}
      <div className={cn('absolute inset-0', !tabId && '-z-10 [content-visibility:hidden]')}>
        <Page name="tabs">
          {renderer ? createElement(renderer, { tabId }) : tabId && <FocusedPane tabId={tabId} />}
        </Page>
      </div>
      {!tabId && (
        <Page key={navId} name={navId ?? 'screen'}>
          {screen ? createElement(screen) : <Waiting title={t('app.loading')} />}
        </Page>
      )}
    </>
  )
}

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

/** Shows only when the wait is long enough to be noticed; the usual one of a few frames would be a flicker. */
function Waiting({ title }: { title: string }) {
  return (
    <div className="size-full text-muted transition-opacity delay-300 starting:opacity-0">
      <EmptyState title={title} />
    </div>
  )
}

/** What is left of a tab without the terminal feature, which draws layouts. */
function FocusedPane({ tabId }: { tabId: string }) {
  const { t } = useTranslation()
  const pane = useTabsStore((workspace) => workspace.panes[activeTab(workspace)?.focusedPaneId ?? ''])
  const component = useRegistered(() => pane && getPane(pane.kind))
  if (!pane) return null
  if (!component) return <EmptyState title={pane.title} description={t('placeholder.noPane', { kind: pane.kind })} />
  return createElement(component, { key: pane.paneId, pane, tabId, active: true })
}
