import {
  type ClipboardEvent,
  type DragEvent,
  type KeyboardEvent,
  type SyntheticEvent,
  useEffect,
  useLayoutEffect,
  useRef,
  useState,
} from 'react'
import type { PaneSlotProps } from '../../frame/registry.ts'
import { isTakenByAddon } from '../../workspace/runtime/addons.ts'
import { copySelection, isCopyKey, requestPaste } from '../../workspace/runtime/input.ts'
import { attach } from '../../workspace/runtime/runtime.ts'
import { focusTerminal, getController } from '../../workspace/runtime/runtimes.ts'
import { useWorkspaceStatus } from '../../workspace/status.ts'
import { tabs } from '../../workspace/tabs.ts'
import { followMenuActions, markMenu } from './context-menu.ts'
import { PaneSlot } from './PaneSlot.tsx'

/** Lends the pane's terminal a place under its overlays, and takes keys, pastes and files before the widget does. */
export function TerminalView({ pane, tab, isFocused, isShown }: PaneSlotProps & { isShown: boolean }) {
  const { paneId } = pane
  const holder = useRef<HTMLDivElement>(null)
  const [isFileOver, setFileOver] = useState(false)
  const state = useWorkspaceStatus(({ panes }) => panes[paneId]?.state)

  useLayoutEffect(() => attach(paneId, holder.current!), [paneId])
  useEffect(() => followMenuActions(paneId), [paneId])

  useLayoutEffect(() => () => getController(paneId)?.blur(), [paneId])

  // Out of sight it would keep the keyboard until the next frame. Mostly another terminal has taken it by now; giving
  // it up before that would have the page laid out twice more.
  useEffect(() => {
    if (!isShown) getController(paneId)?.blur()
  }, [paneId, isShown])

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
    const text = event.clipboardData.getData('text/plain')
    if (text === '') offerFiles(event.clipboardData)
    else requestPaste(paneId, text)
  }

  function onDrag(event: DragEvent): void {
    // A pane that is being moved is for the frame.
    if (!event.dataTransfer.types.includes('Files')) return
    take(event)
    event.dataTransfer.dropEffect = 'copy'
    setFileOver(event.type === 'dragover')
    if (event.type !== 'drop') return
    tabs.focusPane(paneId)
    offerFiles(event.dataTransfer)
  }

  function offerFiles({ files }: DataTransfer): void {
    if (files.length > 0) isTakenByAddon(paneId, (hooks) => hooks.onFiles?.([...files]))
  }

  return (
    <div
      data-terminal-surface={paneId}
      onDragOver={onDrag}
      onDragLeave={onDrag}
      onDrop={onDrag}
      className="relative min-w-0 flex-1"
    >
      <div
        ref={holder}
        onKeyDownCapture={onKeyDown}
        onPasteCapture={onPaste}
        onContextMenu={() => markMenu(paneId)}
        className="absolute inset-0 isolate"
      />
      {isShown && <PaneSlot slot="overlay" pane={pane} tab={tab} isFocused={isFocused} />}
      {isFileOver && (
        <div data-file-drop className="pointer-events-none absolute inset-0 border-2 border-primary bg-primary/10" />
      )}
    </div>
  )
}

function take(event: SyntheticEvent): void {
  event.preventDefault()
  event.stopPropagation()
}
