import { useState } from 'react'
import { useTranslation } from 'react-i18next'
import type { QueuedProps } from '../../frame/registry.ts'
import { Checkbox } from '../../kit/controls/Checkbox.tsx'
import { Notice } from '../../kit/display/Notice.tsx'
import { FormDialog } from '../../kit/forms/FormDialog.tsx'
import { useSubmit } from '../../kit/forms/submit.ts'
import { toast } from '../../kit/layers/toast.ts'
import { notifyError } from '../../workspace/notices.ts'
import { startRecording } from './recording-states.ts'

export function RecordDialog({ sessionId, title, close }: QueuedProps<'record'>) {
  const { t } = useTranslation('recordings')
  const [withInput, setWithInput] = useState(false)
  const { submit, isBusy } = useSubmit(true, () =>
    startRecording(sessionId, withInput).then(
      (state) => {
        toast(
          state
            ? { title: t('toast.started'), variant: 'success' }
            : { title: t('toast.startFailed'), variant: 'error' },
        )
        close()
      },
      (error: unknown) => notifyError(error, t('toast.startFailed')),
    ),
  )
  return (
    <FormDialog
      open
      onOpenChange={close}
      title={t('dialog.title')}
      description={t('dialog.description', { title })}
      submitLabel={t('dialog.start')}
      busy={isBusy}
      onSubmit={submit}
    >
      <Checkbox
        label={t('dialog.input')}
        help="recording.sessionInput"
        checked={withInput}
        onCheckedChange={setWithInput}
      />
      {withInput && <Notice tone="warning">{t('dialog.inputWarning')}</Notice>}
    </FormDialog>
  )
}
