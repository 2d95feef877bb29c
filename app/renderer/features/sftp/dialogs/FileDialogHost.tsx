import { lazy } from 'react'
import { useFileDialogs } from './file-dialog.ts'

const PaneDialog = lazy(async () => ({ default: (await import('./PaneDialog.tsx')).PaneDialog }))

export function FileDialogHost() {
  const shown = useFileDialogs(({ queue }) => queue[0])
  return shown && <PaneDialog {...shown} />
}
