/*
 * Loads a remote file into an editor state and writes it back, reporting progress and problems to
 * the component that uses the hook. An effect reads the file for each pane and path; the loaded
 * document becomes both the current and the saved one, and the difference between the two decides
 * whether saving is possible. Load errors are kept as a message to show, while save errors go to a
 * toast.
 */
import type { EditorState, Text } from '@codemirror/state'
import { useEffect, useState } from 'react'
import { VelmarchError, isVelmarchError, messageOf } from '#core-model/errors'
import { SFTP_TEXT_MAX_BYTES } from '#core-model/files/file-limits'
import { invoke } from '../../../bridge.ts'
import { shownName } from '../../../format/file-name.ts'
import { i18n } from '../../../i18n/i18n.ts'
import { toast } from '../../../kit/layers/toast.ts'
import { basename } from '../../../workspace/files/paths.ts'
import { sftpIdOf } from '../../../workspace/files/targets.ts'
import type { PaneModel } from '../pane/pane-model.ts'
import { byteCount, editableText } from './text-state.ts'

/** The text of a remote file while it is edited. Read once, and saved through the pane's current channel. */
export function useRemoteText(pane: PaneModel, path: string) {
  const [saved, setSaved] = useState<Text>()
  const [state, setState] = useState<EditorState>()
  const [loadError, setLoadError] = useState<string>()
  const [isSaving, setSaving] = useState(false)

  useEffect(() => {
    // If the path changes during a read, the cleanup clears this, and the late answer cannot
    // replace the newer file's text.
    let isWanted = true
    read(pane, path).then(
      (loaded) => {
        if (!isWanted) return
        setState(loaded)
        setSaved(loaded.doc)
      },
      (error: unknown) => isWanted && setLoadError(loadFailure(error)),
    )
    return () => void (isWanted = false)
  }, [pane, path])

  const bytes = state?.field(byteCount) ?? 0
  // Compares content, so typing a letter and deleting it again makes the file clean.
  const isDirty = saved !== undefined && !state?.doc.eq(saved)
  const isOverLimit = bytes > SFTP_TEXT_MAX_BYTES
  const canSave = isDirty && !isSaving && !isOverLimit

  async function save(): Promise<void> {
    if (!state || !canSave) return
    setSaving(true)
    try {
      await invoke('sftp.writeText', { sftpId: channelOf(pane), path, text: state.doc.toString() })
      // Records the document that was sent. Anything typed during the write is still unsaved.
      setSaved(state.doc)
      toast({ title: i18n.t('sftp:editor.saved', { name: shownName(basename(path)) }), variant: 'success' })
    } catch (error) {
      toast({ title: i18n.t('sftp:editor.saveFailed'), description: messageOf(error), variant: 'error' })
    }
    setSaving(false)
    // Also after an error, so that the pane notices a lost channel.
    await pane.refresh()
  }

  return { state, setState, bytes, loadError, isDirty, isOverLimit, isSaving, canSave, save }
}

/**
 * Being async, it turns an error thrown by channelOf() into a rejection, which the effect handles
 * like a failed read.
 */
async function read(pane: PaneModel, path: string): Promise<EditorState> {
  const { text } = await invoke('sftp.readText', { sftpId: channelOf(pane), path })
  return editableText(text)
}

function channelOf(pane: PaneModel): string {
  const sftpId = sftpIdOf(pane.state.fsTarget)
  if (!sftpId) throw new VelmarchError('NOT_CONNECTED', 'Pane not connected')
  return sftpId
}

/**
 * Two known codes get their own explanation; any other error shows its own message.
 */
function loadFailure(error: unknown): string {
  if (isVelmarchError(error, 'FILE_TOO_LARGE')) return i18n.t('sftp:editor.tooLarge')
  return isVelmarchError(error, 'NOT_TEXT') ? i18n.t('sftp:editor.notText') : messageOf(error)
}
