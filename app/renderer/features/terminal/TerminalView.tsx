import { type ClipboardEvent, type KeyboardEvent, useEffect, useLayoutEffect, useRef } from 'react'
import { useTranslation } from 'react-i18next'
import { platform } from '../../bridge.ts'
import type { TerminalPane } from '../../workspace/panes.ts'
import { copySelection, requestPaste } from '../../workspace/runtime/input.ts'
import { attach } from '../../workspace/runtime/runtime.ts'
import { focusTerminal } from '../../workspace/runtime/runtimes.ts'
import { type PaneStatus, useWorkspaceStatus } from '../../workspace/status.ts'
import { useFindPane } from './actions.ts'
import { followMenuActions, markMenu } from './context-menu.ts'
import { FindBar } from './FindBar.tsx'
import { SessionEndBox } from './SessionEndBox.tsx'

/** Lends the pane's terminal a place, takes keys and pastes before the widget does, and says how the session stands. */
export function TerminalView({ pane, isFocused }: { pane: TerminalPane; isFocused: boolean }) {
  const { t } = useTranslation('terminal')
  const { paneId } = pane
  const holder = useRef<HTMLDivElement>(null)
  const phase = useWorkspaceStatus(({ panes }) => phaseOf(panes[paneId]))
  const isFinding = useFindPane((find) => find.paneId === paneId)

  useLayoutEffect(() => attach(paneId, holder.current!), [paneId])
  useEffect(() => followMenuActions(paneId), [paneId])

  // Before the next key, which would else go to the pane that had the focus.
  useLayoutEffect(() => {
    if (isFocused) takeFocus(holder.current!, paneId)
  }, [paneId, isFocused])

  // A question or a button that has gone leaves the focus nowhere; whoever has put it elsewhere keeps it there.
  useLayoutEffect(() => {
    const isFree = document.activeElement === document.body || holder.current!.contains(document.activeElement)
    if (isFocused && isFree) takeFocus(holder.current!, paneId)
  }, [paneId, isFocused, phase])

  function onKeyDown(event: KeyboardEvent): void {
    if (!isCopyKey(event)) return
    take(event)
    copySelection(paneId)
  }

  function onPaste(event: ClipboardEvent): void {
    take(event)
    requestPaste(paneId, event.clipboardData.getData('text/plain'))
  }

  return (
    <div data-terminal-surface className="absolute inset-0">
      <div
        ref={holder}
        onKeyDownCapture={onKeyDown}
        onPasteCapture={onPaste}
        onContextMenu={() => markMenu(paneId)}
        className="isolate size-full"
      />
      {(phase === 'connecting' || phase === 'authenticating') && (
        // Late, so that a shell that is there at once brings no flicker.
        <output className="pointer-events-none absolute top-1/2 left-1/2 -translate-1/2 rounded-full border bg-raised px-3.5 py-1.5 text-muted shadow-control transition-opacity delay-200 starting:opacity-0">
          {t(`overlay.${phase}`)}
        </output>
      )}
      {phase === 'ended' && <SessionEndBox pane={pane} />}
      {isFinding && <FindBar paneId={paneId} />}
    </div>
  )
}

function phaseOf(status: PaneStatus | undefined): 'connecting' | 'authenticating' | 'ready' | 'ended' {
  const state = status?.state ?? 'idle'
  // Only the automatic attempts after a drop are counted. One that the person asked for has lost nothing.
  if (state === 'idle' || (state === 'reconnecting' && status?.attempt === undefined)) return 'connecting'
  return state === 'connecting' || state === 'authenticating' || state === 'ready' ? state : 'ended'
}

/** The widget keeps Tab for itself, so the keyboard would never get from it to the buttons of an ended session. */
function takeFocus(holder: HTMLElement, paneId: string): void {
  const button = holder.parentElement!.querySelector<HTMLElement>('[data-session-end] button')
  if (button) button.focus()
  else focusTerminal(paneId)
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
