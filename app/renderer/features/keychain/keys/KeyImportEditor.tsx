import { useState } from 'react'
import { useTranslation } from 'react-i18next'
import { invoke } from '../../../bridge.ts'
import type { FormValidation } from '../../../kit/forms/form-validation.ts'
import { useSubmit } from '../../../kit/forms/submit.ts'
import { TextField } from '../../../kit/forms/TextField.tsx'
import { toast } from '../../../kit/layers/toast.ts'
import { useCloseOnLock } from '../../../state/lock.ts'
import { errorText } from '../../../validation/error-text.ts'
import { validateKeyImport } from '../../../validation/forms.ts'
import type { EditorProps } from '../dialog-props.ts'
import { useKeyReader } from './key-reader.ts'
import { KeySourceField } from './KeySourceField.tsx'
import { type EditorStep, SteppedEditor } from './SteppedEditor.tsx'

export function KeyImportEditor({ vaultId, onSaved, onClose }: EditorProps) {
  const { t } = useTranslation('keychain')
  const [label, setLabel] = useState('')
  const reader = useKeyReader((fileName) => setLabel((typed) => typed || fileName))
  const { source, parsed, publicHalf, passphrase, parseError } = reader
  useCloseOnLock(() => (passphrase || (source && 'data' in source)) && onClose())

  const faults = validateKeyImport({
    label,
    hasKeyData: source !== undefined,
    encrypted: reader.isEncrypted,
    passphrase,
  })
  const errors = {
    key: faults.key
      ? errorText('forms:errors.keyRequired')
      : (parseError ?? (reader.isMismatch && t('import.mismatch'))),
    passphrase: errorText(faults.passphrase) ?? (reader.isPassphraseWrong && t('import.wrongPassphrase')),
    label: errorText(faults.label),
  }

  const { submit, isBusy, error } = useSubmit(true, async () => {
    const request = {
      ...source,
      passphrase: passphrase || undefined,
      label: label.trim() || undefined,
      publicKey: publicHalf?.line,
      vaultId,
    }
    const key = await invoke('keys.import', request).catch(reader.takeRefusal)
    if (key?.type !== 'key') return
    toast({ title: t('import.success', { label: key.label }), variant: 'success' })
    onSaved(key.id)
    onClose()
  })

  function drawKey(form: FormValidation) {
    const passphraseField = form.field('passphrase', errors.passphrase)
    return (
      <>
        {/* An unreadable key, or one that does not match its public key, is reported at once and inside the field. */}
        <KeySourceField reader={reader} {...form.field('key', !source && errors.key)} />
        {reader.isEncrypted && (
          <TextField
            label={t('import.passphrase')}
            help="keyImport.passphrase"
            hint={t('import.needsPassphrase')}
            required
            type="password"
            value={passphrase}
            onValueChange={reader.typePassphrase}
            {...passphraseField}
            onBlur={() => {
              passphraseField.onBlur()
              reader.tryPassphrase()
            }}
          />
        )}
      </>
    )
  }

  const steps: EditorStep[] = [
    {
      id: 'key',
      section: t('import.sectionKey'),
      title: t('import.stepKeyTitle'),
      hint: t('import.stepKeyHint'),
      fields: ['key', 'passphrase'],
      render: drawKey,
    },
    {
      id: 'name',
      section: t('import.sectionName'),
      title: t('import.stepNameTitle'),
      hint: t('import.stepNameHint'),
      fields: ['label'],
      render: (form) => (
        <TextField
          label={t('import.label')}
          help="keyImport.label"
          value={label}
          onValueChange={setLabel}
          {...form.field('label', errors.label)}
        />
      ),
    },
  ]
  const publicName = publicHalf?.name ?? (parsed?.publicKey ? t('import.publicLoaded', { name: '' }).trim() : '')
  return (
    <SteppedEditor
      title={t('import.title')}
      intro={t('import.intro')}
      steps={steps}
      errors={errors}
      review={[
        { key: 'type', label: t('import.reviewType'), value: parsed ? `${parsed.keyType} ${parsed.bits}` : '' },
        {
          key: 'fingerprint',
          label: t('import.reviewFingerprint'),
          value: parsed?.fingerprintSha256 ?? '',
          stacked: true,
        },
        { key: 'public', label: t('import.reviewPublic'), value: publicName },
        { key: 'label', label: t('import.reviewLabel'), value: label.trim() || (parsed?.comment ?? '') },
      ]}
      dirty={Boolean(source || publicHalf || label || passphrase)}
      submitLabel={t('import.submit')}
      onSubmit={submit}
      onClose={onClose}
      busy={isBusy}
      error={error}
    />
  )
}
