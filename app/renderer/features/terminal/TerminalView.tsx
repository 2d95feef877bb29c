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
import { Boundary } from '../../frame/Boundary.tsx'
import { type PaneSlotEntry, type PaneSlotProps, getPaneSlot, useRegistered } from '../../frame/registry.ts'
import { isMidLine } from '../../kit/layers/keyboard.ts'
import { isTakenByAddon } from '../../workspace/runtime/addons.ts'
import { copySelection, isCopyKey, requestPaste } from '../../workspace/runtime/input.ts'
import { attach } from '../../workspace/runtime/runtime.ts'
import { focusTerminal, getController, setTabStop } from '../../workspace/runtime/runtimes.ts'
import { STATE_WORDS, usePaneStatus } from '../../workspace/status.ts'
import { tabs } from '../../workspace/tabs.ts'
import { followMenuActions, markMenu } from './context-menu.ts'

/** Shows the pane's terminal below its overlays, and handles keys, pastes and files before the widget does. */
export function TerminalView({ pane, tab, isFocused, isShown }: PaneSlotProps & { isShown: boolean }) {
  const { paneId } = pane
  const holder = useRef<HTMLDivElement>(null)
  const [isFileOver, setFileOver] = useState(false)
  const { state } = usePaneStatus(paneId)

  useLayoutEffect(() => attach(paneId, holder.current!), [paneId])
  useEffect(() => followMenuActions(paneId), [paneId])

  useLayoutEffect(() => () => getController(paneId)?.blur(), [paneId])

  // A hidden terminal would keep the focus until the next frame. By now another terminal has mostly taken it; blurring
  // earlier would cause two more layouts.
  useEffect(() => {
    if (!isShown) getController(paneId)?.blur()
  }, [paneId, isShown])

  // In a layout effect, so that the next key does not go to the previously focused pane.
  useLayoutEffect(() => {
    if (isFocused) focusTerminal(paneId)
  }, [paneId, isFocused])

  // Only a running session's terminal is reached with Tab; the others are covered.
  useEffect(() => setTabStop(paneId), [paneId, state])

  // When a focused question or button disappears, nothing has the focus. If something else has taken it, it stays
  // there.
  useLayoutEffect(() => {
    const isFree = document.activeElement === document.body || holder.current!.contains(document.activeElement)
    if (isFocused && isFree) focusTerminal(paneId)
  }, [paneId, isFocused, state])

  function onKeyDown(event: KeyboardEvent<HTMLElement>): void {
    // Without a session, Tab leads on to the buttons that cover the terminal, unless it is part of a line.
    if (state !== 'ready' && event.key === 'Tab' && !isMidLine(event.currentTarget, event.timeStamp))
      return event.stopPropagation()
    if (isTakenByAddon(paneId, (hooks) => hooks.onKey?.(event.nativeEvent))) return take(event)
    // A screen reader leaves the focus on the line that it has read. The letter itself comes after this event.
    if (event.key.length === 1 && (event.target as Element).closest('[role=listitem]')) focusTerminal(paneId)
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
    // The drag of a pane is handled by the frame.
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
      data-starting={STATE_WORDS[state] === 'connecting' || undefined}
      onDragOver={onDrag}
      onDragLeave={onDrag}
      onDrop={onDrag}
      className="relative min-w-0 flex-1"
    >
      <div
        ref={holder}
        onKeyDownCapture={onKeyDown}
        onPasteCapture={onPaste}
        onContextMenu={(event) => markMenu(paneId, event)}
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

/** Renders what features have registered for a slot of a terminal pane. */
export function PaneSlot({ slot, ...props }: Pick<PaneSlotEntry, 'slot'> & PaneSlotProps) {
  return useRegistered(() => getPaneSlot(slot)).map(({ id, component: Component }) => (
    <Boundary key={id} name={id}>
      <Component {...props} />
    </Boundary>
  ))
}
