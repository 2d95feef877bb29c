/*
 * Connects the terminals' recording controls to the window: the bridge event that updates the
 * recording states, a badge in the pane header, the record dialog, and an entry in the session and
 * tab menus. Each call hands stopAll its own undo function, so a control added here must return
 * one too.
 */
import { on } from '../../bridge.ts'
import { lazyNamed } from '../../frame/lazy.ts'
import { registerDialog, registerPaneSlot } from '../../frame/registry.ts'
import { stopAll } from '../../state/subscriptions.ts'
import { registerSessionMenuEntries } from '../../workspace/session-menu-entries.ts'
import { recordMenuEntry } from './record-menu-entry.ts'
import { RecordingBadge } from './RecordingBadge.tsx'
import { keepRecording, useRecordingStates } from './recording-states.ts'

/** The recording controls of terminals. Returns the function that undoes it. */
export function registerSessionRecording(): () => void {
  return stopAll(
    on('session.recording', keepRecording),
    registerPaneSlot({ id: 'recording', slot: 'header', order: 10, component: RecordingBadge }),
    registerDialog(
      'record',
      lazyNamed(() => import('./RecordDialog.tsx'), 'RecordDialog'),
    ),
    registerSessionMenuEntries({
      order: 50,
      menus: ['session', 'tab'],
      entriesFor: (pane) => [recordMenuEntry(pane)],
      subscribe: (listener) => useRecordingStates.subscribe(listener),
    }),
  )
}
