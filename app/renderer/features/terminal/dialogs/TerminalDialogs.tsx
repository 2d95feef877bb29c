import { Suspense, createElement, useState } from 'react'
import { getDialog, useRegistered } from '../../../frame/registry.ts'
import { closeDialog, useWorkspaceDialogs } from '../../../workspace/dialogs.ts'

/** Shows the oldest pending question of the workspace, over any screen. */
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
    // A new key for each, so that it starts on its safe button: a key press that confirmed one must not confirm the
    // next.
    <Suspense key={`${answered} ${'paneId' in dialog ? dialog.paneId : ''}`}>
      {createElement(component, { ...dialog, close })}
    </Suspense>
  )
}
