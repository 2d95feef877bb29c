import { useState } from 'react'
import { useTranslation } from 'react-i18next'
import { invoke } from '../../../bridge.ts'
import { Button } from '../../../kit/controls/Button.tsx'
import { Notice } from '../../../kit/display/Notice.tsx'
import { useDraft } from '../../../kit/forms/draft.ts'
import { useFormValidation } from '../../../kit/forms/form-validation.ts'
import { FormDialog } from '../../../kit/forms/FormDialog.tsx'
import { useSubmit } from '../../../kit/forms/submit.ts'
import { refreshAccountStatus } from '../../../state/queries.ts'
import { errorText } from '../../../validation/error-text.ts'
import { validatePasswordPresent } from '../../../validation/fields.ts'
import { useSecondFactor } from '../second-factor.ts'
import { CodeField, PasswordField } from '../signed-out/fields.tsx'

/** The password was changed on another device: nothing syncs here until the new one is typed. */
export function UnlockNotice() {
  const { t } = useTranslation(['account', 'notify'])
  const [isOpen, setOpen] = useState(false)
  return (
    <>
      <Notice
        tone="warning"
        action={
          <Button size="sm" variant="primary" onClick={() => setOpen(true)}>
            {t('login.submit')}
          </Button>
        }
      >
        {t('notify:sync.failed.PASSWORD_CHANGED')}
      </Notice>
      {isOpen && <UnlockDialog onClose={() => setOpen(false)} />}
    </>
  )
}

function UnlockDialog({ onClose }: { onClose: () => void }) {
  const { t } = useTranslation('account')
  const form = useFormValidation()
  const { values, bind, isChanged } = useDraft({ password: '' })
  const secondFactor = useSecondFactor(form)
  const errors = {
    password: errorText(validatePasswordPresent(values.password)),
    code: secondFactor.error,
  }
  const { submit, isBusy, error } = useSubmit(true, async () => {
    try {
      await invoke('account.unlock', { ...values, ...secondFactor.proof })
    } catch (failure) {
      throw secondFactor.explain(failure)
    }
    refreshAccountStatus()
    onClose()
  })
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
    >
      <PasswordField autoFocus {...bind('password')} {...form.field('password', errors.password)} />
      {secondFactor.isNeeded && <CodeField {...secondFactor.field} />}
    </FormDialog>
  )
}
