/*
 * Asks for a second-factor code and turns two-factor authentication off with it. The code is
 * checked on each render, and submitting sends the request only if the form accepts the result.
 * `onDisabled` is called only after the request has succeeded.
 */
import { useTranslation } from 'react-i18next'
import { invoke } from '../../../../bridge.ts'
import { useFormValidation } from '../../../../kit/forms/form-validation.ts'
import { FormDialog } from '../../../../kit/forms/FormDialog.tsx'
import { useSubmit } from '../../../../kit/forms/submit.ts'
import { useState } from 'react'
import { codeError } from '../../second-factor.ts'
import { CodeField } from '../../signed-out/fields.tsx'

interface TwoFactorDisableDialogProps {
  onClose: () => void
  onDisabled: () => void
}

export function TwoFactorDisableDialog({ onClose, onDisabled }: TwoFactorDisableDialogProps) {
  const { t } = useTranslation('account')
  const [code, setCode] = useState('')
  const form = useFormValidation()
  const errors = { code: codeError(code) }
  // The field keeps the code as typed, so it is trimmed here. Returning the whole chain lets the
  // submission see a refusal, which also skips `onDisabled`.
  const { submit, isBusy, error } = useSubmit(true, () =>
    invoke('account.2fa.disable', { code: code.trim() }).then(onDisabled),
  )
  return (
    <FormDialog
      open
      title={t('twoFactor.disableTitle')}
      description={t('twoFactor.disableBody')}
      submitLabel={t('twoFactor.disable')}
      submitVariant="danger"
      busy={isBusy}
      error={error}
      dirty={code !== ''}
      onSubmit={() => form.submit(errors, ['code']) && submit()}
      onOpenChange={onClose}
    >
      <CodeField
        help="twoFactor.code"
        hint={null}
        autoFocus
        value={code}
        onValueChange={setCode}
        {...form.field('code', errors.code)}
      />
    </FormDialog>
  )
}
