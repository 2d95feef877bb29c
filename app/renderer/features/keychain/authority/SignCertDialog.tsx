/*
 * Signs a certificate for one key with another key that acts as the authority. The form holds raw
 * text; certificateFields turns it into typed fields, and both validation and signing go through
 * that one conversion, so what was checked is what is sent. The subject is looked up again from
 * the current key list each time it is needed instead of being stored. Changing the type between
 * user and host hides or shows the user options without clearing them.
 */
import { useId, useMemo } from 'react'
import { useTranslation } from 'react-i18next'
import { CA_DEFAULT_VALIDITY_SEC, CERT_EXTENSIONS, validateCertSign } from '#core-model/keys/certificates'
import { invoke } from '../../../bridge.ts'
import { type CertificateView, hasPublicKey } from '../../../keys/key-facts.ts'
import { Checkbox } from '../../../kit/controls/Checkbox.tsx'
import { Combobox } from '../../../kit/controls/Combobox.tsx'
import { NumberField } from '../../../kit/controls/NumberField.tsx'
import { SegmentedControl } from '../../../kit/controls/SegmentedControl.tsx'
import { HelpText } from '../../../kit/display/HelpText.tsx'
import { useForm } from '../../../kit/forms/form-state.ts'
import { Field } from '../../../kit/forms/Field.tsx'
import { FieldRow } from '../../../kit/forms/FieldRow.tsx'
import { FormDialog } from '../../../kit/forms/FormDialog.tsx'
import { TextField } from '../../../kit/forms/TextField.tsx'
import { toast } from '../../../kit/layers/toast.ts'
import { useKeysList } from '../../../state/entities.ts'
import { errorText } from '../../../validation/error-text.ts'
import type { KeyDialogProps } from '../dialog-props.ts'
import { HOUR_SEC, maxValiditySec, parsePrincipals } from './signing.ts'

/**
 * Pairs an OpenSSH extension name with the key of its label. The first part is sent as it stands
 * and compared with the form's list, so it must match the OpenSSH spelling exactly.
 */
const EXTENSIONS = [
  ['permit-X11-forwarding', 'sign.extX11'],
  ['permit-agent-forwarding', 'sign.extAgentForwarding'],
  ['permit-port-forwarding', 'sign.extPortForwarding'],
  ['permit-pty', 'sign.extPty'],
  ['permit-user-rc', 'sign.extUserRc'],
] as const

/**
 * The form's state as typed: hours is text until certificateFields converts it, and keyId may be
 * blank.
 */
interface SignValues {
  /** The key that gets the certificate. Until one is chosen, it is the first. */
  subjectId?: string
  certType: CertificateView['certType']
  principals: string
  hours: string
  keyId: string
  forceCommand: string
  sourceAddress: string
  extensions: string[]
  passphrase: string
}

/**
 * subjectId is left out on purpose of the lookup in subjectOf, which then takes the first key. The
 * extensions are copied into a new array, so the shared constant is not the form's own list.
 */
const NEW_SIGNATURE: SignValues = {
  certType: 'user',
  principals: '',
  hours: String(CA_DEFAULT_VALIDITY_SEC / HOUR_SEC),
  keyId: '',
  forceCommand: '',
  sourceAddress: '',
  extensions: [...CERT_EXTENSIONS],
  passphrase: '',
}

