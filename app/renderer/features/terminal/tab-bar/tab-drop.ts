import { type DragEvent, useState } from 'react'
import { tabOps } from '../../../workspace/tab-ops.ts'
import { findTab, useTabsStore } from '../../../workspace/tabs-store.ts'
import { tabs } from '../../../workspace/tabs.ts'
import { PANE_MIME, TAB_MIME, carries, hasLeft, takeDrop } from '../drag.ts'

export type DropZone = 'before' | 'after' | 'merge'

/** Makes a tab a drop target for panes and other tabs. `zone` is where the current drag would land. */
export function useTabDrop(tabId: string) {
  const [zone, setZone] = useState<DropZone>()

  function onDragOver(event: DragEvent): void {
    const over = zoneOf(event)
    if (over) event.preventDefault()
    setZone(over)
  }

  function onDrop(event: DragEvent): void {
    const over = zoneOf(event)
    setZone(undefined)
    if (!over) return
    const paneId = event.dataTransfer.getData(PANE_MIME)
    const dragged = event.dataTransfer.getData(TAB_MIME)
    takeDrop(event, () => (paneId ? tabOps.movePaneToTab(paneId, tabId) : dropTab(dragged, tabId, over)))
  }

  return {
    zone,
    handlers: { onDragOver, onDrop, onDragLeave: (event: DragEvent) => hasLeft(event) && setZone(undefined) },
  }
}

/** Dropping on the outer quarters of a tab reorders the tabs; dropping on its middle merges. */
function zoneOf(event: DragEvent): DropZone | undefined {
  if (carries(event, PANE_MIME)) return 'merge'
  if (!carries(event, TAB_MIME)) return undefined
  const { left, width } = event.currentTarget.getBoundingClientRect()
  const across = (event.clientX - left) / width
  return across < 0.25 ? 'before' : across > 0.75 ? 'after' : 'merge'
}

function dropTab(dragged: string, target: string, zone: DropZone): void {
  // The dragged tab may have closed meanwhile, or belong to another window.
  if (dragged === target || !findTab(dragged)) return
  if (zone === 'merge') return void tabOps.mergeTabs([target, dragged])
  const others = useTabsStore.getState().tabs.filter(({ id }) => id !== dragged)
  tabs.moveTab(dragged, others.findIndex(({ id }) => id === target) + (zone === 'after' ? 1 : 0))
}
