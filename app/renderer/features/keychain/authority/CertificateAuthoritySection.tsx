/*
 * Shows whether a key acts as a certificate authority and offers the actions that go with it. A
 * key that is not one yet can be turned into one if it is able to sign; after that the section
 * offers signing, copying the trust line, trusting it for hosts, changing the limit and removing
 * the role. Three of these open a dialog, one at a time, and the dialogs reach the main process
 * through invoke. The interface works in hours while the stored limit is in seconds, so values are
 * converted in both directions.
 */
import { useId, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { CA_MAX_VALIDITY_SEC } from '#core-model/keys/certificates'
import { publicKeyBody } from '#core-model/keys/public-key-line'
import { isSharedVault } from '#core-model/records/approvals'
import { invoke } from '../../../bridge.ts'
import { type KeyView, isSecurityKeyType } from '../../../keys/key-facts.ts'
import { copyText } from '../../../kit/clipboard.ts'
import { Button } from '../../../kit/controls/Button.tsx'
import { NumberField } from '../../../kit/controls/NumberField.tsx'
import { HelpText } from '../../../kit/display/HelpText.tsx'
import { Notice } from '../../../kit/display/Notice.tsx'
import { Field } from '../../../kit/forms/Field.tsx'
import { useForm } from '../../../kit/forms/form-state.ts'
import { FormDialog } from '../../../kit/forms/FormDialog.tsx'
import { TextField } from '../../../kit/forms/TextField.tsx'
import { attempt, toast } from '../../../kit/layers/toast.ts'
import { DetailSection } from '../../../kit/screens/DetailSection.tsx'
import { useVaults } from '../../../state/entities.ts'
import { isWholeNumber } from '../../../validation/fields.ts'
import type { KeyDialogProps } from '../dialog-props.ts'
import { SignCertDialog } from './SignCertDialog.tsx'
import { HOUR_SEC, maxValiditySec } from './signing.ts'

/**
 * The section renders these through one variable, so each of them has to work with just the key
 * row and onClose.
 */
const DIALOGS = { make: MakeCaDialog, sign: SignCertDialog, trust: TrustHostCaDialog }

export function CertificateAuthoritySection({ keyRow, readOnly }: { keyRow: KeyView; readOnly: boolean }) {
  const { t } = useTranslation('keychain')
  // Holds the name of the dialog and not the component, because a state setter would call a
  // function passed to it instead of storing it.
  const [shown, show] = useState<keyof typeof DIALOGS>()
  const { id: keyId, label, ca, keyType } = keyRow
  // Signing here needs a private key that is in the record; hardware and security key types are
  // excluded. This decides only whether the role is offered. Once the key has it, the buttons
  // depend on readOnly alone.
  const canSign = keyRow.hasPrivateKey && keyType !== 'hardware' && !isSecurityKeyType(keyType)
  const ShownDialog = shown && DIALOGS[shown]

  // Runs at once, without a confirmation. The toast appears only if the call went through.
  async function remove() {
    if (await attempt(() => invoke('ca.remove', { keyId })))
      toast({ title: t('ca.removed', { label }), variant: 'success' })
  }

  // Copying the line stays available in a read-only vault, since it uses only the public key and
  // the label. The hours shown are rounded, so a limit that is not a whole number of hours appears
  // as the nearest one.
  return (
    <DetailSection title={t('ca.title')}>
      {ca ? (
        <>
          <p className="wrap-anywhere">
            {t('ca.on', { hours: Math.round(ca.maxValiditySec / HOUR_SEC), serial: ca.lastSerial })}
          </p>
          <HelpText>{t('ca.lineHint')}</HelpText>
          <div className="flex flex-wrap gap-2">
            {!readOnly && (
              <Button size="sm" variant="primary" onClick={() => show('sign')}>
                {t('ca.sign')}
              </Button>
            )}
            <Button size="sm" onClick={() => void copyText(trustedKeyLine(keyRow), t('ca.copied'))}>
              {t('ca.copyLine')}
            </Button>
            {!readOnly && (
              <>
                <Button size="sm" onClick={() => show('trust')}>
                  {t('ca.trust')}
                </Button>
                <Button size="sm" onClick={() => show('make')}>
                  {t('ca.change')}
                </Button>
                <Button size="sm" variant="caution" onClick={() => void remove()}>
                  {t('ca.remove')}
                </Button>
              </>
            )}
          </div>
        </>
      ) : (
        <>
          <HelpText>{t(canSign ? 'ca.off' : 'ca.hardware')}</HelpText>
          {canSign && !readOnly && (
            <Button size="sm" className="self-start" onClick={() => show('make')}>
              {t('ca.make')}
            </Button>
          )}
        </>
      )}
      {ShownDialog && <ShownDialog keyRow={keyRow} onClose={() => show(undefined)} />}
    </DetailSection>
  )
}

/**
 * A line for a server's TrustedUserCAKeys file. A line break in a label, which may be a teammate's, would add a second
 * key.
 */
const trustedKeyLine = ({ publicKey, label }: KeyView): string =>
  `${publicKeyBody(publicKey)} ${label.replace(/\p{Cc}+/gu, ' ')}`

/**
 * The upper bound for both the number field and the validation. Whole hours up to this value,
 * turned back into seconds, cannot exceed the limit in seconds.
 */
const MAX_HOURS = CA_MAX_VALIDITY_SEC / HOUR_SEC

/** Turns a key into a certificate authority, or changes how long its certificates may be valid. */
function MakeCaDialog({ keyRow, onClose }: KeyDialogProps) {
  const { t } = useTranslation(['keychain', 'forms'])
  const id = useId()
  // The warning about a shared vault appears only once the vaults have loaded and the key's own
  // vault is found.
  const vault = useVaults().data?.find((candidate) => candidate.id === keyRow.vaultId)
  // The field edits text, so the current limit is rounded to hours and turned into a string.
  // Opening the dialog for an existing authority therefore starts from its own limit.
  const form = useForm({
    values: { hours: String(Math.round(maxValiditySec(keyRow) / HOUR_SEC)) },
    // A valid value gives false, which stands for no error. Accepted are whole numbers from 1 to
    // MAX_HOURS.
    validate: ({ hours }) => ({ hours: !isWholeNumber(hours, 1, MAX_HOURS) && t('forms:errors.caMaxValidity') }),
    // Converts the hours back to seconds for the call. If the call throws, the toast and the close
    // are skipped and the dialog stays open.
    async submit({ hours }) {
      await invoke('ca.make', { keyId: keyRow.id, maxValiditySec: Number(hours) * HOUR_SEC })
      toast({ title: t('ca.made', { label: keyRow.label }), variant: 'success' })
      onClose()
    },
  })
  return (
    <FormDialog open onOpenChange={onClose} title={t('ca.makeTitle')} submitLabel={t('ca.makeSave')} {...form.dialog}>
      {vault && isSharedVault(vault) && <Notice tone="warning">{t('ca.sharedWarning', { vault: vault.name })}</Notice>}
      <Field label={t('ca.maxValidity')} htmlFor={id} help="ca.maxValidity" required {...form.check('hours')}>
        <NumberField id={id} autoFocus min={1} max={MAX_HOURS} {...form.bind('hours')} />
      </Field>
    </FormDialog>
  )
}

/**
 * Registers the key as an authority for hosts that match a pattern, in the vault the key itself
 * belongs to.
 */
function TrustHostCaDialog({ keyRow, onClose }: KeyDialogProps) {
  const { t } = useTranslation(['keychain', 'forms'])
  const form = useForm({
    values: { pattern: '' },
    // The pattern must be a single piece of text without spaces. " *.example.com " passes because
    // the ends are trimmed first, while an empty field or "a b" gives the error.
    validate: ({ pattern }) => ({ pattern: !/^\S+$/.test(pattern.trim()) && t('forms:errors.caTrustPattern') }),
    async submit(values) {
      // The validation trims only its own copy, so the value has to be trimmed again before it is
      // sent.
      const pattern = values.pattern.trim()
      await invoke('ca.trustHost', { caKeyId: keyRow.id, vaultId: keyRow.vaultId, hostPattern: pattern })
      toast({ title: t('ca.trustDone', { pattern }), variant: 'success' })
      onClose()
    },
  })
  return (
    <FormDialog open onOpenChange={onClose} title={t('ca.trustTitle')} submitLabel={t('ca.trustSave')} {...form.dialog}>
      <TextField
        label={t('ca.trustPattern')}
        help="caTrust.hostPattern"
        required
        autoFocus
        placeholder="*.example.com"
        className="font-mono"
        {...form.field('pattern')}
      />
    </FormDialog>
  )
}
