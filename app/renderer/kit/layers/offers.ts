import { dialogOpen, isEditable, menuOpen } from './key-target.ts'
import { isMidLine } from './keyboard.ts'
import { leaveDialogs } from './leave-dialogs.ts'
import { toast, useToastStore } from './toast.ts'

/** Whether somebody types or is about to, so that nothing may take the focus by itself. */
export function isKeyboardTaken(): boolean {
  const focused = document.activeElement ?? document.body
  // Nothing is typed into a closed list of choices, nor yet into what has the focus only since it was opened: the
  // terminal of a session that is starting, or the first field of a new window.
  const isField = isEditable(focused) && !focused.matches('button, [data-starting] *')
  return menuOpen() || isMidLine(focused) || isField
}

interface Offer {
  title: string
  /** The label of the button that accepts it. */
  label: string
  accept: () => void
  /** Called if the person leaves it alone. Without it, that is not possible. */
  dismiss?: () => void
}

/** Shows something that waits for the keyboard, until it is accepted or the returned function is called. */
export function offer({ title, label, accept, dismiss }: Offer): () => void {
  const action = { label, onSelect: accept }
  const id = toast({ title, variant: 'question', action, ...(dismiss && { onDismiss: dismiss }) })
  return () => useToastStore.getState().remove(id)
}

/**
 * Shows what was asked for outside this window, or a while ago. If that would close a form or take the keys of somebody
 * who types, it is only offered. `isClicked`: the person has just clicked it, and may have stopped typing for that.
 */
export function acceptUnlessBusy(request: Offer, { isClicked = false } = {}): void {
  const isTaken = isClicked ? isMidLine(document.activeElement ?? document.body) : isKeyboardTaken()
  if (dialogOpen() || (document.hasFocus() && isTaken)) offerUntilAccepted(request)
  else request.accept()
}

/** Stays if the person would rather keep the form that it closes: an import, for example, waits for the answer. */
function offerUntilAccepted(request: Offer): () => void {
  function accept(): void {
    const withdraw = offerUntilAccepted(request)
    leaveDialogs(() => {
      withdraw()
      request.accept()
    })
  }
  return offer({ dismiss() {}, ...request, accept })
}
