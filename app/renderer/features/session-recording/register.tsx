/*
 * Puts the recording controls of terminals into the window and takes them out again. Recording
 * events from the bridge go through keepRecording into a store shared by session id. The header
 * badge and the menu entry both read that store, so neither keeps a state of its own. The menu
 * entry opens the record dialog to start, or calls stop, which reports its outcome as a toast or
 * an error notice.
 */
import { useTranslation } from 'react-i18next'
import { on } from '../../bridge.ts'
import { joinSentences } from '../../format/sentences.ts'
import { lazyNamed } from '../../frame/lazy.ts'
import { type PaneSlotProps, registerDialog, registerPaneSlot } from '../../frame/registry.ts'
import { i18n } from '../../i18n/i18n.ts'
import { Badge } from '../../kit/display/Badge.tsx'
import type { ActionEntry } from '../../kit/layers/menu-entries.ts'
import { toast } from '../../kit/layers/toast.ts'
import { stopAll } from '../../state/subscriptions.ts'
import { openDialog } from '../../workspace/dialogs.ts'
import { notifyError } from '../../workspace/notices.ts'
import type { TerminalPane } from '../../workspace/panes.ts'
import { registerSessionMenuEntries } from '../../workspace/session-menu-entries.ts'
import { paneStatus } from '../../workspace/status.ts'
import { keepRecording, recordingOf, stopRecording, useRecording, useRecordingStates } from './recording-states.ts'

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
      // recordMenuEntry reads the recording outside React's hooks, so a menu needs this
      // subscription to learn that its entry has changed.
      subscribe: (listener) => useRecordingStates.subscribe(listener),
    }),
  )
}

/** Shrinks to its dot in a narrow header. */
function RecordingBadge({ pane }: PaneSlotProps) {
  const { t } = useTranslation('recordings')
  const recording = useRecording(pane.sessionId)
  if (!recording) return null
  // With the reason 'session' and input on, this gives "You are recording this session. What you
  // type is recorded too." With input off, the second part is false.
  const why = joinSentences(t(`badge.${recording.reason}`), recording.input && t('badge.withInput'))
  return (
    <span role="status" title={why} className="flex shrink-0">
      <Badge tone="danger">
        <span aria-hidden className="my-1 size-2 rounded-full bg-danger" />
        <span className="@max-[24rem]:sr-only">{t('badge.label')}</span>
      </Badge>
    </span>
  )
}

function recordMenuEntry({ paneId, sessionId, title }: TerminalPane): ActionEntry {
  const reason = sessionId === null ? undefined : recordingOf(sessionId)?.reason
  // The disabled entries keep this empty onSelect; the two that can act replace it.
  const entry = { id: 'record', onSelect: () => {} }
  if (sessionId === null) return { ...entry, label: i18n.t('recordings:menu.start'), disabled: true }
  // A recording required by the team or the host is shown but cannot be stopped from here.
  if (reason === 'team') return { ...entry, label: i18n.t('recordings:menu.byTeam'), disabled: true }
  if (reason === 'host') return { ...entry, label: i18n.t('recordings:menu.byHost'), disabled: true }
  if (reason === 'session')
    return { ...entry, label: i18n.t('recordings:menu.stop'), onSelect: () => void stop(sessionId) }
  // Reached with a session that has no recording. The entry stays visible for a closed or failed
  // pane, but is disabled.
  return {
    ...entry,
    label: i18n.t('recordings:menu.start'),
    disabled: ['closed', 'error'].includes(paneStatus(paneId).state),
    onSelect: () => openDialog({ kind: 'record', paneId, sessionId, title }),
  }
}

async function stop(sessionId: string): Promise<void> {
  try {
    // A falsy answer shows no toast, since nothing was stopped by this call.
    if (await stopRecording(sessionId)) toast({ title: i18n.t('recordings:toast.stopped'), variant: 'success' })
  } catch (error) {
    notifyError(error, i18n.t('recordings:toast.stopFailed'))
  }
}
