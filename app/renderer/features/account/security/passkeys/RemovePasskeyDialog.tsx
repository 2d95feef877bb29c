/*
 * Removes a passkey once the person has proved who they are. The proof from the reauthentication
 * fields travels with the passkey's id, and a refusal returns to the form as a readable error.
 */
import { useTranslation } from 'react-i18next'
import type { PasskeyView } from '#contract/api/sign-in'
import { invoke } from '../../../../bridge.ts'
import { FormDialog } from '../../../../kit/forms/FormDialog.tsx'
import { useSubmit } from '../../../../kit/forms/submit.ts'
import { type Proof, useReauth } from '../reauth.tsx'

interface RemovePasskeyDialogProps {
  passkey: PasskeyView
  twoFactor: boolean
  onClose: () => void
  onRemoved: () => void
}

export function RemovePasskeyDialog({ passkey, twoFactor, onClose, onRemoved }: RemovePasskeyDialogProps) {
  const { t } = useTranslation('account')
  const reauth = useReauth(twoFactor)
  const { submit, isBusy, error } = useSubmit(true, async (proof: Proof) => {
    try {
      await invoke('account.passkeys.remove', { id: passkey.id, ...proof })
    } catch (failure) {
      throw reauth.explain(failure)
    }
    // Reached only after a successful removal, since the catch block always throws. The parent can
    // therefore drop the passkey without checking.
    onRemoved()
  })
  return (
    <FormDialog
      open
      title={t('passkeys.removeTitle', { name: passkey.name })}
      description={t('passkeys.removeDescription')}
      submitLabel={t('passkeys.remove')}
      submitVariant="danger"
      busy={isBusy}
      error={error}
      dirty={reauth.dirty}
      onSubmit={() => {
        // Without a proof from take, no request is sent and the dialog stays open.
        const proof = reauth.take()
        if (proof) submit(proof)
      }}
      onOpenChange={onClose}
    >
      <p className="text-muted">{t('passkeys.reauthHint')}</p>
      {reauth.fields}
    </FormDialog>
  )
}
