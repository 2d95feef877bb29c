import { Fragment, memo, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { Group, Panel, Separator } from 'react-resizable-panels'
import { create } from 'zustand'
import { Boundary } from '../../frame/Boundary.tsx'
import { lazyNamed } from '../../frame/lazy.ts'
import { cn } from '../../kit/cn.ts'
import { Button } from '../../kit/controls/Button.tsx'
import { IconButton } from '../../kit/controls/IconButton.tsx'
import { SegmentedControl } from '../../kit/controls/SegmentedControl.tsx'
import { BroadcastIcon, CloseIcon } from '../../kit/icons.tsx'
import { isEditable, overlayOpen } from '../../kit/layers/key-target.ts'
import { openDialog } from '../../workspace/dialogs.ts'
import { type Layout, MAX_PANES, countLeaves, leafIds, normalizeSizes } from '../../workspace/layout.ts'
import { isWaitingForFiles } from '../../workspace/panes.ts'
import { reconnectAll } from '../../workspace/runtime/connection.ts'
import { useConnectedPanes, useWorkspaceStatus } from '../../workspace/status.ts'
import { StatusDot } from '../../workspace/StatusDot.tsx'
import { isSavableTab } from '../../workspace/saved-tabs.ts'
import { tabOps } from '../../workspace/tab-ops.ts'
import { type Tab, useTabsStore } from '../../workspace/tabs-store.ts'
import { tabs } from '../../workspace/tabs.ts'
import { useTerminalUi } from '../../workspace/terminal-ui.ts'
import { returnKeyboard } from './keyboard.ts'
import { PaneFrame } from './PaneFrame.tsx'
import { UnsavedMark } from './UnsavedMark.tsx'

const SidePanel = lazyNamed(() => import('./SidePanel.tsx'), 'SidePanel')

interface ViewProps {
  tab: Tab
  isShown: boolean
}

/** The panes of the visible tab, and the side panel. */
export function TabWorkspace({ tabId }: { tabId?: string }) {
  const open = useTabsStore((workspace) => workspace.tabs)
  const hasSidePanel = useTerminalUi(({ sidePanelOpen }) => sidePanelOpen)
  const shown = open.find(({ id }) => id === tabId)
  // Sorted by id and not as in the tab bar, because moving an element loses its layout.
  const layers = open.toSorted((a, b) => (a.id < b.id ? -1 : 1))

  return (
    <div className="flex size-full min-h-0">
      <div onPointerUp={afterPointer} onDragEnd={afterPointer} className="relative isolate min-w-0 flex-1">
        {layers.map((tab) => (
          <TabLayer key={tab.id} tab={tab} isShown={tab === shown} />
        ))}
      </div>
      {shown && hasSidePanel && (
        <Boundary name="side-panel">
          <SidePanel tab={shown} />
        </Boundary>
      )}
    </div>
  )
}

/**
 * The panes of one tab: side by side, or one at a time beside a list. In a hidden tab, terminals stay mounted and the
 * browser skips their rendering but keeps styles and layout: computing those again would take several frames at each
 * switch.
 */
const TabLayer = memo(function TabLayer({ tab, isShown }: ViewProps) {
  const [hasBeenShown, setHasBeenShown] = useState(isShown)
  if (isShown && !hasBeenShown) setHasBeenShown(true)
  if (!hasBeenShown) return null
  const isFocusView = tab.layout.type === 'split' && tab.viewMode === 'focus'

  return (
    <div
      data-tab-layer={isShown ? 'shown' : 'hidden'}
      // Neither `inert` nor `visibility`, because inherited properties would restyle every cell.
      className={cn('absolute inset-0 flex flex-col contain-strict', !isShown && '-z-10 [content-visibility:hidden]')}
    >
      {isShown && <WorkspaceBar tab={tab} />}
      <div className="flex min-h-0 flex-1">
        {isFocusView ? (
          <FocusView tab={tab} isShown={isShown} />
        ) : (
          <LayoutView tab={tab} isShown={isShown} node={tab.layout} />
        )}
      </div>
    </div>
  )
})

/**
 * After a click on a bar, a header or a separator the focus returns to the terminal; menus, fields and overlays keep
 * it.
 */
function afterPointer(): void {
  const focused = document.activeElement
  if (!overlayOpen() && !isEditable(focused) && !focused?.closest('[data-terminal-surface]')) returnKeyboard()
}

function LayoutView({ tab, isShown, node, path = [] }: ViewProps & { node: Layout; path?: number[] }) {
  const { t } = useTranslation('terminal')
  if (node.type === 'pane')
    return (
      <PaneFrame key={node.paneId} tab={tab} isShown={isShown} paneId={node.paneId} isOneOfMany={path.length > 0} />
    )

  const panelIds = node.children.map((child) => leafIds(child).join(','))
  const stored = normalizeSizes(node.sizes, node.children.length)
  const isRow = node.direction === 'row'
  return (
    <Group
      // Another set of panes needs a new group, with the stored sizes.
      key={`${node.direction} ${panelIds.join('|')}`}
      // The library finds a separator by its position, even in a hidden tab.
      disabled={!isShown}
      orientation={isRow ? 'horizontal' : 'vertical'}
      onLayoutChanged={(shares, { isUserInteraction }) => {
        const sizes = panelIds.map((id) => shares[id] ?? 0)
        if (isUserInteraction) tabOps.setSizes(tab.id, path, sizes)
      }}
    >
      {node.children.map((child, at) => (
        <Fragment key={panelIds[at]}>
          {at > 0 && (
            <Separator
              aria-label={t(isRow ? 'arrange.width' : 'arrange.height')}
              onKeyDown={({ key }) => ['Escape', 'Enter'].includes(key) && returnKeyboard()}
              className={cn(
                'z-10 bg-control -outline-offset-1 data-[separator=active]:bg-primary data-[separator=hover]:bg-primary focus-visible:bg-primary',
                isRow ? 'w-px' : 'h-px',
              )}
            />
          )}
          <Panel id={panelIds[at]} defaultSize={`${stored[at]}%`} minSize="4%" className="size-full">
            <LayoutView tab={tab} isShown={isShown} node={child} path={[...path, at]} />
          </Panel>
        </Fragment>
      ))}
    </Group>
  )
}

function FocusView({ tab, isShown }: ViewProps) {
  const { t } = useTranslation('terminal')
  return (
    <>
      <nav
        aria-label={t('focus.list')}
        className="flex w-48 shrink-0 flex-col gap-0.5 overflow-y-auto border-r bg-surface p-1.5"
      >
        {leafIds(tab.layout).map((paneId) => (
          <FocusEntry key={paneId} paneId={paneId} isCurrent={paneId === tab.focusedPaneId} />
        ))}
      </nav>
      <PaneFrame key={tab.focusedPaneId} tab={tab} isShown={isShown} paneId={tab.focusedPaneId} isOneOfMany={false} />
    </>
  )
}

function FocusEntry({ paneId, isCurrent }: { paneId: string; isCurrent: boolean }) {
  const title = useTabsStore(({ panes }) => panes[paneId]?.title)
  const remoteTitle = useWorkspaceStatus(({ panes }) => panes[paneId]?.remoteTitle)
  return (
    <button
      aria-current={isCurrent}
      title={remoteTitle}
      onClick={() => tabs.focusPane(paneId)}
      className={cn(
        'flex h-control-sm shrink-0 items-center gap-2 rounded-md px-2',
        isCurrent ? 'bg-primary-surface font-medium text-primary' : 'text-muted hover:bg-hover',
      )}
    >
      <StatusDot paneIds={[paneId]} />
      <span className="truncate">{title}</span>
    </button>
  )
}

/** Whether the offer to reconnect all was dismissed. The palette still has it. */
const usePutAway = create(() => false)

/**
 * A bar above the panes. Shown if there are several, if they broadcast, or if any pane of the window waits to be
 * connected.
 */
function WorkspaceBar({ tab }: { tab: Tab }) {
  const { t } = useTranslation(['terminal', 'common'])
  const terminals = useWorkspaceStatus(({ pendingConnect }) => Object.keys(pendingConnect).length)
  const files = useTabsStore(({ panes }) => Object.values(panes).filter(isWaitingForFiles).length)
  const pending = usePutAway() ? 0 : terminals + files
  const count = countLeaves(tab.layout)
  const connected = useConnectedPanes()
  const listening = tabOps.terminalPanesOf(tab.id).filter(({ paneId }) => connected.includes(paneId))
  const asking = useWorkspaceStatus(({ panes }) => {
    const awaiting = listening.filter(({ paneId }) => panes[paneId]?.awaitingInput)
    return awaiting.length < listening.length ? awaiting.map(({ title }) => title).join(', ') : ''
  })
  const broadcast = asking
    ? t('broadcast.asking', { names: asking })
    : t('broadcast.active', { count: listening.length })
  if (count < 2 && !tab.broadcast && pending === 0) return null

  return (
    <div
      className={cn(
        'flex min-h-10 shrink-0 flex-wrap items-center gap-x-3 gap-y-1 border-b px-2 py-0.5 text-sm',
        tab.broadcast && 'border-warning bg-warning-surface',
      )}
    >
      {count > 1 && (
        <>
          <SegmentedControl
            aria-label={t('mode.label')}
            value={tab.viewMode}
            options={[
              { value: 'split', label: t('mode.split') },
              { value: 'focus', label: t('mode.focus') },
            ]}
            onChange={(mode) => mode !== tab.viewMode && tabs.toggleViewMode(tab.id)}
          />
          <span className="text-muted">{t('panes.count', { count, max: MAX_PANES })}</span>
        </>
      )}
      {tab.broadcast && (
        // A second line would resize every terminal.
        <output className="flex min-w-0 flex-1 basis-40 items-center gap-1.5 font-medium text-warning">
          <BroadcastIcon />
          <span title={broadcast} className="truncate">
            {broadcast}
          </span>
        </output>
      )}
      <div className="ml-auto flex gap-1.5">
        {pending > 0 && (
          <>
            {/* First, because the button that closes a pane takes the last place once the bar has gone. */}
            <IconButton size="sm" label={t('common:prompt.dismiss')} onClick={() => usePutAway.setState(true, true)}>
              <CloseIcon />
            </IconButton>
            <Button variant="primary" size="sm" onClick={reconnectAll}>
              {t('restore.reconnectAll', { count: pending })}
            </Button>
          </>
        )}
        {count > 1 && isSavableTab(tab) && (
          <Button variant="text" size="sm" onClick={() => openDialog({ kind: 'saveTemplate', tabId: tab.id })}>
            <UnsavedMark tab={tab} />
            {t('workspace.save')}
          </Button>
        )}
        {tab.broadcast && (
          <Button size="sm" onClick={() => tabs.setBroadcast(tab.id, false)}>
            {t('broadcast.stop')}
          </Button>
        )}
      </div>
    </div>
  )
}
