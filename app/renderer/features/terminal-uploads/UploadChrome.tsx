/*
 * Draws the two visible parts of a terminal upload: the strip over the pane and the question asked
 * before a big upload. Both work from a pane's id. The strip reads that pane's entry in the shared
 * upload state and ends it through its button, while the question starts the upload once it is
 * confirmed.
 */
import { useTranslation } from 'react-i18next'
import { invoke } from '../../bridge.ts'
import { formatBytes } from '../../format/bytes.ts'
import type { PaneSlotProps, QueuedProps } from '../../frame/registry.ts'
import { Button } from '../../kit/controls/Button.tsx'
import { ErrorText } from '../../kit/display/ErrorText.tsx'
import { ProgressBar } from '../../kit/display/ProgressBar.tsx'
import { ignoreFailure } from '../../state/subscriptions.ts'
import { focusTerminal } from '../../workspace/runtime/runtimes.ts'
import { Question } from '../terminal/dialogs/Questions.tsx'
import { dismissUpload, startUpload, useTerminalUploads } from './uploads.ts'

/** A bar at the top of the pane with the progress of its upload, or the error. */
export function UploadStrip({ pane: { paneId, spec } }: PaneSlotProps) {
  const { t } = useTranslation(['terminal', 'common'])
  // Selects this pane's entry alone; it is undefined while the pane has nothing to show.
  const upload = useTerminalUploads(({ byPane }) => byPane[paneId])
  // A shell on this computer needs no copy.
  if (!upload || (spec.protocol === 'local' && !upload.error)) return null
  const { uploadId, files: count, bytesDone, totalBytes, error } = upload

  // One button serves two cases. An error is just removed from the state, whereas a running upload
  // is asked to stop by its id and its entry is left in place here. The keyboard then goes back to
  // the terminal, as the click had moved it to the button.
  function end(): void {
    if (error) dismissUpload(paneId)
    // Fails if the upload has just ended.
    else ignoreFailure(invoke('terminal.uploadCancel', { uploadId }))
    focusTerminal(paneId)
  }

  return (
    <div
      role={error ? 'alert' : 'status'}
      className="absolute inset-x-2 top-2 flex flex-col gap-1.5 rounded-lg border bg-raised px-3 py-2 text-sm shadow-floating"
    >
      <div className="flex items-center justify-between gap-3">
        <span className="truncate font-medium tabular-nums">
          {error
            ? t('upload.failed', { count })
            : t('upload.running', { count, done: formatBytes(bytesDone), total: formatBytes(totalBytes) })}
        </span>
        <Button size="sm" onClick={end}>
          {error ? t('upload.dismiss') : t('common:actions.cancel')}
        </Button>
      </div>
      {error ? (
        <ErrorText small>{error}</ErrorText>
      ) : (
        <ProgressBar label={t('upload.progressLabel')} value={(100 * bytesDone) / totalBytes} />
      )}
    </div>
  )
}

export function UploadQuestion({ paneId, files, reason, bytes, close }: QueuedProps<'upload'>) {
  const { t } = useTranslation('terminal')
  // The count and the formatted size go to both the title and the description, so the two always
  // agree.
  const amount = { count: files.length, size: formatBytes(bytes) }
  return (
    <Question
      title={t(reason === 'many' ? 'upload.askManyTitle' : 'upload.askLargeTitle', amount)}
      description={t('upload.askBody', amount)}
      confirmLabel={t('upload.askConfirm')}
      onConfirm={() => void startUpload(paneId, files)}
      close={close}
    />
  )
}
