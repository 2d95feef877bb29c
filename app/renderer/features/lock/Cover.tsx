import { type KeyboardEvent, type ReactNode, useEffect, useLayoutEffect, useState } from 'react'
import { createPortal } from 'react-dom'
import { LockedTitleBar } from '../../frame/TitleBar.tsx'
import { LOCK_ROOT_ATTR, useInertBehind } from '../../frame/inert.ts'
import { cn } from '../../kit/cn.ts'
import { noteFocus, typeIntoField } from '../../kit/layers/focus.ts'
import { isMidLine } from '../../kit/layers/keyboard.ts'
import { PopoverHome } from '../../kit/layers/Popover.tsx'

interface CoverProps {
  /** Its accessible name. */
  label: string
  state: 'locked' | 'unavailable'
  /** The width of the content. */
  className: string
  children: ReactNode
}

/** Covers the whole window: while it is mounted, nothing behind it can be seen, focused or read by a screen reader. */
export function Cover({ label, state, className, children }: CoverProps) {
  // Read during rendering, because by the first effect the page is inert and has lost the focus.
  const [interrupted] = useState(noteFocus)
  const [root, setRoot] = useState<HTMLElement | null>(null)
  useInertBehind(true)
  useLayoutEffect(keepFocusFromDialogs, [])
  useEffect(() => () => returnFocus(interrupted), [interrupted])
  // Half a command is no passphrase, and its Enter no attempt. The field gets what is typed after a pause.
  useEffect(() => {
    if (root && isMidLine(root)) root.focus()
  }, [root])

  function onKeyDown(event: KeyboardEvent<HTMLElement>): void {
    if (event.target === root && isMidLine(root, event.timeStamp)) event.preventDefault()
    else typeIntoField(event)
  }

  return createPortal(
    <div
      {...{ [LOCK_ROOT_ATTR]: '' }}
      ref={setRoot}
      role="dialog"
      aria-modal
      aria-label={label}
      tabIndex={-1}
      onKeyDown={onKeyDown}
      className="fixed inset-0 z-lock flex flex-col bg-background outline-none"
    >
      <LockedTitleBar state={state} />
      <div className="flex min-h-0 flex-1 overflow-y-auto p-6">
        <div className={cn('m-auto flex w-full flex-col gap-4', className)}>
          <PopoverHome value={root}>{children}</PopoverHome>
        </div>
      </div>
    </div>,
    document.body,
  )
}

/**
 * A dialog behind the cover would take the focus back and thereby select all of its field. The next key after the unlock
 * would replace a draft.
 */
function keepFocusFromDialogs(): () => void {
  const listening = new AbortController()
  for (const type of ['focusin', 'focusout'])
    document.body.addEventListener(type, (event) => event.stopPropagation(), listening)
  return () => listening.abort()
}

/** The element that had the focus may be gone, because locking closes the palette, the menu and some dialogs. */
function returnFocus([focused, inPage]: HTMLElement[]): void {
  if (document.activeElement !== document.body) return
  const isStillThere = focused?.isConnected && focused !== document.body
  ;(isStillThere ? focused : (document.querySelector<HTMLElement>('[role=dialog]') ?? inPage))?.focus()
}
