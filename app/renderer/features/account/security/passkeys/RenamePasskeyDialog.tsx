/*
 * Renames a passkey through a form that starts from its current name and applies the same name
 * rule as adding one. No password is asked for here.
 */
import { useState } from 'react'
import { useTranslation } from 'react-i18next'
import type { PasskeyView } from '#contract/api/sign-in'
import { invoke } from '../../../../bridge.ts'
import { useFormValidation } from '../../../../kit/forms/form-validation.ts'
import { FormDialog } from '../../../../kit/forms/FormDialog.tsx'
import { useSubmit } from '../../../../kit/forms/submit.ts'
import { NameField, nameError } from './NameField.tsx'

interface RenamePasskeyDialogProps {
  passkey: PasskeyView
  onClose: () => void
  onRenamed: () => void
}

export function RenamePasskeyDialog({ passkey, onClose, onRenamed }: RenamePasskeyDialogProps) {
  const { t } = useTranslation('account')
  // The prop only sets the starting value, so a later change to passkey.name does not overwrite
  // what is being typed.
  const [name, setName] = useState(passkey.name)
  const form = useFormValidation()
  const errors = { name: nameError(name) }
  // Sends the trimmed name, the form in which its length was checked. onRenamed is skipped if the
  // request fails.
  const { submit, isBusy, error } = useSubmit(true, () =>
    invoke('account.passkeys.rename', { id: passkey.id, name: name.trim() }).then(onRenamed),
  )
  return (
    <FormDialog
      open
      title={t('passkeys.renameTitle')}
      submitLabel={t('passkeys.renameSubmit')}
      busy={isBusy}
      error={error}
      dirty={name !== passkey.name}
      onSubmit={() => form.submit(errors, ['name']) && submit()}
      onOpenChange={onClose}
    >
      <NameField value={name} onValueChange={setName} {...form.field('name', errors.name)} />
    </FormDialog>
  )
}
