/*
 * Asks for a limit in hours and sends it, in seconds, with the key's id to the main process, which
 * is how a key becomes an authority or gets a new limit. The hours are kept as typed text, and the
 * same check result drives the field error, the disabled button and the submit hook. A warning
 * appears first if the key lies in a shared vault.
 */
import { useId, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { CA_MAX_VALIDITY_SEC } from '#core-model/keys/certificates'
import { isSharedVault } from '#core-model/records/approvals'
import { invoke } from '../../../bridge.ts'
import { NumberField } from '../../../kit/controls/NumberField.tsx'
import { Notice } from '../../../kit/display/Notice.tsx'
import { Field } from '../../../kit/forms/Field.tsx'
import { FormDialog } from '../../../kit/forms/FormDialog.tsx'
import { useSubmit } from '../../../kit/forms/submit.ts'
import { toast } from '../../../kit/layers/toast.ts'
import { useVaults } from '../../../state/entities.ts'
import { isWholeNumber } from '../../../validation/fields.ts'
import type { KeyDialogProps } from '../dialog-props.ts'
import { HOUR_SEC, maxValiditySec } from './signing.ts'

/**
 * The upper bound for both the field and the check, in hours because that is the unit the user
 * types.
 */
const MAX_HOURS = CA_MAX_VALIDITY_SEC / HOUR_SEC

/** Turns a key into a certificate authority, or changes how long its certificates may be valid. */
export function MakeCaDialog({ keyRow, onClose }: KeyDialogProps) {
  const { t } = useTranslation(['keychain', 'forms'])
  const id = useId()
  const vault = useVaults().data?.find((candidate) => candidate.id === keyRow.vaultId)
  // A key without a limit of its own starts at 168, since 604800 / 3600 = 168. A limit that is not
  // a whole number of hours is rounded, because the check accepts whole numbers: 5400 seconds
  // gives 1.5 and shows as 2.
  const [hours, setHours] = useState(String(Math.round(maxValiditySec(keyRow) / HOUR_SEC)))
  const isValid = isWholeNumber(hours, 1, MAX_HOURS)
  const { submit, isBusy, error } = useSubmit(isValid, async () => {
    // A rejected call skips the toast and the closing, so the dialog stays open with the typed
    // hours.
    await invoke('ca.make', { keyId: keyRow.id, maxValiditySec: Number(hours) * HOUR_SEC })
    toast({ title: t('ca.made', { label: keyRow.label }), variant: 'success' })
    onClose()
  })
  return (
    <FormDialog
      open
      onOpenChange={onClose}
      title={t('ca.makeTitle')}
      submitLabel={t('ca.makeSave')}
      onSubmit={submit}
      submitDisabled={!isValid}
      busy={isBusy}
      error={error}
    >
      {vault && isSharedVault(vault) && <Notice tone="warning">{t('ca.sharedWarning', { vault: vault.name })}</Notice>}
      <Field
        label={t('ca.maxValidity')}
        htmlFor={id}
        help="ca.maxValidity"
        required
        error={!isValid && t('forms:errors.caMaxValidity')}
      >
        <NumberField id={id} autoFocus min={1} max={MAX_HOURS} value={hours} onValueChange={setHours} />
      </Field>
    </FormDialog>
  )
}
