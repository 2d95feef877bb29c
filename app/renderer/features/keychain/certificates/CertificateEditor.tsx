import { useId, useMemo, useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { newRecord } from '#core-model/base'
import { invoke } from '../../../bridge.ts'
import { Combobox } from '../../../kit/controls/Combobox.tsx'
import { Select } from '../../../kit/controls/Select.tsx'
import { Textarea } from '../../../kit/controls/Textarea.tsx'
import { useDraft } from '../../../kit/forms/draft.ts'
import { EditorPanel } from '../../../kit/forms/EditorPanel.tsx'
import { Field } from '../../../kit/forms/Field.tsx'
import { FieldRow } from '../../../kit/forms/FieldRow.tsx'
import { useFormValidation } from '../../../kit/forms/form-validation.ts'
import { FormSection } from '../../../kit/forms/FormSection.tsx'
import { FullForm } from '../../../kit/forms/FullForm.tsx'
import { useSubmit } from '../../../kit/forms/submit.ts'
import { TextField } from '../../../kit/forms/TextField.tsx'
import { announceFailure } from '../../../kit/layers/toast.ts'
import { useKeysList } from '../../../state/entities.ts'
import { isBlank } from '../../../validation/fields.ts'
import type { EditorProps } from '../dialog-props.ts'
import { NEW_CERTIFICATE, recordFields, valuesOf } from './certificate-form.ts'

const HINTS = {
  idle: 'certificates.certificateHint',
  read: 'certificates.parsed',
  failed: 'certificates.parseFailed',
} as const

/** Attaches a certificate to a key. It is saved in that key's vault, because references to other vaults are refused. */
export function CertificateEditor({ onSaved, onClose }: EditorProps) {
  const { t } = useTranslation('keychain')
  const id = useId()
  const form = useFormValidation()
  const { data: keys } = useKeysList()
  const keyOptions = useMemo(() => (keys ?? []).map((key) => ({ value: key.id, label: key.label })), [keys])
  const { values, bind, change } = useDraft({ ...NEW_CERTIFICATE, keyId: keys?.[0]?.id ?? '' })
  const [parseState, setParseState] = useState<keyof typeof HINTS>('idle')
  const latest = useRef(0)
  const key = keys?.find((candidate) => candidate.id === values.keyId)
  const errors = {
    key: !key && t('certificates.errors.required'),
    certificate: isBlank(values.certificate) && t('certificates.errors.required'),
  }

  async function read(certificate: string) {
    const turn = ++latest.current
    change({ certificate })
    if (isBlank(certificate)) return setParseState('idle')
    // The hint shows the error; the details can then be filled in by hand.
    const parsed = await invoke('keys.parseCert', { data: certificate.trim() }).catch(() => undefined)
    if (turn !== latest.current) return
    setParseState(parsed ? 'read' : 'failed')
    if (!parsed) return
    const owner = keys?.find(({ fingerprintSha256 }) => fingerprintSha256 === parsed.publicKeyFingerprintSha256)
    change({ ...valuesOf(parsed), ...(owner && { keyId: owner.id }) })
  }

  const { submit, isBusy, error } = useSubmit(true, async () => {
    if (!key) return
    const entity = { ...newRecord(key.vaultId, Date.now()), type: 'certificate' as const, ...recordFields(values) }
    await invoke('entities.save', { entity }).catch(announceFailure(t('certificates.saveFailed')))
    onSaved(entity.id)
    onClose()
  })

  const isDirty = Boolean(values.certificate || values.principals || values.serial || values.keyIdField)
  return (
    <EditorPanel open onOpenChange={onClose} title={t('certificates.attachTitle')} dirty={isDirty}>
      {(cancel) => (
        <FullForm
          submitLabel={t('certificates.save')}
          onSubmit={() => form.submit(errors, ['key', 'certificate']) && submit()}
          onCancel={cancel}
          busy={isBusy}
          error={error}
        >
          <FormSection title={t('certificates.title')}>
            <Field
              label={t('certificates.certificate')}
              htmlFor={`${id}-text`}
              help="cert.certificate"
              hint={t(HINTS[parseState])}
              required
              {...form.field('certificate', errors.certificate)}
            >
              <Textarea
                id={`${id}-text`}
                autoFocus
                placeholder="ssh-ed25519-cert-v01@openssh.com AAAA…"
                className="font-mono text-sm break-all"
                value={values.certificate}
                onChange={({ target }) => void read(target.value)}
              />
            </Field>
            <FieldRow>
              <Field
                label={t('certificates.key')}
                htmlFor={`${id}-key`}
                help="cert.key"
                required
                {...form.field('key', errors.key)}
              >
                <Combobox id={`${id}-key`} options={keyOptions} {...bind('keyId')} />
              </Field>
              <Field label={t('certificates.certType')} htmlFor={`${id}-type`} help="cert.type">
                <Select
                  id={`${id}-type`}
                  options={(['user', 'host'] as const).map((value) => ({ value, label: t(`certificates.${value}`) }))}
                  {...bind('certType')}
                />
              </Field>
            </FieldRow>
            <TextField
              label={t('certificates.principals')}
              help="cert.principals"
              hint={t('certificates.principalsHint')}
              {...bind('principals')}
            />
            <FieldRow>
              {(['validAfter', 'validBefore'] as const).map((name) => (
                <TextField
                  key={name}
                  label={t(`certificates.${name}`)}
                  help={`cert.${name}`}
                  type="datetime-local"
                  step={1}
                  {...bind(name)}
                />
              ))}
            </FieldRow>
            <FieldRow>
              <TextField label={t('certificates.serial')} help="cert.serial" {...bind('serial')} />
              <TextField label={t('certificates.keyIdField')} help="cert.keyIdField" {...bind('keyIdField')} />
            </FieldRow>
            <TextField
              label={t('certificates.caFingerprint')}
              help="cert.caFingerprint"
              className="font-mono text-sm"
              {...bind('caFingerprintSha256')}
            />
          </FormSection>
        </FullForm>
      )}
    </EditorPanel>
  )
}
