import { useEffect, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { shownName } from '../../../format/file-name.ts'
import { uiLocale } from '../../../i18n/i18n.ts'
import { Button } from '../../../kit/controls/Button.tsx'
import { ErrorText } from '../../../kit/display/ErrorText.tsx'
import { ConfirmDialog } from '../../../kit/layers/ConfirmDialog.tsx'
import { Dialog } from '../../../kit/layers/Dialog.tsx'
import { holdToastRightInset } from '../../../kit/layers/toast.ts'
import { basename } from '../../../workspace/files/paths.ts'
import { type PaneModel, usePane } from '../pane/pane-model.ts'
import { PaneError } from '../pane/PaneError.tsx'
import { Opening } from './Opening.tsx'
import { useRemoteText } from './remote-text.ts'
import { TextEditor } from './TextEditor.tsx'

export function TextEditorDialog({ pane, path, onClose }: { pane: PaneModel; path: string; onClose: () => void }) {
  const { t } = useTranslation(['sftp', 'common'])
  const file = useRemoteText(pane, path)
  const isCutOff = usePane(pane, ({ isChannelLost, status }) => isChannelLost || status === 'error')
  const [isAsking, setAsking] = useState(false)
  const name = shownName(basename(path))
  const requestClose = () => (file.isDirty ? setAsking(true) : onClose())
  // The toast after saving must not cover the Save button.
  useEffect(() => holdToastRightInset('max(14rem, 50vw - 23rem)'), [])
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
      description={<span className="font-mono text-sm">{shownName(path)}</span>}
      onOpenChange={requestClose}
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
          <Button onClick={requestClose}>{t('common:actions.close')}</Button>
          <Button variant="primary" busy={file.isSaving} disabled={!file.canSave} onClick={save}>
            {file.isSaving ? t('editor.saving') : t('common:actions.save')}
          </Button>
        </>
      }
    >
      {/* The pane's own Reconnect button is behind this dialog, which cannot be closed without losing the text. */}
      {isCutOff && file.state && <PaneError pane={pane} />}
      {file.state ? (
        <TextEditor label={t('editor.content', { name })} state={file.state} onChange={file.setState} onSave={save} />
      ) : file.loadError ? (
        <ErrorText className="m-auto max-w-md text-center">{file.loadError}</ErrorText>
      ) : (
        <Opening>{t('editor.loading')}</Opening>
      )}
      <ConfirmDialog
        open={isAsking}
        destructive
        title={t('editor.discardTitle')}
        description={t('editor.discardBody', { name })}
        confirmLabel={t('editor.discard')}
        onConfirm={onClose}
        onCancel={() => setAsking(false)}
      />
    </Dialog>
  )
}
