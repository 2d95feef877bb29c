import { useId, useMemo, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { CA_DEFAULT_VALIDITY_SEC, CERT_EXTENSIONS, validateCertSign } from '#core-model/keys/certificates'
import { invoke } from '../../../bridge.ts'
import { hasPublicKey } from '../../../keys/key-facts.ts'
import { Checkbox } from '../../../kit/controls/Checkbox.tsx'
import { Combobox } from '../../../kit/controls/Combobox.tsx'
import { NumberField } from '../../../kit/controls/NumberField.tsx'
import { SegmentedControl } from '../../../kit/controls/SegmentedControl.tsx'
import { HelpText } from '../../../kit/display/HelpText.tsx'
import { useDraft } from '../../../kit/forms/draft.ts'
import { Field } from '../../../kit/forms/Field.tsx'
import { FieldRow } from '../../../kit/forms/FieldRow.tsx'
import { useFormValidation } from '../../../kit/forms/form-validation.ts'
import { FormDialog } from '../../../kit/forms/FormDialog.tsx'
import { useSubmit } from '../../../kit/forms/submit.ts'
import { TextField } from '../../../kit/forms/TextField.tsx'
import { toast } from '../../../kit/layers/toast.ts'
import { useKeysList } from '../../../state/entities.ts'
import { useCloseOnLock } from '../../../state/lock.ts'
import { errorText } from '../../../validation/error-text.ts'
import type { KeyDialogProps } from '../dialog-props.ts'
import { type SignValues, certificateFields, HOUR_SEC, maxValiditySec } from './signing.ts'

const EXTENSIONS = [
  ['permit-X11-forwarding', 'sign.extX11'],
  ['permit-agent-forwarding', 'sign.extAgentForwarding'],
  ['permit-port-forwarding', 'sign.extPortForwarding'],
  ['permit-pty', 'sign.extPty'],
  ['permit-user-rc', 'sign.extUserRc'],
] as const

const FIELD_ORDER = ['principals', 'validity', 'keyId', 'forceCommand', 'sourceAddress', 'passphrase']

/** Before it signs, the main process shows the certificate again in a dialog of its own. */
export function SignCertDialog({ keyRow: authority, onClose }: KeyDialogProps) {
  const { t } = useTranslation('keychain')
  const id = useId()
  const form = useFormValidation()
  const { data: keys } = useKeysList()
  const subjects = useMemo(
    () =>
      (keys ?? [])
        .filter((key) => key.id !== authority.id && hasPublicKey(key))
        .map((key) => ({ value: key.id, label: key.label })),
    [keys, authority.id],
  )
  const [pickedId, pick] = useState<string>()
  const { values, bind, change } = useDraft<SignValues>({
    certType: 'user',
    principals: '',
    hours: String(CA_DEFAULT_VALIDITY_SEC / HOUR_SEC),
    keyId: '',
    forceCommand: '',
    sourceAddress: '',
    extensions: [...CERT_EXTENSIONS],
    passphrase: '',
  })
  useCloseOnLock(() => values.passphrase && onClose())

  const subject = pickedId ? subjects.find(({ value }) => value === pickedId) : subjects[0]
  const isUser = values.certType === 'user'
  const asksPassphrase = authority.encrypted && !authority.hasPassphrase
  const fields = certificateFields(values, subject?.label ?? '')
  const faults = validateCertSign({ ...fields, maxValiditySec: maxValiditySec(authority) })
  const errors = { ...faults, passphrase: asksPassphrase && values.passphrase === '' }
  const isBlocked = !subject || Object.values(errors).some(Boolean)
  const checked = (name: keyof typeof faults) => form.field(name, form.attempted && errorText(faults[name]))

  const { submit, isBusy, error } = useSubmit(true, async () => {
    if (!subject) return
    await invoke('ca.sign', {
      ...fields,
      caKeyId: authority.id,
      subjectKeyId: subject.value,
      forceCommand: fields.forceCommand || undefined,
      sourceAddress: fields.sourceAddress || undefined,
      extensions: isUser ? fields.extensions : undefined,
      caPassphrase: asksPassphrase ? values.passphrase : undefined,
    })
    toast({ title: t('sign.done', { label: subject.label, hours: values.hours }), variant: 'success' })
    onClose()
  })

  function allow(extension: string, isAllowed: boolean) {
    change({
      extensions: isAllowed
        ? [...values.extensions, extension]
        : values.extensions.filter((name) => name !== extension),
    })
  }

  return (
    <FormDialog
      open
      onOpenChange={onClose}
      size="lg"
      title={t('sign.title', { label: authority.label })}
      submitLabel={t('sign.save')}
      onSubmit={() => form.submit(errors, FIELD_ORDER) && submit()}
      submitDisabled={form.attempted && isBlocked}
      busy={isBusy}
      error={error}
    >
      <FieldRow>
        {subjects.length === 0 ? (
          <HelpText>{t('sign.noKeys')}</HelpText>
        ) : (
          <Field label={t('sign.subject')} htmlFor={`${id}-subject`} help="caSign.subject" required>
            <Combobox id={`${id}-subject`} options={subjects} value={subject?.value} onValueChange={pick} />
          </Field>
        )}
        <Field label={t('sign.type')} htmlFor={`${id}-type`} help="caSign.type">
          <SegmentedControl
            aria-label={t('sign.type')}
            options={(['user', 'host'] as const).map((value) => ({ value, label: t(`sign.${value}`) }))}
            value={values.certType}
            onChange={(certType) => change({ certType })}
          />
        </Field>
      </FieldRow>
      <TextField
        label={t('sign.principals')}
        help="caSign.principals"
        required
        placeholder={isUser ? 'deploy, ubuntu' : 'web1.example.com'}
        {...bind('principals')}
        {...checked('principals')}
      />
      <FieldRow>
        <Field
          label={t('sign.validity')}
          htmlFor={`${id}-hours`}
          help="caSign.validity"
          required
          {...checked('validity')}
        >
          <NumberField
            id={`${id}-hours`}
            min={1}
            max={Math.floor(maxValiditySec(authority) / HOUR_SEC)}
            {...bind('hours')}
          />
        </Field>
        <TextField
          label={t('sign.keyId')}
          help="caSign.keyId"
          placeholder={subject?.label}
          {...bind('keyId')}
          {...checked('keyId')}
        />
      </FieldRow>
      {isUser && (
        <>
          <FieldRow>
            {(['forceCommand', 'sourceAddress'] as const).map((name) => (
              <TextField
                key={name}
                label={t(`sign.${name}`)}
                help={`caSign.${name}`}
                className="font-mono"
                {...bind(name)}
                {...checked(name)}
              />
            ))}
          </FieldRow>
          <Field label={t('sign.extensions')} htmlFor={`${id}-extensions`} help="caSign.extensions">
            <div role="group" aria-label={t('sign.extensions')} className="grid grid-cols-3 gap-x-3 gap-y-1.5">
              {EXTENSIONS.map(([extension, label]) => (
                <Checkbox
                  key={extension}
                  label={t(label)}
                  checked={values.extensions.includes(extension)}
                  onCheckedChange={(isAllowed) => allow(extension, isAllowed)}
                />
              ))}
            </div>
          </Field>
        </>
      )}
      {asksPassphrase && (
        <TextField
          label={t('sign.passphrase')}
          help="caSign.passphrase"
          required
          type="password"
          {...bind('passphrase')}
          {...form.field('passphrase', undefined)}
        />
      )}
    </FormDialog>
  )
}
