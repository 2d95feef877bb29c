/*
 * Shows whether a key gets certificates from a step-ca server and lets the user set that up, renew
 * or remove it. The section's state decides which dialog is open, and the key's saved setup
 * decides how renewing starts: a JWK provisioner asks for a password first, another type calls the
 * main process at once and shows a hint about the browser. Both ways meet in renew, which reports
 * its result as a toast. The setup dialog must know a provisioner before it can save, either the
 * saved one or one loaded from the server.
 */
import { useId, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { messageOf } from '#core-model/errors'
import { isStepCaUrl, normalizeRootFingerprint } from '#core-model/keys/certificates'
import { invoke } from '../../../bridge.ts'
import { DATE_AND_TIME, formatDate } from '../../../format/dates.ts'
import type { KeyView } from '../../../keys/key-facts.ts'
import { Button } from '../../../kit/controls/Button.tsx'
import { Select } from '../../../kit/controls/Select.tsx'
import { HelpText } from '../../../kit/display/HelpText.tsx'
import { Field } from '../../../kit/forms/Field.tsx'
import { useForm } from '../../../kit/forms/form-state.ts'
import { FormDialog } from '../../../kit/forms/FormDialog.tsx'
import { TextField } from '../../../kit/forms/TextField.tsx'
import { attempt, toast } from '../../../kit/layers/toast.ts'
import { DetailSection } from '../../../kit/screens/DetailSection.tsx'
import { useCloseOnLock } from '../../../state/lock.ts'
import { errorText } from '../../../validation/error-text.ts'
import { validatePasswordPresent } from '../../../validation/fields.ts'
import type { KeyDialogProps } from '../dialog-props.ts'
import { parsePrincipals } from './signing.ts'

/** Short-lived certificates for a key, from a step-ca server. */
export function StepCaSection({ keyRow, readOnly }: { keyRow: KeyView; readOnly: boolean }) {
  const { t } = useTranslation('keychain')
  // One value for both dialogs, so they cannot be open at the same time; undefined means that
  // neither is.
  const [shown, show] = useState<'setup' | 'password'>()
  const [isRenewing, setRenewing] = useState(false)
  const { id: keyId, stepCa } = keyRow
  // False as well when the key has no setup, but then there is no renew button to use it.
  const asksPassword = stepCa?.provisionerType === 'JWK'
  const close = () => show(undefined)

  // Called without a password by the button and with one by the password dialog. A failed call
  // ends in a toast here instead of reaching the caller, which is why the button can drop the
  // promise.
  async function renew(password?: string) {
    setRenewing(true)
    try {
      const { validBefore } = await invoke('stepca.renew', { keyId, password })
      // A time of 0 stands for no end. Formatted as a date it would show as the start of 1970.
      const until = validBefore === 0 ? t('certificates.forever') : formatDate(validBefore, DATE_AND_TIME)
      toast({ title: t('stepca.renewed', { until }), variant: 'success' })
      // Closes the password dialog if that is what is open now. The current value is read through
      // the updater because the one seen by this call may be outdated after the wait, and a setup
      // dialog opened meanwhile must stay. On failure this line is skipped, so the password can be
      // tried again.
      show((current) => (current === 'password' ? undefined : current))
    } catch (error) {
      toast({ title: t('stepca.renewFailed'), description: messageOf(error), variant: 'error' })
    }
    // Reached after success and after failure, since the catch block does not throw again.
    setRenewing(false)
  }

  // A read-only key keeps the status text but gets no buttons. Removing the setup uses the same
  // call as saving it, with null in place of a config. The browser hint is tied to the running
  // renewal and goes away when that ends.
  return (
    <DetailSection title={t('stepca.title')}>
      {stepCa ? (
        <p className="wrap-anywhere">{t('stepca.on', { provisioner: stepCa.provisioner, url: stepCa.url })}</p>
      ) : (
        <HelpText>{t('stepca.off')}</HelpText>
      )}
      {isRenewing && !asksPassword && <HelpText>{t('stepca.waitingBrowser')}</HelpText>}
      {!readOnly && (
        <div className="flex flex-wrap gap-2">
          {stepCa && (
            <Button
              size="sm"
              variant="primary"
              busy={isRenewing}
              onClick={() => (asksPassword ? show('password') : void renew())}
            >
              {t('stepca.renew')}
            </Button>
          )}
          <Button size="sm" onClick={() => show('setup')}>
            {t(stepCa ? 'stepca.change' : 'stepca.setup')}
          </Button>
          {stepCa && (
            <Button
              size="sm"
              variant="caution"
              onClick={() => void attempt(() => invoke('stepca.setup', { keyId, config: null }))}
            >
              {t('stepca.remove')}
            </Button>
          )}
        </div>
      )}
      {shown === 'setup' && <StepCaSetupDialog keyRow={keyRow} onClose={close} />}
      {shown === 'password' && <PasswordDialog onSubmit={renew} onClose={close} />}
    </DetailSection>
  )
}

interface PasswordDialogProps {
  /**
   * The result type is open so that the promise of renew can be handed back through the form's
   * submit.
   */
  onSubmit: (password: string) => unknown
  onClose: () => void
}

/**
 * Does not close itself after submitting: the section takes it away once the renewal has
 * succeeded. Until then the dialog and the typed password remain.
 */
function PasswordDialog({ onSubmit, onClose }: PasswordDialogProps) {
  const { t } = useTranslation('keychain')
  const form = useForm({
    values: { password: '' },
    validate: ({ password }) => ({ password: errorText(validatePasswordPresent(password)) }),
    submit: ({ password }) => onSubmit(password),
  })
  useCloseOnLock(onClose)
  return (
    <FormDialog
      open
      onOpenChange={onClose}
      title={t('stepca.passwordTitle')}
      submitLabel={t('stepca.renew')}
      {...form.dialog}
    >
      <TextField
        label={t('stepca.password')}
        help="stepCa.password"
        required
        type="password"
        autoFocus
        {...form.field('password')}
      />
    </FormDialog>
  )
}

/**
 * Edits a copy of the saved setup; the key changes when the submit call goes through, not while
 * typing.
 */
function StepCaSetupDialog({ keyRow: { id: keyId, stepCa: saved }, onClose }: KeyDialogProps) {
  const { t } = useTranslation(['keychain', 'forms'])
  const id = useId()
  // Seeded with the saved provisioner, so principals can be changed without asking the server
  // again. A first setup starts empty, which hides the choice and disables saving until a list was
  // loaded.
  const [provisioners, setProvisioners] = useState(
    saved ? [{ name: saved.provisioner, type: saved.provisionerType }] : [],
  )
  // Falls back to the first entry when the name is not in the list. With "admin" in the form and a
  // loaded list of dev and ops, dev is chosen, shown and saved. The result is undefined for an
  // empty list.
  const chosenOf = (name: string) => provisioners.find((one) => one.name === name) ?? provisioners[0]
  const form = useForm({
    values: {
      url: saved?.url ?? '',
      fingerprint: saved?.rootFingerprint ?? '',
      provisioner: saved?.provisioner ?? '',
      principals: saved?.principals.join(', ') ?? '',
    },
    // Has no check for the provisioner, because a missing one already disables the submit button.
    // The principals must contain at least one name: a text of just commas and spaces counts as
    // empty.
    validate: ({ url, fingerprint, principals }) => ({
      url: !isStepCaUrl(url.trim()) && t('forms:errors.stepCaUrl'),
      fingerprint: !normalizeRootFingerprint(fingerprint) && t('forms:errors.stepCaFingerprint'),
      principals: parsePrincipals(principals).length === 0 && t('forms:errors.certPrincipals'),
    }),
    async submit({ url, fingerprint, provisioner, principals }) {
      // Resolved through chosenOf and not read from the form, whose text may still be blank or
      // name an entry that is no longer listed. The assertion holds because saving is disabled
      // without a choice.
      const { name, type } = chosenOf(provisioner)!
      const config = {
        url: url.trim(),
        rootFingerprint: normalizeRootFingerprint(fingerprint)!,
        provisioner: name,
        provisionerType: type,
        principals: parsePrincipals(principals),
      }
      await invoke('stepca.setup', { keyId, config })
      onClose()
    },
  })
  const chosen = chosenOf(form.values.provisioner)

  // Needs a usable fingerprint, so the button that runs it names url and fingerprint as the fields
  // it depends on. Principals are not among them and can be filled in later.
  async function load({ url, fingerprint }: typeof form.values) {
    const rootFingerprint = normalizeRootFingerprint(fingerprint)!
    const answer = await invoke('stepca.provisioners', { caUrl: url.trim(), rootFingerprint })
    // Stored before the check below, so an empty answer also removes the earlier choices and
    // disables saving. The error then tells the user why the list is gone.
    setProvisioners(answer.provisioners)
    if (answer.provisioners.length === 0) throw new Error(t('stepca.noProvisioners'))
  }

  // The type is shown next to the name because it decides how a renewal asks the user to sign in.
  // Anything other than JWK gets the OIDC label.
  const options = provisioners.map(({ name, type }) => ({
    value: name,
    label: `${name} (${t(type === 'JWK' ? 'stepca.typeJwk' : 'stepca.typeOidc')})`,
  }))
  return (
    <FormDialog
      open
      onOpenChange={onClose}
      title={t('stepca.setupTitle')}
      submitLabel={t('stepca.save')}
      submitDisabled={!chosen}
      {...form.dialog}
    >
      <TextField
        label={t('stepca.url')}
        help="stepCa.url"
        required
        autoFocus
        placeholder="https://ca.example.com"
        {...form.field('url')}
      />
      <TextField
        label={t('stepca.fingerprint')}
        help="stepCa.rootFingerprint"
        required
        className="font-mono text-sm"
        {...form.field('fingerprint')}
      />
      <Button className="self-start" {...form.button(load, ['url', 'fingerprint'])}>
        {t('stepca.load')}
      </Button>
      {chosen && (
        <Field label={t('stepca.provisioner')} htmlFor={id} help="stepCa.provisioner" required>
          <Select id={id} options={options} {...form.bind('provisioner')} value={chosen.name} />
        </Field>
      )}
      <TextField
        label={t('stepca.principals')}
        help="stepCa.principals"
        required
        placeholder="deploy"
        {...form.field('principals')}
      />
    </FormDialog>
  )
}
