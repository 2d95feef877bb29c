import { useState } from 'react'
import { type WorkspaceDialog, closeDialog, useWorkspaceDialogs } from '../../../workspace/dialogs.ts'
import { ConfirmCloseDialog, ConfirmCloseManyDialog } from './CloseDialogs.tsx'
import { SaveHostDialog, TelnetWarningDialog } from './HostDialogs.tsx'
import { BroadcastDialog, LinkDialog, Osc52Dialog, PasteDialog } from './TerminalQuestions.tsx'

/** The oldest question of the workspace, over whichever screen is shown. */
export function TerminalDialogs() {
  const dialog = useWorkspaceDialogs(({ dialogs }) => dialogs[0])
  const [answered, setAnswered] = useState(0)
  if (!dialog) return null
  const close = () => {
    closeDialog(dialog)
    setAnswered(answered + 1)
  }
  // Each starts afresh, on its safe button: the key that agreed to one must not agree to the next.
  return <DialogSwitch key={`${answered} ${'paneId' in dialog ? dialog.paneId : ''}`} dialog={dialog} close={close} />
}

function DialogSwitch({ dialog, close }: { dialog: WorkspaceDialog; close: () => void }) {
  switch (dialog.kind) {
    case 'paste':
      return <PasteDialog {...dialog} close={close} />
    case 'osc52':
      return <Osc52Dialog {...dialog} close={close} />
    case 'link':
      return <LinkDialog {...dialog} close={close} />
    case 'broadcast':
      return <BroadcastDialog {...dialog} close={close} />
    case 'confirmClose':
      return <ConfirmCloseDialog {...dialog} close={close} />
    case 'confirmCloseMany':
      return <ConfirmCloseManyDialog {...dialog} close={close} />
    case 'telnetWarning':
      return <TelnetWarningDialog {...dialog} close={close} />
    case 'saveHost':
      return <SaveHostDialog {...dialog} close={close} />
  }
}
