import { createContext, use, useState } from 'react'
import { DialogFrame, type DialogFrameProps } from './DialogFrame.tsx'
import { DiscardDialog } from './DiscardDialog.tsx'

export interface DialogProps extends Omit<DialogFrameProps, 'onDismiss'> {
  open: boolean
  /** Called with false only. A caller that turns `open` off itself, after saving, passes the question by. */
  onOpenChange: (open: boolean) => void
  /** It holds unsaved input: closing asks first. */
  dirty?: boolean
}

/** A function given to it runs once the dialog has closed; anything else is ignored, so it can be a click handler. */
export type RequestClose = (then?: unknown) => void

const RequestCloseContext = createContext<RequestClose | null>(null)

export function Dialog({ open, ...props }: DialogProps) {
  return open && <OpenDialog {...props} />
}

/** The way out that Escape takes, question about unsaved input included. */
export function useRequestClose(): RequestClose {
  const requestClose = use(RequestCloseContext)
  if (!requestClose) throw new Error('useRequestClose must be used inside a Dialog')
  return requestClose
}

function OpenDialog({ onOpenChange, dirty = false, ...frame }: Omit<DialogProps, 'open'>) {
  const [waiting, setWaiting] = useState<{ followUp: unknown }>()

  function close(followUp: unknown) {
    setWaiting(undefined)
    onOpenChange(false)
    if (typeof followUp === 'function') followUp()
  }
  const requestClose: RequestClose = (followUp) => (dirty ? setWaiting({ followUp }) : close(followUp))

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
