/*
 * Shows the state of a tab's panes in a bar and offers the actions that fit it. The layout, the
 * broadcast flag and the window's pending connections decide separately which parts appear, so one
 * part can stand without the others. Clicks go to the tab store, the connection code or a dialog,
 * and the bar keeps no state of its own. The store can only toggle the view mode, so picking the
 * mode that is already set must do nothing, or it would switch away from it.
 */
import { useTranslation } from 'react-i18next'
import { cn } from '../../kit/cn.ts'
import { Button } from '../../kit/controls/Button.tsx'
import { SegmentedControl } from '../../kit/controls/SegmentedControl.tsx'
import { BroadcastIcon } from '../../kit/icons.tsx'
import { openDialog } from '../../workspace/dialogs.ts'
import { MAX_PANES, countLeaves } from '../../workspace/layout.ts'
import { reconnectAll } from '../../workspace/runtime/connection.ts'
import { useWorkspaceStatus } from '../../workspace/status.ts'
import { tabOps } from '../../workspace/tab-ops.ts'
import type { Tab } from '../../workspace/tabs-store.ts'
import { tabs } from '../../workspace/tabs.ts'
import { UnsavedMark } from './UnsavedMark.tsx'

/**
 * A bar above the panes. Shown if there are several, if they broadcast, or if any pane of the window waits to be
 * connected.
 */
export function WorkspaceBar({ tab }: { tab: Tab }) {
  const { t } = useTranslation('terminal')
  // Counts waiting panes in all tabs, as the button reconnects them all, not just those of this
  // tab.
  const pending = useWorkspaceStatus(({ pendingConnect }) => Object.keys(pendingConnect).length)
  const count = countLeaves(tab.layout)
  // With one pane, no broadcast and two panes pending, the bar holds the reconnect button alone,
  // because the mode control and the save button need a second pane. Hooks must stay above this
  // return, or their number would change between renders.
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
        <output className="flex items-center gap-1.5 font-medium text-warning">
          <BroadcastIcon />
          {t('broadcast.active', { count: tabOps.terminalPanesOf(tab.id).length })}
        </output>
      )}
      <div className="ml-auto flex gap-1.5">
        {pending > 0 && (
          <Button variant="primary" size="sm" onClick={reconnectAll}>
            {t('restore.reconnectAll', { count: pending })}
          </Button>
        )}
        {count > 1 && (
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
