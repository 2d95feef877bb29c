import { Fragment } from 'react'
import { useTranslation } from 'react-i18next'
import { Group, Panel, Separator } from 'react-resizable-panels'
import { Button } from '../../kit/controls/Button.tsx'
import { cn } from '../../kit/cn.ts'
import { BroadcastIcon } from '../../kit/icons.tsx'
import { SegmentedControl } from '../../kit/controls/SegmentedControl.tsx'
import { type Layout, MAX_PANES, countLeaves, leafIds } from '../../workspace/layout.ts'
import { focusTerminal } from '../../workspace/runtime/runtimes.ts'
import { useWorkspaceStatus } from '../../workspace/status.ts'
import { tabOps } from '../../workspace/tab-ops.ts'
import { type Tab, useTabsStore } from '../../workspace/tabs-store.ts'
import { tabs } from '../../workspace/tabs.ts'
import { PaneFrame } from './PaneFrame.tsx'
import { StatusDot } from '../../workspace/StatusDot.tsx'

/** The panes of one tab: side by side, or one at a time beside a list of them. */
export function TabWorkspace({ tabId }: { tabId: string }) {
  const tab = useTabsStore((workspace) => workspace.tabs.find(({ id }) => id === tabId))
  if (!tab) return null
  const isSplit = tab.layout.type === 'split'

  // After the pointer has used a bar, a header or a separator, typing goes on in the terminal.
  const returnKeyboard = () =>
    document.activeElement?.closest('[data-terminal-surface]') ?? focusTerminal(tab.focusedPaneId)

  return (
    <div onPointerUp={returnKeyboard} onDragEnd={returnKeyboard} className="flex size-full min-h-0 flex-col">
      {(isSplit || tab.broadcast) && <WorkspaceBar tab={tab} />}
      <div className="flex min-h-0 flex-1">
        {isSplit && tab.viewMode === 'focus' ? <FocusView tab={tab} /> : <LayoutView tab={tab} node={tab.layout} />}
      </div>
    </div>
  )
}

function LayoutView({ tab, node, path = [] }: { tab: Tab; node: Layout; path?: number[] }) {
  if (node.type === 'pane')
    return <PaneFrame key={node.paneId} tab={tab} paneId={node.paneId} isOneOfMany={path.length > 0} />

  const panelIds = node.children.map((child) => leafIds(child).join(','))
  const isRow = node.direction === 'row'
  return (
    <Group
      // With other panes the group starts afresh, from the stored sizes.
      key={`${node.direction} ${panelIds.join('|')}`}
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
              className={cn(
                'z-10 bg-control -outline-offset-1 data-[separator=active]:bg-primary data-[separator=hover]:bg-primary',
                isRow ? 'w-px' : 'h-px',
              )}
            />
          )}
          <Panel id={panelIds[at]} defaultSize={`${node.sizes[at]}%`} minSize="4%" className="size-full">
            <LayoutView tab={tab} node={child} path={[...path, at]} />
          </Panel>
        </Fragment>
      ))}
    </Group>
  )
}

function FocusView({ tab }: { tab: Tab }) {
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
      <PaneFrame key={tab.focusedPaneId} tab={tab} paneId={tab.focusedPaneId} isOneOfMany={false} />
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

function WorkspaceBar({ tab }: { tab: Tab }) {
  const { t } = useTranslation('terminal')
  const count = countLeaves(tab.layout)
  return (
    <div
      className={cn(
        'flex h-10 shrink-0 items-center gap-3 border-b px-2 text-sm',
        tab.broadcast ? 'border-warning bg-warning-surface' : 'bg-surface',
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
          <span className="whitespace-nowrap text-muted">{t('panes.count', { count, max: MAX_PANES })}</span>
        </>
      )}
      {tab.broadcast && (
        <>
          <output className="ml-auto flex min-w-0 items-center gap-1.5 font-medium text-warning">
            <BroadcastIcon className="animate-pulse" />
            <span className="truncate">{t('broadcast.active', { count: tabOps.terminalPanesOf(tab.id).length })}</span>
          </output>
          <Button size="sm" onClick={() => tabs.setBroadcast(tab.id, false)}>
            {t('broadcast.stop')}
          </Button>
        </>
      )}
    </div>
  )
}
