/*
 * Edits one remote text file in a full-size dialog. useRemoteText reads the file over the pane's
 * channel and holds the editor state, the last saved document and the file's text as last known on
 * the host; the dialog derives its title mark, status line and buttons from these. Typing replaces
 * the state, and saving sends the text together with the last known one. If the answer is that the
 * file has changed, a question opens, and confirming it saves again without that comparison text.
 */
import type { EditorState, Text } from '@codemirror/state'
import { useEffect, useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { isVelmarchError, messageOf } from '#core-model/errors'
import { SFTP_TEXT_MAX_BYTES } from '#core-model/files/file-limits'
import { invoke } from '../../../bridge.ts'
import { shownName } from '#core-model/text/shown-name'
import { i18n, uiLocale } from '../../../i18n/i18n.ts'
import { Button } from '../../../kit/controls/Button.tsx'
import { ErrorText } from '../../../kit/display/ErrorText.tsx'
import { ConfirmDialog } from '../../../kit/layers/ConfirmDialog.tsx'
import { Dialog, useRequestClose } from '../../../kit/layers/Dialog.tsx'
import { holdToastRightInset, toast } from '../../../kit/layers/toast.ts'
import { basename } from '../../../workspace/files/paths.ts'
import { shownPlace, sftpIdOf } from '../../../workspace/files/targets.ts'
import { PaneError, UnderConnect, useSftpConnectUp } from '../pane/FilePane.tsx'
import { adminAction } from '../pane/pane-actions.ts'
import { type PaneModel, usePane } from '../pane/pane-model.ts'
import { Opening } from './Opening.tsx'
import { TextEditor } from './TextEditor.tsx'
import { byteCount, editableText } from './TextSurface.tsx'

export function TextEditorDialog({ pane, path, onClose }: { pane: PaneModel; path: string; onClose: () => void }) {
  const { t } = useTranslation(['sftp', 'common'])
  const file = useRemoteText(pane, path)
  const isCutOff = usePane(pane, ({ isChannelLost, status }) => isChannelLost || status === 'error')
  // When this turns false again, TextEditor puts the focus back into the text.
  const isCovered = useSftpConnectUp(pane) !== undefined
  const name = shownName(basename(path))
  // The toast after saving must not cover the Save button.
  useEffect(() => holdToastRightInset('max(14rem, 50vw - 23rem)'), [])
  // Shared by the button and the editor's save key. The key can arrive while the button is
  // disabled, so save() checks canSave itself.
  const save = () => void file.save()

  return (
    <Dialog
      open
      size="full"
      title={
        <>
          {name}
          {file.isDirty && (
            <span
              role="img"
              aria-label={t('editor.unsaved')}
              className="mb-px ml-2 inline-block size-2 rounded-full bg-primary"
            />
          )}
        </>
      }
      description={<span className="font-mono text-sm">{shownPlace(pane.state.target, path)}</span>}
      dirty={file.isDirty}
      onOpenChange={onClose}
      footer={
        <>
          {file.state && (
            <p className="mr-auto text-sm text-muted tabular-nums">
              {t('editor.status', {
                lines: file.state.doc.lines.toLocaleString(uiLocale()),
                size: file.bytes.toLocaleString(uiLocale()),
              })}
              {file.isOverLimit && <span className="pl-3 text-danger">{t('editor.overLimit')}</span>}
            </p>
          )}
          <CloseButton />
          <Button variant="primary" busy={file.isSaving} disabled={!file.canSave} onClick={save}>
            {file.isSaving ? t('editor.saving') : t('common:actions.save')}
          </Button>
        </>
      }
    >
      {/* The pane's own button and questions are behind this dialog, which cannot be closed without losing the text. */}
      {isCutOff && <PaneError pane={pane} />}
      <UnderConnect pane={pane} isActive>
        {file.state ? (
          <TextEditor
            label={t('editor.content', { name })}
            state={file.state}
            isCovered={isCovered}
            onChange={file.setState}
            onSave={save}
          />
        ) : file.loadFailure ? (
          <LoadFailure pane={pane} error={file.loadFailure.error} />
        ) : (
          <Opening>{t('editor.loading')}</Opening>
        )}
      </UnderConnect>
      <ConfirmDialog
        open={file.isChangedOnHost}
        destructive
        title={t('editor.changedTitle', { name })}
        description={t('editor.changedBody')}
        confirmLabel={t('editor.overwrite')}
        onConfirm={() => void file.save(true)}
        onCancel={file.keepEditing}
      />
    </Dialog>
  )
}

function LoadFailure({ pane, error }: { pane: PaneModel; error: unknown }) {
  const { t } = useTranslation('sftp')
  // No action is offered while the pane is connecting, or when adminAction has none for this
  // error.
  const wayOn = usePane(pane, ({ status }) => status !== 'connecting') && adminAction(pane, error)
  const message = isVelmarchError(error, 'FILE_TOO_LARGE')
    ? t('editor.tooLarge')
    : isVelmarchError(error, 'NOT_TEXT')
      ? t('editor.notText')
      : messageOf(error)
  return (
    <div className="m-auto flex max-w-md flex-col items-center gap-3 text-center">
      <ErrorText>{message}</ErrorText>
      {wayOn && <Button onClick={wayOn.onSelect}>{wayOn.label}</Button>}
    </div>
  )
}

/**
 * A component of its own, so that useRequestClose() is called beneath Dialog and not in the
 * component that renders it.
 */
function CloseButton() {
  const { t } = useTranslation()
  return <Button onClick={useRequestClose()}>{t('actions.close')}</Button>
}

/** The text of a remote file while it is edited. Read once, and saved through the pane's current channel. */
function useRemoteText(pane: PaneModel, path: string) {
  const [saved, setSaved] = useState<Text>()
  const [state, setState] = useState<EditorState>()
  // Not cleared when a later read succeeds. The dialog tests state first, so an old failure is
  // then no longer shown.
  const [loadFailure, setLoadFailure] = useState<{ error: unknown }>()
  const [isSaving, setSaving] = useState(false)
  /** The file's own text when it was last read or written, with its line ends, and the machine that it is on. */
  const onHost = useRef<{ text: string; machine?: readonly string[] }>({ text: '' })
  const [isChangedOnHost, setChangedOnHost] = useState(false)

  const channel = usePane(pane, ({ fsTarget }) => sftpIdOf(fsTarget))
  const isRead = state !== undefined
  // What could not be read is tried again through another channel, such as the administrator's.
  useEffect(() => {
    // Once the text is read, a new channel must not load it again, because that would replace the
    // person's edits. Without a channel, the effect waits for the next one.
    if (isRead || channel === null) return
    // Cleared by the cleanup when the channel or path changes, so that a late answer to the
    // earlier request is dropped.
    let isWanted = true
    invoke('sftp.readText', { sftpId: channel, path }).then(
      (loaded) => {
        if (!isWanted) return
        const opened = editableText(loaded.text)
        // Keeps the string as it came. The editor's document is split into lines and no longer
        // holds the original line ends, so it could not stand in for this in the comparison at the
        // next save.
        onHost.current = loaded
        setState(opened)
        setSaved(opened.doc)
      },
      (error: unknown) => isWanted && setLoadFailure({ error }),
    )
    return () => void (isWanted = false)
  }, [channel, path, isRead])

  // editableText installs this field, so it exists on each state set here. Before the text is
  // read, the count is 0.
  const bytes = state?.field(byteCount) ?? 0
  // What is being saved may fail to arrive, even if the person has typed the old text again.
  const isDirty = saved !== undefined && (isSaving || !state?.doc.eq(saved))
  // A text of exactly the maximum size can still be saved.
  const isOverLimit = bytes > SFTP_TEXT_MAX_BYTES
  const canSave = isDirty && !isSaving && !isOverLimit

  async function save(overwrites = false): Promise<void> {
    if (!state || !canSave) return
    setSaving(true)
    setChangedOnHost(false)
    // sliceDoc() joins lines with the separator set in the state, so "a\r\nb" keeps its "\r\n".
    // doc.toString() would write "a\nb".
    const text = state.sliceDoc()
    try {
      const { machine } = onHost.current
      // Leaving this undefined is what makes the save an overwrite.
      const before = overwrites ? undefined : onHost.current.text
      // The channel is looked up now and not at the time of reading, since the pane may have
      // reconnected. It happens inside the try, so a missing channel ends in the error toast.
      await invoke('sftp.writeText', { sftpId: channelOf(pane), path, text, machine, before })
      onHost.current = { text, machine }
      // This is the document from when the save began. If "ab" is being written and the person
      // types "c", saved becomes "ab" while the state holds "abc", so the file stays dirty.
      setSaved(state.doc)
      toast({ title: i18n.t('sftp:editor.saved', { name: shownName(basename(path)) }), variant: 'success' })
    } catch (error) {
      // The file's text on the host is unknown now, so onHost and saved stay as they were and the
      // person decides.
      if (isVelmarchError(error, 'FILE_CHANGED')) setChangedOnHost(true)
      else
        toast({
          title: i18n.t('sftp:editor.saveFailed'),
          description: messageOf(error),
          variant: 'error',
          action: adminAction(pane, error),
        })
    }
    setSaving(false)
    // Also after an error, so that the pane notices a lost channel.
    await pane.refresh()
  }

  return {
    state,
    setState,
    bytes,
    loadFailure,
    isDirty,
    isOverLimit,
    isSaving,
    canSave,
    save,
    isChangedOnHost,
    // Changes neither the text nor onHost, so the next ordinary save sends the same comparison
    // text again.
    keepEditing: () => setChangedOnHost(false),
  }
}

function channelOf(pane: PaneModel): string {
  // Reads the pane's state at the time of the call, not the value from the last render.
  const sftpId = sftpIdOf(pane.state.fsTarget)
  if (!sftpId) throw new Error(i18n.t('terminal:errors.notConnected'))
  return sftpId
}
