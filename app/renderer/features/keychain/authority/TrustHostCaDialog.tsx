/*
 * Asks for a host pattern and has the main process trust the key as an authority for hosts that
 * match it, in the key's own vault. The pattern is trimmed once, and that value is checked, sent
 * and named in the toast.
 */
import { useState } from 'react'
import { useTranslation } from 'react-i18next'
import { invoke } from '../../../bridge.ts'
import { useFormValidation } from '../../../kit/forms/form-validation.ts'
import { FormDialog } from '../../../kit/forms/FormDialog.tsx'
import { useSubmit } from '../../../kit/forms/submit.ts'
import { TextField } from '../../../kit/forms/TextField.tsx'
import { toast } from '../../../kit/layers/toast.ts'
import type { KeyDialogProps } from '../dialog-props.ts'

export function TrustHostCaDialog({ keyRow, onClose }: KeyDialogProps) {
  const { t } = useTranslation(['keychain', 'forms'])
  const form = useFormValidation()
  const [text, setText] = useState('')
  const pattern = text.trim()
  // Accepts one run of characters without whitespace: "*.example.com" passes, while a blank text
  // and "a.example b.example" fail. The syntax is not checked further here.
  const errors = { pattern: !/^\S+$/.test(pattern) && t('forms:errors.caTrustPattern') }
  // The hook itself gets no condition, so it must be started through the dialog's onSubmit, which
  // runs the field check first.
  const { submit, isBusy, error } = useSubmit(true, async () => {
    await invoke('ca.trustHost', { caKeyId: keyRow.id, vaultId: keyRow.vaultId, hostPattern: pattern })
    toast({ title: t('ca.trustDone', { pattern }), variant: 'success' })
    onClose()
  })
  return (
    <FormDialog
      open
      onOpenChange={onClose}
      title={t('ca.trustTitle')}
      submitLabel={t('ca.trustSave')}
      onSubmit={() => form.submit(errors, ['pattern']) && submit()}
      busy={isBusy}
      error={error}
    >
      <TextField
        label={t('ca.trustPattern')}
        help="caTrust.hostPattern"
        required
        autoFocus
        placeholder="*.example.com"
        className="font-mono"
        value={text}
        onValueChange={setText}
        {...form.field('pattern', errors.pattern)}
      />
    </FormDialog>
  )
}
