import { useState } from 'react'
import { useTranslation } from 'react-i18next'
import { Button } from '../../../kit/controls/Button.tsx'
import { useFormValidation } from '../../../kit/forms/form-validation.ts'
import { FormDialog } from '../../../kit/forms/FormDialog.tsx'
import { TextField } from '../../../kit/forms/TextField.tsx'
import { errorText } from '../../../validation/error-text.ts'
import { validateSsoOrganization } from '../../../validation/fields.ts'
import { ServerUrlField } from './fields.tsx'
import { useSharedFields } from './shared-fields.ts'
import type { SignInDialogProps } from './sign-in-dialog.ts'
import { SsoFlow } from './SsoFlow.tsx'

export function SsoDialog({ shared, onShared, onClose, onConnected, onSwitch }: SignInDialogProps) {
  const { t } = useTranslation('account')
  const form = useFormValidation()
  const account = useSharedFields({ shared, onShared }, form)
  const { organization = '' } = shared
  const [organizationAtOpening] = useState(organization)
  const [isStarted, setStarted] = useState(false)
  const errors = {
    serverUrl: account.errors.serverUrl,
    organization: errorText(validateSsoOrganization(organization, true)),
  }

  if (isStarted)
    return (
      <SsoFlow
        serverUrl={account.values.serverUrl}
        organization={organization.trim() || undefined}
        onConnected={onConnected}
        onCancel={() => setStarted(false)}
        onClose={onClose}
      />
    )
  return (
    <FormDialog
      open
      onOpenChange={onClose}
      dirty={account.isChanged || organization !== organizationAtOpening}
      title={t('sso.title')}
      description={t('sso.description')}
      submitLabel={t('sso.start')}
      onSubmit={() => form.submit(errors, Object.keys(errors)) && setStarted(true)}
      footerStart={
        <Button variant="link" size="inline" onClick={() => onSwitch('login')}>
          {t('sso.usePassword')}
        </Button>
      }
    >
      <ServerUrlField {...account.bind('serverUrl')} />
      <TextField
        autoFocus={shared.serverUrl !== ''}
        label={t('sso.organization')}
        help="account.ssoOrganization"
        hint={t('sso.organizationHint')}
        placeholder="acme"
        spellCheck={false}
        value={organization}
        onValueChange={(text) => onShared({ organization: text.toLowerCase() })}
        {...form.field('organization', errors.organization)}
      />
    </FormDialog>
  )
}
