import { useTranslation } from 'react-i18next'
import { invoke } from '../../../bridge.ts'
import { useForm } from '../../../kit/forms/form-state.ts'
import { FormDialog } from '../../../kit/forms/FormDialog.tsx'
import { useAccountStatus } from '../../../state/queries.ts'
import { type ConfirmationProps, useConfirmedActions } from '../confirmed-actions.tsx'
import { reauthentication } from '../security/reauth.tsx'

/** For changes to a team. The server may first ask the person to confirm their identity. */
export const useStepUp = () => useConfirmedActions('STEP_UP_REQUIRED', StepUpDialog)

export function StepUpDialog({ onConfirmed, onClose }: ConfirmationProps) {
  const { t } = useTranslation('teamPolicy')
  const { data: status } = useAccountStatus()
  const reauth = reauthentication(status?.user?.totpEnabled === true)
  const form = useForm({
    ...reauth,
    async submit(values) {
      try {
        await invoke('account.stepUp', reauth.proofOf(values))
      } catch (failure) {
        throw reauth.explain(failure)
      }
      await onConfirmed()
    },
  })
  return (
    <FormDialog
      open
      title={t('stepUp.title')}
      description={t('stepUp.body')}
      submitLabel={t('stepUp.confirm')}
      {...form.dialog}
      // Once the password has been sent, the change may be made at any moment.
      dirty={form.dialog.dirty && !form.isBusy}
      onOpenChange={() => !form.isBusy && onClose()}
    >
      {reauth.fields(form.field)}
    </FormDialog>
  )
}
