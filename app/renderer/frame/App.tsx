import { type QueryClient, QueryClientProvider } from '@tanstack/react-query'
import { useEffect, useLayoutEffect } from 'react'
import { I18nextProvider } from 'react-i18next'
import { shownName } from '#core-model/text/shown-name'
import { i18n } from '../i18n/i18n.ts'
import { WindowIcon } from '../kit/display/BrandMark.tsx'
import { cn } from '../kit/cn.ts'
import { ToastProvider } from '../kit/layers/ToastProvider.tsx'
import { TooltipProvider } from '../kit/layers/Tooltip.tsx'
import { useUiScale } from '../theme/scale.ts'
import { useAppScheme } from '../theme/theme.ts'
import { wireWindow } from './wiring.ts'
import { useIsAppBlocked } from '../state/lock.ts'
import { queryClient as windowClient } from '../state/queries.ts'
import { useSettings } from '../state/settings.ts'
import { useUiStore } from '../state/ui.ts'
import { activeTab, useTabsStore } from '../workspace/tabs-store.ts'
import { Boundary } from './Boundary.tsx'
import { reportTitleBarLook } from './chrome.ts'
import { Content } from './Content.tsx'
import { useListsAhead } from './lists-ahead.ts'
import { PromptHost } from './PromptHost.tsx'
import { getNavItems, getOverlays, useRegistered } from './registry.ts'
import { Sidebar } from './Sidebar.tsx'
import { TabStrip } from './TabStrip.tsx'
import { TitleBar } from './TitleBar.tsx'

/** The root of every window. It knows no feature: everything shown comes from the registry. */
export function App({
  platform = 'linux',
  queryClient = windowClient,
}: {
  platform?: string
  queryClient?: QueryClient
}) {
  useLayoutEffect(() => wireWindow(platform, queryClient), [platform, queryClient])
  return (
    <I18nextProvider i18n={i18n}>
      <QueryClientProvider client={queryClient}>
        <TooltipProvider>
          <ToastProvider>
            <div className="flex h-full flex-col">
              <TitleBar platform={platform}>
                <TabStrip />
              </TitleBar>
              <Body />
            </div>
            <PromptHost />
            <Overlays />
            <TitleBarLookReporter />
            <WindowIcon />
            <WindowTitle />
          </ToastProvider>
        </TooltipProvider>
      </QueryClientProvider>
    </I18nextProvider>
  )
}

/** While locked, this keeps its state and size but can be neither seen nor focused, whatever the overlay does. */
function Body() {
  const items = useRegistered(getNavItems)
  const isAppBlocked = useIsAppBlocked()
  useListsAhead(items)
  return (
    <div inert={isAppBlocked} className={cn('flex min-h-0 flex-1', isAppBlocked && 'invisible')}>
      <Sidebar items={items} />
      {/* Not a flexbox: with the hidden tabs in it, each letter typed would lay out the whole screen again. */}
      <main className="@container/main relative min-w-0 flex-1">
        <Content items={items} />
      </main>
    </div>
  )
}

function Overlays() {
  return useRegistered(getOverlays).map(({ id, component: Overlay }) => (
    <Boundary key={id} name={id}>
      <Overlay />
    </Boundary>
  ))
}

/** Tells several windows apart in task bars and window switchers, which also show it while the application is locked. */
function WindowTitle() {
  const isAppBlocked = useIsAppBlocked()
  const isTabShown = useUiStore(({ view }) => view === 'tabs')
  const title = useTabsStore((state) => (isTabShown && !isAppBlocked && activeTab(state)?.title) || undefined)
  useEffect(() => {
    document.title = title === undefined ? 'Velmarch' : `${shownName(title)} – Velmarch`
  }, [title])
  return null
}

function TitleBarLookReporter() {
  const scheme = useAppScheme()
  const scale = useUiScale()
  const palette = useSettings(({ settings }) => `${settings.appThemeName} ${settings.appAccent}`)
  useEffect(() => reportTitleBarLook(scheme, scale), [scheme, scale, palette])
  return null
}
