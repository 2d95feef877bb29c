import { createContext, use, useEffect, useEffectEvent, useState } from 'react'
import { DialogFrame, type DialogFrameProps } from './DialogFrame.tsx'
import { DiscardDialog } from './DiscardDialog.tsx'
import { noteDialog } from './leave-dialogs.ts'
import { useUnsaved } from '../unsaved.ts'

export interface DialogProps extends Omit<DialogFrameProps, 'onDismiss'> {
  open: boolean
  /** Only called with false. A caller that sets `open` to false itself, after saving, skips the confirmation. */
  onOpenChange: (open: boolean) => void
  /** Whether there is unsaved input, so that closing has to be confirmed. */
  dirty?: boolean
}

/**
 * If `then` is a function, it runs after the dialog has closed. Anything else is ignored, so this can be a click
 * handler.
 */
export type RequestClose = (then?: unknown) => void

const RequestCloseContext = createContext<RequestClose | null>(null)

export function Dialog({ open, ...props }: DialogProps) {
  return open && <OpenDialog {...props} />
}

/** Closes the surrounding dialog like Escape, with the confirmation for unsaved input. */
export function useRequestClose(): RequestClose {
  const requestClose = use(RequestCloseContext)
  if (!requestClose) throw new Error('useRequestClose must be used inside a Dialog')
  return requestClose
}

function OpenDialog({ onOpenChange, dirty = false, ...frame }: Omit<DialogProps, 'open'>) {
  const [waiting, setWaiting] = useState<{ followUp: unknown }>()
  useUnsaved(dirty)

  function close(followUp: unknown) {
    setWaiting(undefined)
    onOpenChange(false)
    if (typeof followUp === 'function') followUp()
  }
  const requestClose: RequestClose = (followUp) => (dirty ? setWaiting({ followUp }) : close(followUp))
  const leave = useEffectEvent(requestClose)
  useEffect(() => noteDialog((then) => leave(then)), [])

  return (
    <RequestCloseContext value={requestClose}>
      <DialogFrame {...frame} onDismiss={requestClose} />
      <DiscardDialog
        open={waiting !== undefined}
        onKeep={() => setWaiting(undefined)}
        onDiscard={() => close(waiting?.followUp)}
      />
    </RequestCloseContext>
  )
}
