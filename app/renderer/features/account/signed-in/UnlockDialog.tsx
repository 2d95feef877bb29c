import { useState } from 'react'
import { useTranslation } from 'react-i18next'
import { isVelmarchError } from '#core-model/errors'
import { invoke } from '../../../bridge.ts'
import { Button } from '../../../kit/controls/Button.tsx'
import { useDraft } from '../../../kit/forms/draft.ts'
import { useFormValidation } from '../../../kit/forms/form-validation.ts'
import { FormDialog } from '../../../kit/forms/FormDialog.tsx'
import { useSubmit } from '../../../kit/forms/submit.ts'
import { refreshAccountStatus, useAccountStatus } from '../../../state/queries.ts'
import { errorText } from '../../../validation/error-text.ts'
import { validatePasswordPresent } from '../../../validation/fields.ts'
import { requiredOrganization } from '../browser/sso.ts'
import { type ConfirmationProps, useConfirmedActions } from '../confirmed-actions.tsx'
import { useSecondFactor, CodeField, PasswordField } from '../sign-in-fields.tsx'
import { SsoFlow } from '../signed-out/SsoDialog.tsx'

/**
 * For actions that need the account's keys. They are available only after the password was typed since the last start.
 */
export const useAccountKeys = () => useConfirmedActions('LOCKED', UnlockDialog)

export function UnlockDialog({ onConfirmed, onClose }: ConfirmationProps) {
  const { t } = useTranslation('account')
  const form = useFormValidation()
  const { values, bind, isChanged } = useDraft({ password: '' })
  const secondFactor = useSecondFactor(form)
  const { data: status } = useAccountStatus()
  const [sso, setSso] = useState<{ organization: string | undefined; isStarted: boolean }>()
  const errors = {
    password: errorText(validatePasswordPresent(values.password)),
    code: secondFactor.error,
  }
  const { submit, isBusy, error } = useSubmit(true, async () => {
    try {
      await invoke('account.unlock', { ...values, ...secondFactor.proof })
    } catch (failure) {
      if (!isVelmarchError(failure, 'SSO_REQUIRED')) throw secondFactor.explain(failure)
      setSso({ organization: requiredOrganization(failure), isStarted: false })
      throw new Error(t('sso.errors.teamRequired'), { cause: failure })
    }
    await finish()
  })

  function finish() {
    refreshAccountStatus()
    return onConfirmed()
  }

  if (sso?.isStarted && status?.serverUrl)
    return (
      <SsoFlow
        serverUrl={status.serverUrl}
        organization={sso.organization}
        onConnected={() => void finish()}
        onCancel={() => setSso({ ...sso, isStarted: false })}
        onClose={onClose}
      />
    )
  return (
    <FormDialog
      open
      onOpenChange={onClose}
      dirty={isChanged || secondFactor.isChanged}
      title={t('sso.unlockTitle')}
      submitLabel={t('sso.unlockSubmit')}
      onSubmit={() => form.submit(errors, Object.keys(errors)) && submit()}
      busy={isBusy}
      error={error}
      footerStart={
        sso && (
          <Button size="sm" onClick={() => setSso({ ...sso, isStarted: true })}>
            {t('sso.signIn')}
          </Button>
        )
      }
    >
      <PasswordField autoFocus {...bind('password')} {...form.field('password', errors.password)} />
      {secondFactor.isNeeded && <CodeField {...secondFactor.field} />}
    </FormDialog>
  )
}
