/*
 * Loads keys from a security key into a vault, after asking for its PIN and an optional
 * passphrase. The form state validates and submits, and the toast tells how many keys were added
 * or why none were.
 */
import { useTranslation } from 'react-i18next'
import { invoke } from '../../../bridge.ts'
import { useForm } from '../../../kit/forms/form-state.ts'
import { FormDialog } from '../../../kit/forms/FormDialog.tsx'
import { TextField } from '../../../kit/forms/TextField.tsx'
import { toast } from '../../../kit/layers/toast.ts'
import { useCloseOnLock } from '../../../state/lock.ts'
import type { EditorProps } from '../dialog-props.ts'
import { explainSecurityKeyError } from './security-key-errors.ts'

export function SecurityKeyLoadDialog({ vaultId, vaultField, onSaved, onClose }: EditorProps) {
  const { t } = useTranslation('keychain')
  const form = useForm({
    values: { pin: '', passphrase: '' },
    // An empty PIN is the one error here; false stands for no error. The passphrase may stay empty
    // and is then sent as undefined.
    validate: ({ pin }) => ({ pin: pin === '' && t('loadSecurityKeys.pinRequired') }),
    async submit({ pin, passphrase }) {
      const request = { pin, passphrase: passphrase || undefined, vaultId }
      // The handler rethrows, with a readable message for known reasons, so the lines below run
      // only after success and the dialog stays open after a failure.
      const { added, skipped } = await invoke('keys.loadSecurityKeys', request).catch(explainSecurityKeyError)
      // With three keys added, the toast counts 3 and the caller gets the id of the first. With
      // none added and two skipped, it says that 2 were known already.
      if (added[0]) {
        toast({ title: t('loadSecurityKeys.added', { count: added.length }), variant: 'success' })
        onSaved(added[0].id)
      } else
        toast({ title: skipped > 0 ? t('loadSecurityKeys.allKnown', { count: skipped }) : t('loadSecurityKeys.none') })
      onClose()
    },
  })
  useCloseOnLock(onClose)

  return (
    <FormDialog
      open
      onOpenChange={onClose}
      title={t('loadSecurityKeys.title')}
      description={t('loadSecurityKeys.intro')}
      submitLabel={t(form.isBusy ? 'loadSecurityKeys.busy' : 'loadSecurityKeys.submit')}
      {...form.dialog}
    >
      <TextField
        label={t('loadSecurityKeys.pin')}
        help="keyLoad.pin"
        required
        type="password"
        autoFocus
        {...form.field('pin')}
      />
      <TextField
        label={t('loadSecurityKeys.passphrase')}
        help="keyLoad.passphrase"
        hint={t('loadSecurityKeys.passphraseHint')}
        type="password"
        autoComplete="new-password"
        {...form.field('passphrase')}
      />
      {vaultField}
    </FormDialog>
  )
}
