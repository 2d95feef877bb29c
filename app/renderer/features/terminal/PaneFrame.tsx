import { type DragEvent, createElement, useState } from 'react'
import { type PaneSlotProps, getPane, useRegistered } from '../../frame/registry.ts'
import { cn } from '../../kit/cn.ts'
import { EmptyState } from '../../kit/display/EmptyState.tsx'
import type { Pane } from '../../workspace/panes.ts'
import { tabOps } from '../../workspace/tab-ops.ts'
import { type Tab, tabOfPane, useTabsStore } from '../../workspace/tabs-store.ts'
import { tabs } from '../../workspace/tabs.ts'
import { PANE_MIME, carries, hasLeft, takeDrop } from './drag.ts'
import { PaneHeader } from './PaneHeader.tsx'
import { PaneSlot } from './PaneSlot.tsx'
import { TerminalView } from './TerminalView.tsx'

interface PaneFrameProps {
  tab: Tab
  paneId: string
  /** Whether the pane's tab is visible. In a hidden tab, only terminal widgets stay mounted. */
  isShown: boolean
  /** Whether the tab has other panes. */
  isOneOfMany: boolean
}

export function PaneFrame({ tab, paneId, isShown, isOneOfMany }: PaneFrameProps) {
  const pane = useTabsStore(({ panes }) => panes[paneId])
  const [isDropTarget, setDropTarget] = useState(false)
  if (!pane || (!isShown && pane.kind !== 'terminal')) return null
  const isFocused = isShown && tab.focusedPaneId === paneId
  const focus = () => isFocused || tabs.focusPane(paneId)

  function dragOver(event: DragEvent): void {
    if (!carries(event, PANE_MIME)) return
    event.preventDefault()
    setDropTarget(true)
  }

  function drop(event: DragEvent): void {
    setDropTarget(false)
    const dragged = event.dataTransfer.getData(PANE_MIME)
    if (!dragged) return
    const isOwn = tabOfPane(dragged)?.id === tab.id
    takeDrop(event, () => (isOwn ? tabOps.swapPanes(tab.id, dragged, paneId) : tabOps.movePaneToTab(dragged, tab.id)))
  }

  return (
    <section
      aria-label={isShown ? pane.title : undefined}
      onMouseDownCapture={focus}
      onDragOver={dragOver}
      onDragLeave={(event) => hasLeft(event) && setDropTarget(false)}
      onDrop={drop}
      className="relative flex size-full min-w-0 flex-col overflow-hidden"
    >
      {isShown && (isOneOfMany || pane.kind === 'terminal') && <PaneHeader tab={tab} pane={pane} />}
      {pane.kind === 'terminal' ? (
        <TerminalBody pane={pane} tab={tab} isFocused={isFocused} isShown={isShown} />
      ) : (
        <div className="relative min-h-0 flex-1">
          <FeaturePane pane={pane} tabId={tab.id} active={isFocused} />
        </div>
      )}
      {(isDropTarget || (isOneOfMany && isFocused)) && (
        <div
          className={cn(
            'pointer-events-none absolute inset-0 z-20',
            isDropTarget
              ? 'border-2 border-primary'
              : tab.broadcast
                ? 'border border-warning'
                : 'border border-primary',
          )}
        />
      )}
    </section>
  )
}

function TerminalBody({ isShown, ...props }: PaneSlotProps & { isShown: boolean }) {
  return (
    <>
      {isShown && <PaneSlot slot="strip" {...props} />}
      <div className="flex min-h-0 flex-1">
        <TerminalView {...props} isShown={isShown} />
        {isShown && <PaneSlot slot="side" {...props} />}
      </div>
    </>
  )
}

function FeaturePane(props: { pane: Pane; tabId: string; active: boolean }) {
  const component = useRegistered(() => getPane(props.pane.kind))
  return component ? createElement(component, props) : <EmptyState title={props.pane.title} />
}
