import { useTranslation } from 'react-i18next'
import { invoke } from '../../../bridge.ts'
import { FormDialog } from '../../../kit/forms/FormDialog.tsx'
import { useSubmit } from '../../../kit/forms/submit.ts'
import { useAccountStatus } from '../../../state/queries.ts'
import { type ConfirmationProps, useConfirmedActions } from '../confirmed-actions.tsx'
import { type Proof, useReauth } from '../security/reauth.tsx'

/** For changes to a team. The server may first ask the person to confirm their identity. */
export const useStepUp = () => useConfirmedActions('STEP_UP_REQUIRED', StepUpDialog)

function StepUpDialog({ onConfirmed, onClose }: ConfirmationProps) {
  const { t } = useTranslation('teamPolicy')
  const { data: status } = useAccountStatus()
  const reauth = useReauth(status?.user?.totpEnabled === true)
  const { submit, isBusy, error } = useSubmit(true, async (proof: Proof) => {
    try {
      await invoke('account.stepUp', proof)
    } catch (failure) {
      throw reauth.explain(failure)
    }
    await onConfirmed()
  })
  return (
    <FormDialog
      open
      title={t('stepUp.title')}
      description={t('stepUp.body')}
      submitLabel={t('stepUp.confirm')}
      busy={isBusy}
      error={error}
      dirty={reauth.dirty && !isBusy}
      onSubmit={() => {
        const proof = reauth.take()
        if (proof) submit(proof)
      }}
      // Once the password has been sent, the change may be made at any moment.
      onOpenChange={() => !isBusy && onClose()}
    >
      {reauth.fields}
    </FormDialog>
  )
}
