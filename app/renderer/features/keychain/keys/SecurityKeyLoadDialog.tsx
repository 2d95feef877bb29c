import { useTranslation } from 'react-i18next'
import { invoke } from '../../../bridge.ts'
import { useDraft } from '../../../kit/forms/draft.ts'
import { useFormValidation } from '../../../kit/forms/form-validation.ts'
import { FormDialog } from '../../../kit/forms/FormDialog.tsx'
import { useSubmit } from '../../../kit/forms/submit.ts'
import { TextField } from '../../../kit/forms/TextField.tsx'
import { toast } from '../../../kit/layers/toast.ts'
import { useCloseOnLock } from '../../../state/lock.ts'
import type { EditorProps } from '../dialog-props.ts'
import { explainSecurityKeyError } from './security-key-errors.ts'

export function SecurityKeyLoadDialog({ vaultId, onSaved, onClose }: EditorProps) {
  const { t } = useTranslation('keychain')
  const form = useFormValidation()
  const { values, bind, isChanged } = useDraft({ pin: '', passphrase: '' })
  const { pin, passphrase } = values
  const errors = { pin: pin === '' && t('loadSecurityKeys.pinRequired') }
  useCloseOnLock(onClose)

  const { submit, isBusy, error } = useSubmit(true, async () => {
    const request = { pin, passphrase: passphrase || undefined, vaultId }
    const { added, skipped } = await invoke('keys.loadSecurityKeys', request).catch(explainSecurityKeyError)
    if (added[0]) {
      toast({ title: t('loadSecurityKeys.added', { count: added.length }), variant: 'success' })
      onSaved(added[0].id)
    } else
      toast({ title: skipped > 0 ? t('loadSecurityKeys.allKnown', { count: skipped }) : t('loadSecurityKeys.none') })
    onClose()
  })

  return (
    <FormDialog
      open
      onOpenChange={onClose}
      dirty={isChanged}
      title={t('loadSecurityKeys.title')}
      description={t('loadSecurityKeys.intro')}
      submitLabel={t(isBusy ? 'loadSecurityKeys.busy' : 'loadSecurityKeys.submit')}
      onSubmit={() => form.submit(errors, ['pin']) && submit()}
      busy={isBusy}
      error={error}
    >
      <TextField
        label={t('loadSecurityKeys.pin')}
        help="keyLoad.pin"
        required
        type="password"
        autoFocus
        {...bind('pin')}
        {...form.field('pin', errors.pin)}
      />
      <TextField
        label={t('loadSecurityKeys.passphrase')}
        help="keyLoad.passphrase"
        hint={t('loadSecurityKeys.passphraseHint')}
        type="password"
        autoComplete="new-password"
        {...bind('passphrase')}
      />
    </FormDialog>
  )
}
