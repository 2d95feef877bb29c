import { useEffect, useReducer } from 'react'
import type { ActionEntry, MenuEntry, MenuSeparator } from '../../../kit/layers/menu-entries.ts'
import { stopAll } from '../../../state/subscriptions.ts'
import { subscribeRegisteredEntries } from '../../../workspace/session-menu-entries.ts'
import { useWorkspaceStatus } from '../../../workspace/status.ts'
import { useTabsStore } from '../../../workspace/tabs-store.ts'

/** Every tab and pane has a menu. Only the open one is built and updated. */
export function useLiveEntries(isOpen: boolean, build: () => MenuEntry[]): MenuEntry[] {
  const [, redraw] = useReducer((count: number) => count + 1, 0)
  useEffect(() => {
    if (!isOpen) return undefined
    return stopAll(
      useTabsStore.subscribe(redraw),
      useWorkspaceStatus.subscribe(redraw),
      ...subscribeRegisteredEntries(redraw),
    )
  }, [isOpen])
  return isOpen ? build() : []
}

/** Runs after the menu has restored the focus, so that the action can move it. */
export const entry = (id: string, label: string, onSelect: () => unknown, isEnabled = true): ActionEntry => ({
  id,
  label,
  onSelect,
  disabled: !isEnabled,
  movesFocus: true,
})

export const separator = (id: string): MenuSeparator => ({ id, type: 'separator' })
