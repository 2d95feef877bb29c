/*
 * Builds the menu entry that starts or stops the recording of a pane's session. A recording
 * required by a team or host gives a disabled entry that says so; only one with the reason
 * "session" can be stopped here.
 */
import { i18n } from '../../i18n/i18n.ts'
import type { ActionEntry } from '../../kit/layers/menu-entries.ts'
import { toast } from '../../kit/layers/toast.ts'
import { openDialog } from '../../workspace/dialogs.ts'
import { notifyError } from '../../workspace/notices.ts'
import type { TerminalPane } from '../../workspace/panes.ts'
import { paneStatus } from '../../workspace/status.ts'
import { recordingOf, stopRecording } from './recording-states.ts'

export function recordMenuEntry({ paneId, sessionId, title }: TerminalPane): ActionEntry {
  // The first lookup for a session also asks the main process and gives null meanwhile, so the
  // entry offers to start until the answer is known.
  const reason = sessionId === null ? undefined : recordingOf(sessionId)?.reason
  const entry = { id: 'record', onSelect: () => {} }
  if (sessionId === null) return { ...entry, label: i18n.t('recordings:menu.start'), disabled: true }
  if (reason === 'team') return { ...entry, label: i18n.t('recordings:menu.byTeam'), disabled: true }
  if (reason === 'host') return { ...entry, label: i18n.t('recordings:menu.byHost'), disabled: true }
  if (reason === 'session')
    return { ...entry, label: i18n.t('recordings:menu.stop'), onSelect: () => void stop(sessionId) }
  // No recording is known, so the entry opens the dialog, unless the session has closed or failed.
  return {
    ...entry,
    label: i18n.t('recordings:menu.start'),
    disabled: ['closed', 'error'].includes(paneStatus(paneId).state),
    opensDialog: true,
    onSelect: () => openDialog({ kind: 'record', paneId, sessionId, title }),
  }
}

async function stop(sessionId: string): Promise<void> {
  try {
    // False means that the recording continues, so no success is reported.
    if (await stopRecording(sessionId)) toast({ title: i18n.t('recordings:toast.stopped'), variant: 'success' })
  } catch (error) {
    notifyError(error, i18n.t('recordings:toast.stopFailed'))
  }
}
