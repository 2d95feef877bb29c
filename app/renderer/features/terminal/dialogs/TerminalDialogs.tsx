import { Suspense, createElement, useState } from 'react'
import { getDialog, useRegistered } from '../../../frame/registry.ts'
import { closeDialog, useWorkspaceDialogs } from '../../../workspace/dialogs.ts'

/** The oldest question of the workspace, over whichever screen is shown. */
export function TerminalDialogs() {
  const dialog = useWorkspaceDialogs(({ dialogs }) => dialogs[0])
  const component = useRegistered(() => dialog && getDialog(dialog.kind))
  const [answered, setAnswered] = useState(0)
  if (!dialog || !component) return null
  const close = () => {
    closeDialog(dialog)
    setAnswered(answered + 1)
  }
  return (
    // Each starts afresh, on its safe button: the key that agreed to one must not agree to the next.
    <Suspense key={`${answered} ${'paneId' in dialog ? dialog.paneId : ''}`}>
      {createElement(component, { ...dialog, close })}
    </Suspense>
  )
}