/** Before it signs, the main process shows the certificate again in a dialog of its own. */
export function SignCertDialog({ keyRow: authority, onClose }: KeyDialogProps) {
  const { t } = useTranslation('keychain')
  const id = useId()
  const { data: keys } = useKeysList()
  // Leaves out the authority itself and keys without a public key, as a certificate is made for a
  // public key. Until the key list has data this is empty, so the hint about missing keys shows
  // and signing is disabled.
  const subjects = useMemo(
    () =>
      (keys ?? [])
        .filter((key) => key.id !== authority.id && hasPublicKey(key))
        .map((key) => ({ value: key.id, label: key.label })),
    [keys, authority.id],
  )
  // An encrypted key with no passphrase on record needs one typed here. This flag decides three
  // things together: whether the field shows, whether it is required and whether its value is
  // sent.
  const asksPassphrase = authority.encrypted && !authority.hasPassphrase
  // The first key stands in only while nothing was chosen. If a chosen key drops out of the list,
  // the result is undefined, which disables signing instead of quietly moving the certificate to
  // another key.
  const subjectOf = ({ subjectId }: SignValues) =>
    subjectId ? subjects.find(({ value }) => value === subjectId) : subjects[0]
  // The label is needed because it becomes the certificate's key ID when that field is blank.
  const fieldsOf = (values: SignValues) => certificateFields(values, subjectOf(values)?.label ?? '')

  const form = useForm({
    values: NEW_SIGNATURE,
    // The authority's own limit is passed along, so a validity that suits one authority can be
    // refused for another. The validator's fault is called validity, but its text belongs to the
    // hours field. The passphrase is compared untrimmed, so spaces count as input.
    validate(values) {
      const faults = validateCertSign({ ...fieldsOf(values), maxValiditySec: maxValiditySec(authority) })
      return {
        principals: errorText(faults.principals),
        hours: errorText(faults.validity),
        keyId: errorText(faults.keyId),
        forceCommand: errorText(faults.forceCommand),
        sourceAddress: errorText(faults.sourceAddress),
        passphrase: asksPassphrase && values.passphrase === '' && errorText('forms:errors.passphraseRequired'),
      }
    },
    secrets: ['passphrase'],
    async submit(values) {
      const fields = fieldsOf(values)
      // The assertion relies on the dialog disabling its submit button while there is no subject.
      const { value: subjectKeyId, label } = subjectOf(values)!
      // The spread comes first so that the later entries can replace its values. Blank options
      // become undefined and so count as not given. For a user certificate an empty extension list
      // is still sent, which means that every box was unticked; for a host certificate the list is
      // left out.
      await invoke('ca.sign', {
        ...fields,
        caKeyId: authority.id,
        subjectKeyId,
        forceCommand: fields.forceCommand || undefined,
        sourceAddress: fields.sourceAddress || undefined,
        extensions: fields.certType === 'user' ? fields.extensions : undefined,
        caPassphrase: asksPassphrase ? values.passphrase : undefined,
      })
      toast({ title: t('sign.done', { label, hours: values.hours }), variant: 'success' })
      onClose()
    },
  })
  const { extensions, certType } = form.values
  const isUser = certType === 'user'
  const subject = subjectOf(form.values)

  // Builds a new array for each change instead of altering the one in the form. A box that is
  // ticked again puts its name at the end, so the order can differ from the order on screen.
  const allow = (extension: string, isAllowed: boolean) =>
    form.change({
      extensions: isAllowed ? [...extensions, extension] : extensions.filter((name) => name !== extension),
    })

  // The value of the subject box is set after the bound props, so the first key is shown although
  // subjectId is still undefined. The hours limit is rounded down, unlike in the dialog that sets
  // it: an authority limit of 5400 seconds allows 1 hour here, because 2 would exceed it.
  return (
    <FormDialog
      open
      onOpenChange={onClose}
      size="lg"
      title={t('sign.title', { label: authority.label })}
      submitLabel={t('sign.save')}
      submitDisabled={!subject}
      {...form.dialog}
    >
      <FieldRow>
        {subjects.length === 0 ? (
          <HelpText>{t('sign.noKeys')}</HelpText>
        ) : (
          <Field label={t('sign.subject')} htmlFor={`${id}-subject`} help="caSign.subject" required>
            <Combobox id={`${id}-subject`} options={subjects} {...form.bind('subjectId')} value={subject?.value} />
          </Field>
        )}
        <Field label={t('sign.type')} htmlFor={`${id}-type`} help="caSign.type">
          <SegmentedControl
            aria-label={t('sign.type')}
            options={(['user', 'host'] as const).map((value) => ({ value, label: t(`sign.${value}`) }))}
            value={certType}
            onChange={(next) => form.change({ certType: next })}
          />
        </Field>
      </FieldRow>
      <TextField
        label={t('sign.principals')}
        help="caSign.principals"
        required
        placeholder={isUser ? 'deploy, ubuntu' : 'web1.example.com'}
        {...form.field('principals')}
      />
      <FieldRow>
        <Field
          label={t('sign.validity')}
          htmlFor={`${id}-hours`}
          help="caSign.validity"
          required
          {...form.check('hours')}
        >
          <NumberField
            id={`${id}-hours`}
            min={1}
            max={Math.floor(maxValiditySec(authority) / HOUR_SEC)}
            {...form.bind('hours')}
          />
        </Field>
        <TextField label={t('sign.keyId')} help="caSign.keyId" placeholder={subject?.label} {...form.field('keyId')} />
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
                {...form.field(name)}
              />
            ))}
          </FieldRow>
          <Field label={t('sign.extensions')} htmlFor={`${id}-extensions`} help="caSign.extensions">
            <div role="group" aria-label={t('sign.extensions')} className="grid grid-cols-3 gap-x-3 gap-y-1.5">
              {EXTENSIONS.map(([extension, label]) => (
                <Checkbox
                  key={extension}
                  label={t(label)}
                  checked={extensions.includes(extension)}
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
          {...form.field('passphrase')}
        />
      )}
    </FormDialog>
  )
}

/** Leaves out a user's options for a host certificate, even if they were filled in before the type was changed. */
function certificateFields(values: SignValues, subjectLabel: string) {
  const isUser = values.certType === 'user'
  return {
    certType: values.certType,
    principals: parsePrincipals(values.principals),
    validitySec: Number(values.hours) * HOUR_SEC,
    keyId: values.keyId.trim() || subjectLabel,
    forceCommand: isUser ? values.forceCommand.trim() : '',
    sourceAddress: isUser ? values.sourceAddress.replace(/\s/g, '') : '',
    extensions: isUser ? values.extensions : [],
  }
}
