/*
 * Attaches a pasted certificate to a key and saves it as a record. Each change of the text goes to
 * the main process for parsing, and the answer fills in the details and picks the matching key
 * from the list. If parsing fails, the details can be entered by hand and any key is accepted.
 * Form values are text, so valuesOf and recordFields convert between them and the record's lists
 * and times. Answers can arrive out of order, and a counter makes sure that an outdated one is
 * ignored.
 */
import { useId, useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'
import type { InvokeAnswer } from '#contract/ipc/invoke'
import { newRecord } from '#core-model/ids'
import { invoke } from '../../../bridge.ts'
import type { CertificateView } from '../../../keys/key-facts.ts'
import { Combobox } from '../../../kit/controls/Combobox.tsx'
import { Select } from '../../../kit/controls/Select.tsx'
import { useKeyOptions } from '../../../kit/controls/record-options.ts'
import { Textarea } from '../../../kit/controls/Textarea.tsx'
import { EditorPanel } from '../../../kit/forms/EditorPanel.tsx'
import { Field } from '../../../kit/forms/Field.tsx'
import { FieldRow } from '../../../kit/forms/FieldRow.tsx'
import { useForm } from '../../../kit/forms/form-state.ts'
import { FormSection } from '../../../kit/forms/FormSection.tsx'
import { FullForm } from '../../../kit/forms/FullForm.tsx'
import { TextField } from '../../../kit/forms/TextField.tsx'
import { announceFailure } from '../../../kit/layers/toast.ts'
import { useKeysList } from '../../../state/entities.ts'
import { isBlank } from '../../../validation/fields.ts'
import type { EditorProps } from '../dialog-props.ts'

/**
 * Its keys double as the possible parse states, so a new state needs a hint here.
 */
const HINTS = {
  idle: 'certificates.certificateHint',
  read: 'certificates.parsed',
  failed: 'certificates.parseFailed',
} as const

/** Attaches a certificate to a key. It is saved in that key's vault, because references to other vaults are refused. */
export function CertificateEditor({ onSaved, onClose }: EditorProps) {
  const { t } = useTranslation('keychain')
  const id = useId()
  const { data: keys } = useKeysList()
  const keyOptions = useKeyOptions(keys)
  const [parseState, setParseState] = useState<keyof typeof HINTS>('idle')
  /** The fingerprint of the key in the certificate, once that was read. */
  const [issuedFor, setIssuedFor] = useState<string>()
  // The number of the newest read. A ref suits it because a waiting call must see the current
  // number, and changing it needs no render.
  const latest = useRef(0)
  const keyOf = (values: CertificateValues) => keys?.find((candidate) => candidate.id === values.keyId)
  // Undefined when no listed key has this fingerprint; with duplicates the first one counts.
  const ownerOf = (fingerprint: string) => keys?.find(({ fingerprintSha256 }) => fingerprintSha256 === fingerprint)

  // Checks in order that a key is chosen and that the certificate was issued for it. On a mismatch
  // the message names the right key if it is in the list, and otherwise says that there is none.
  function keyError(values: CertificateValues): string | false {
    const key = keyOf(values)
    if (!key) return t('certificates.errors.required')
    // With no fingerprint read there is nothing to compare, so the user's choice stands.
    if (!issuedFor || key.fingerprintSha256 === issuedFor) return false
    const owner = ownerOf(issuedFor)
    return owner ? t('certificates.errors.otherKey', { label: owner.label }) : t('certificates.errors.noKey')
  }

  // The first key is preselected if the list is there when the form is set up; otherwise the key
  // starts blank and is reported as required.
  const form = useForm({
    values: { ...NEW_CERTIFICATE, keyId: keys?.[0]?.id ?? '' },
    validate: (values) => ({
      certificate: isBlank(values.certificate) && t('certificates.errors.required'),
      keyId: keyError(values),
    }),
    async submit(values) {
      // The vault comes from the chosen key and not from the user. Validation has made sure that
      // the key exists.
      const { vaultId } = keyOf(values)!
      const entity = { ...newRecord(vaultId, Date.now()), type: 'certificate' as const, ...recordFields(values) }
      await invoke('entities.save', { entity }).catch(announceFailure(t('certificates.saveFailed')))
      onSaved(entity.id)
      onClose()
    },
  })

  // Runs on each change of the text. If A is pasted and then B, A has turn 1 and B turn 2; a late
  // answer for A finds 2 in the counter and is dropped, so it cannot overwrite B's details.
  async function read(certificate: string) {
    // Raised before the blank check, so that clearing the field also invalidates an answer still
    // on its way.
    const turn = ++latest.current
    // The text goes into the form before the wait, or the field would lag behind typing. The old
    // fingerprint is cleared with it, as it belongs to the previous text.
    form.change({ certificate })
    setIssuedFor(undefined)
    if (isBlank(certificate)) return setParseState('idle')
    // The hint shows the error; the details can then be filled in by hand.
    const parsed = await invoke('keys.parseCert', { data: certificate.trim() }).catch(() => undefined)
    // Must come straight after the wait, before any state is set.
    if (turn !== latest.current) return
    setParseState(parsed ? 'read' : 'failed')
    if (!parsed) return
    setIssuedFor(parsed.publicKeyFingerprintSha256)
    const owner = ownerOf(parsed.publicKeyFingerprintSha256)
    // Replaces details that were typed by hand. The key changes only if its owner is known;
    // otherwise the earlier choice stays and keyError reports the mismatch.
    form.change({ ...valuesOf(parsed), ...(owner && { keyId: owner.id }) })
  }

  return (
    <EditorPanel open onOpenChange={onClose} title={t('certificates.attachTitle')} {...form.panel}>
      {(cancel) => (
        <FullForm submitLabel={t('certificates.save')} onCancel={cancel} {...form.fullForm}>
          <FormSection title={t('certificates.title')}>
            <Field
              label={t('certificates.certificate')}
              htmlFor={`${id}-text`}
              help="cert.certificate"
              hint={t(HINTS[parseState])}
              required
              {...form.check('certificate')}
            >
              <Textarea
                id={`${id}-text`}
                autoFocus
                placeholder="ssh-ed25519-cert-v01@openssh.com AAAA…"
                className="font-mono text-sm break-all"
                value={form.values.certificate}
                onChange={({ target }) => void read(target.value)}
              />
            </Field>
            <FieldRow>
              <Field
                label={t('certificates.key')}
                htmlFor={`${id}-key`}
                help="cert.key"
                required
                {...form.check('keyId')}
              >
                <Combobox id={`${id}-key`} options={keyOptions} {...form.bind('keyId')} />
              </Field>
              <Field label={t('certificates.certType')} htmlFor={`${id}-type`} help="cert.type">
                <Select
                  id={`${id}-type`}
                  options={(['user', 'host'] as const).map((value) => ({ value, label: t(`certificates.${value}`) }))}
                  {...form.bind('certType')}
                />
              </Field>
            </FieldRow>
            <TextField
              label={t('certificates.principals')}
              help="cert.principals"
              hint={t('certificates.principalsHint')}
              {...form.field('principals')}
            />
            <FieldRow>
              {(['validAfter', 'validBefore'] as const).map((name) => (
                <TextField
                  key={name}
                  label={t(`certificates.${name}`)}
                  help={`cert.${name}`}
                  type="datetime-local"
                  step={1}
                  {...form.field(name)}
                />
              ))}
            </FieldRow>
            <FieldRow>
              <TextField label={t('certificates.serial')} help="cert.serial" {...form.field('serial')} />
              <TextField label={t('certificates.keyIdField')} help="cert.keyIdField" {...form.field('keyIdField')} />
            </FieldRow>
            <TextField
              label={t('certificates.caFingerprint')}
              help="cert.caFingerprint"
              className="font-mono text-sm"
              {...form.field('caFingerprintSha256')}
            />
          </FormSection>
        </FullForm>
      )}
    </EditorPanel>
  )
}

/**
 * Times and principals are plain text here, as the fields hold them. The certificate type keeps
 * its own narrow type.
 */
type CertificateValues = Record<
  | 'keyId'
  | 'certificate'
  | 'principals'
  | 'validAfter'
  | 'validBefore'
  | 'serial'
  | 'keyIdField'
  | 'caFingerprintSha256',
  string
> &
  Pick<CertificateView, 'certType'>

const NEW_CERTIFICATE: CertificateValues = {
  keyId: '',
  certificate: '',
  certType: 'user',
  principals: '',
  validAfter: '',
  validBefore: '',
  serial: '',
  keyIdField: '',
  caFingerprintSha256: '',
}

/** The details of a certificate as form values. */
function valuesOf(parsed: InvokeAnswer<'keys.parseCert'>): Partial<CertificateValues> {
  // The parser's keyId is the ID text inside the certificate, while the form's keyId is the id of
  // a key record. That is why it is renamed to keyIdField and the parsed object is not spread as a
  // whole.
  const { certType, serial, caFingerprintSha256 } = parsed
  return {
    certType,
    serial,
    caFingerprintSha256,
    keyIdField: parsed.keyId,
    principals: parsed.principals.join(', '),
    validAfter: toLocalInput(parsed.validAfter),
    validBefore: toLocalInput(parsed.validBefore),
  }
}

/**
 * Takes out the three values that need converting and passes the rest on unchanged. Principals are
 * split at commas alone: "deploy, , ubuntu" gives deploy and ubuntu, and a blank text gives an
 * empty list, which means any principal.
 */
function recordFields({ principals, validAfter, validBefore, ...values }: CertificateValues) {
  return {
    ...values,
    principals: principals
      .split(',')
      .map((name) => name.trim())
      .filter(Boolean),
    validAfter: fromLocalInput(validAfter),
    validBefore: fromLocalInput(validBefore),
  }
}

/** A later time does not fit into the field, and counts as no limit. */
const LATEST_INPUT = Date.UTC(9999, 0)

/**
 * Gives the local wall time in the form that a datetime-local field takes. toISOString writes UTC,
 * so the time is shifted first: in a zone two hours ahead the offset is -120 minutes, subtracting
 * it adds two hours, and 10:00 UTC becomes 12:00. Cutting at 19 characters drops the milliseconds
 * and the Z.
 */
function toLocalInput(time: number): string {
  // Both cases leave the field blank, and fromLocalInput turns a blank field into 0, so a time
  // beyond the limit is saved as no limit.
  if (time === 0 || time > LATEST_INPUT) return ''
  return new Date(time - new Date(time).getTimezoneOffset() * 60_000).toISOString().slice(0, 19)
}

/**
 * A date and time without a zone is read as local time, which undoes the shift of toLocalInput.
 * Blank text needs its own case, since parsing it would give NaN. Fractions of a second do not
 * survive the round trip.
 */
const fromLocalInput = (text: string): number => (text === '' ? 0 : new Date(text).getTime())
