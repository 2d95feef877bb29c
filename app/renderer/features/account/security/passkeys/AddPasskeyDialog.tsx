/*
 * Adds a passkey in two steps: a form collects a name and proof of identity, then a waiting dialog
 * replaces it while the request runs. Success hands the new passkey to the parent, while a failure
 * or a cancellation brings the form back.
 */
import { useState } from 'react'
import { useTranslation } from 'react-i18next'
import type { PasskeyView } from '#contract/api/sign-in'
import { isVelmarchError } from '#core-model/errors'
import { invoke } from '../../../../bridge.ts'
import { useFormValidation } from '../../../../kit/forms/form-validation.ts'
import { FormDialog } from '../../../../kit/forms/FormDialog.tsx'
import { useSubmit } from '../../../../kit/forms/submit.ts'
import { ignoreFailure } from '../../../../state/subscriptions.ts'
import { WaitingDialog } from '../../browser/WaitingDialog.tsx'
import { type Proof, useReauth } from '../reauth.tsx'
import { NameField, nameError } from './NameField.tsx'

/** Long enough to fetch a phone or a security key. */
const WAIT_MS = 300_000

interface AddPasskeyDialogProps {
  twoFactor: boolean
  onClose: () => void
  onAdded: (passkey: PasskeyView) => void
}

export function AddPasskeyDialog({ twoFactor, onClose, onAdded }: AddPasskeyDialogProps) {
  const { t } = useTranslation('account')
  const [name, setName] = useState('')
  const form = useFormValidation()
  const reauth = useReauth(twoFactor)
  const errors = { name: nameError(name) }
  const { submit, isBusy, error } = useSubmit(true, add)

  async function add(proof: Proof) {
    try {
      // The wait limit is in milliseconds: 300,000 is five minutes.
      onAdded(await invoke('account.passkeys.add', { ...proof, name: name.trim(), timeoutMs: WAIT_MS }))
    } catch (failure) {
      // Cancelling is the person's own choice, so it ends quietly without an error text. The typed
      // name survives, because its state lives in this component and not in the form that was
      // swapped out.
      if (!isVelmarchError(failure, 'PASSKEY_CANCELLED')) throw reauth.explain(failure)
    }
  }

  // Cancel does not close anything itself. It sends a second request, and this dialog stays until
  // the add request has settled.
  if (isBusy)
    return (
      <WaitingDialog
        kind="passkeys"
        url={undefined}
        onCancel={() => ignoreFailure(invoke('account.passkeys.cancelAdd'))}
      />
    )
  return (
    <FormDialog
      open
      title={t('passkeys.addTitle')}
      description={t('passkeys.addDescription')}
      submitLabel={t('passkeys.continue')}
      error={error}
      dirty={name !== '' || reauth.dirty}
      onSubmit={() => {
        // The proof is taken only if the name is valid, as && stops at the first false. Without a
        // proof nothing is sent.
        const proof = form.submit(errors, ['name']) && reauth.take()
        if (proof) submit(proof)
      }}
      onOpenChange={onClose}
    >
      <NameField
        placeholder={t('passkeys.namePlaceholder')}
        value={name}
        onValueChange={setName}
        {...form.field('name', errors.name)}
      />
      <p className="text-muted">{t('passkeys.reauthHint')}</p>
      {reauth.fields}
    </FormDialog>
  )
}
