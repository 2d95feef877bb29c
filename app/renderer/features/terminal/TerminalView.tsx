import { type ClipboardEvent, type KeyboardEvent, useEffect, useLayoutEffect, useRef } from 'react'
import { platform } from '../../bridge.ts'
import type { PaneSlotProps } from '../../frame/registry.ts'
import { isTakenByAddon } from '../../workspace/runtime/addons.ts'
import { copySelection, requestPaste } from '../../workspace/runtime/input.ts'
import { attach } from '../../workspace/runtime/runtime.ts'
import { focusTerminal } from '../../workspace/runtime/runtimes.ts'
import { useWorkspaceStatus } from '../../workspace/status.ts'
import { followMenuActions, markMenu } from './context-menu.ts'
import { PaneSlot } from './PaneSlot.tsx'

/** Lends the pane's terminal a place under its overlays, and takes keys and pastes before the widget does. */
export function TerminalView({ pane, tab, isFocused }: PaneSlotProps) {
  const { paneId } = pane
  const holder = useRef<HTMLDivElement>(null)
  const state = useWorkspaceStatus(({ panes }) => panes[paneId]?.state)

  useLayoutEffect(() => attach(paneId, holder.current!), [paneId])
  useEffect(() => followMenuActions(paneId), [paneId])

  // Before the next key, which would else go to the pane that had the focus.
  useLayoutEffect(() => {
    if (isFocused) focusTerminal(paneId)
  }, [paneId, isFocused])

  // A question or a button that has gone leaves the focus nowhere; whoever has put it elsewhere keeps it there.
  useLayoutEffect(() => {
    const isFree = document.activeElement === document.body || holder.current!.contains(document.activeElement)
    if (isFocused && isFree) focusTerminal(paneId)
  }, [paneId, isFocused, state])

  function onKeyDown(event: KeyboardEvent): void {
    if (isTakenByAddon(paneId, (hooks) => hooks.onKey?.(event.nativeEvent))) return take(event)
    if (!isCopyKey(event)) return
    take(event)
    copySelection(paneId)
  }

  function onPaste(event: ClipboardEvent): void {
    take(event)
    requestPaste(paneId, event.clipboardData.getData('text/plain'))
  }

  return (
    <div data-terminal-surface={paneId} className="relative min-w-0 flex-1">
      <div
        ref={holder}
        onKeyDownCapture={onKeyDown}
        onPasteCapture={onPaste}
        onContextMenu={() => markMenu(paneId)}
        className="absolute inset-0 isolate"
      />
      <PaneSlot slot="overlay" pane={pane} tab={tab} isFocused={isFocused} />
    </div>
  )
}

/** Plain Ctrl+C belongs to the session. */
function isCopyKey({ key, ctrlKey, shiftKey, altKey, metaKey }: KeyboardEvent): boolean {
  if (key.toLowerCase() !== 'c' || altKey) return false
  return platform() === 'darwin' ? metaKey && !ctrlKey : ctrlKey && shiftKey
}

function take(event: KeyboardEvent | ClipboardEvent): void {
  event.preventDefault()
  event.stopPropagation()
}
