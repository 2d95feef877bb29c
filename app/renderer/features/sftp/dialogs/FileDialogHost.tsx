/*
 * Shows the first dialog in the queue, loading its code on demand, or nothing when the queue is
 * empty.
 */
import { lazyNamed } from '../../../frame/lazy.ts'
import { useFileDialogs } from './file-dialog.ts'

const PaneDialog = lazyNamed(() => import('./PaneDialog.tsx'), 'PaneDialog')

export function FileDialogHost() {
  const shown = useFileDialogs(({ queue }) => queue[0])
  return shown && <PaneDialog {...shown} />
}
