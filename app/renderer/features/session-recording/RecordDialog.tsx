/*
 * Asks whether typed input should be recorded too, then starts the recording of one session. The
 * form holds that single choice, which is off at first, and a warning appears while it is ticked.
 * The outcome is told in a toast, since the dialog closes either way.
 */
import { useTranslation } from 'react-i18next'
import type { QueuedProps } from '../../frame/registry.ts'
import { Checkbox } from '../../kit/controls/Checkbox.tsx'
import { Notice } from '../../kit/display/Notice.tsx'
import { useForm } from '../../kit/forms/form-state.ts'
import { FormDialog } from '../../kit/forms/FormDialog.tsx'
import { toast } from '../../kit/layers/toast.ts'
import { startRecording } from './recording-states.ts'

export function RecordDialog({ sessionId, title, close }: QueuedProps<'record'>) {
  const { t } = useTranslation('recordings')
  const form = useForm({
    values: { withInput: false },
    async submit({ withInput }) {
      // Null is an ordinary answer here, not an exception: the session could not be recorded. If
      // the call itself fails, the lines below do not run and the dialog is not closed from here.
      const state = await startRecording(sessionId, withInput)
      if (state) toast({ title: t('toast.started'), variant: 'success' })
      else toast({ title: t('toast.startFailed'), variant: 'error' })
      close()
    },
  })
  const { withInput } = form.values
  return (
    <FormDialog
      open
      onOpenChange={close}
      title={t('dialog.title')}
      description={t('dialog.description', { title })}
      submitLabel={t('dialog.start')}
      {...form.dialog}
      // A single tick is nothing that could be lost.
      dirty={false}
    >
      <Checkbox
        label={t('dialog.input')}
        help="recording.sessionInput"
        checked={withInput}
        onCheckedChange={(isChecked) => form.change({ withInput: isChecked })}
      />
      {withInput && <Notice tone="warning">{t('dialog.inputWarning')}</Notice>}
    </FormDialog>
  )
}
