import { type MouseEvent, type ReactNode, useRef } from 'react'
import { useTranslation } from 'react-i18next'
import { useShortcutHint } from '../commands/shortcuts.ts'
import { BrandMark } from '../kit/display/BrandMark.tsx'
import { cn } from '../kit/cn.ts'
import { IconButton } from '../kit/controls/IconButton.tsx'
import { SidebarIcon } from '../kit/icons.tsx'
import { useIsAppBlocked } from '../state/lock.ts'
import { AppMenu } from './AppMenu.tsx'
import { Boundary } from './Boundary.tsx'
import { useWindowChrome, useWindowState, windowControl } from './chrome.ts'
import { getTitleBarTools, useRegistered } from './registry.ts'
import { toggleSidebar, useSidebarCollapsed } from './sidebar-state.ts'
import { TopResizeGrips, WindowControls } from './WindowControls.tsx'
import './title-bar.css'

/** A double click on one of these does not maximise the window. */
const CONTROLS = 'button, a, input, select, textarea, [role=tab], [role=button], [role=menuitem], [draggable=true]'

const dimsClass = 'transition-opacity in-data-dimmed:opacity-60'

/** `children` is the tab bar. */
export function TitleBar({ platform, children }: { platform: string; children?: ReactNode }) {
  const { style, controls } = useWindowChrome()
  const collapsed = useSidebarCollapsed()
  const isAppBlocked = useIsAppBlocked()
  const isAligned = !collapsed && style !== 'inset' && !(style === 'frameless' && controls === 'left')
  // The bar stays active behind a modal dialog, so that the window can be moved; its contents do not.
  const contentClass = cn('in-data-scroll-locked:pointer-events-none', isAppBlocked && 'invisible')

  return (
    <Bar>
      <div className={cn('flex shrink-0 items-center gap-0.5 pr-2', dimsClass, isAligned && 'w-sidebar')}>
        <Brand showsName={!collapsed} />
        <div inert={isAppBlocked} className={cn('ml-auto flex gap-0.5', contentClass)}>
          {platform !== 'darwin' && <AppMenu platform={platform} />}
          <SidebarToggle collapsed={collapsed} />
        </div>
      </div>
      <div inert={isAppBlocked} className={cn('flex h-full min-w-0 flex-1 items-center gap-0.5 pr-2', contentClass)}>
        {children}
        {!isAppBlocked && <TitleBarTools />}
      </div>
    </Bar>
  )
}

/** The title bar of an overlay that covers the window, which can still be moved, maximised and closed. */
export function LockedTitleBar({ state = 'locked' }: { state?: 'locked' | 'unavailable' }) {
  if (useWindowChrome().style === 'system') return null
  return (
    <Bar state={state}>
      <div className={cn('flex-1', dimsClass)}>
        <Brand showsName />
      </div>
    </Bar>
  )
}

function Bar({ state, children }: { state?: string; children: ReactNode }) {
  const { t } = useTranslation()
  const { style, controls } = useWindowChrome()
  const { focused, maximized, fullscreen } = useWindowState()
  const isFrameless = style === 'frameless'

  // Both clicks must hit the bar: the sidebar's toggle moves at the first one, so the second hits the bar.
  const beganOnBar = useRef(false)
  const isHandle = (event: MouseEvent) => style !== 'system' && isOnEmptyPart(event)

  return (
    <header
      aria-label={t('titleBar.region')}
      data-window-chrome={style}
      data-state={state}
      data-dimmed={(style !== 'system' && !focused) || undefined}
      data-maximized={maximized || undefined}
      data-fullscreen={fullscreen || undefined}
      onMouseDownCapture={(event) => event.detail === 1 && (beganOnBar.current = isHandle(event))}
      onDoubleClick={(event) => beganOnBar.current && isHandle(event) && windowControl('toggleMaximize')}
      className="relative flex h-titlebar shrink-0 items-center border-b bg-surface"
    >
      {isFrameless && controls === 'left' && <WindowControls side="left" />}
      {children}
      {isFrameless && controls === 'right' && <WindowControls side="right" />}
      {isFrameless && !maximized && !fullscreen && <TopResizeGrips />}
    </header>
  )
}

/** React also passes on events of a menu to the bar that opened it, although the menu is in a portal. */
const isOnEmptyPart = ({ target, currentTarget }: MouseEvent): boolean =>
  target instanceof Element && currentTarget.contains(target) && !target.closest(CONTROLS)

/** The logo is aligned with the sidebar's icons, and the name with their labels. */
function Brand({ showsName }: { showsName: boolean }) {
  const { t } = useTranslation()
  return (
    <div className="flex items-center gap-2 px-4.5">
      <BrandMark small />
      <span className={showsName ? 'font-semibold' : 'sr-only'}>{t('app.name')}</span>
    </div>
  )
}

function SidebarToggle({ collapsed }: { collapsed: boolean }) {
  const { t } = useTranslation()
  const hint = useShortcutHint('sidebar.toggle')
  const label = t(collapsed ? 'app.expandSidebar' : 'app.collapseSidebar')
  return (
    <IconButton
      size="sm"
      label={hint ? `${label} (${hint})` : label}
      aria-expanded={!collapsed}
      className="text-muted"
      onClick={toggleSidebar}
    >
      <SidebarIcon />
    </IconButton>
  )
}

function TitleBarTools() {
  return useRegistered(getTitleBarTools).map(({ id, component: Tool }) => (
    <Boundary key={id} name={id}>
      <Tool />
    </Boundary>
  ))
}
