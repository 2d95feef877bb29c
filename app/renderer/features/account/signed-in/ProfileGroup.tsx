/*
 * Shows who is signed in and lets the person change the name or the address, or verify the
 * address. One state value decides which dialog is mounted, so at most one is open and each
 * opening starts from fresh values. The dialogs keep to the same order: await the server, refresh
 * the account status, report success, close. The rows are drawn from the `user` prop, so they
 * change once the refreshed status arrives.
 */
import { useState } from 'react'
import { useTranslation } from 'react-i18next'
import type { AccountStatus } from '#core-model/account/account-records'
import { invoke } from '../../../bridge.ts'
import { GlyphTile } from '../../../kit/display/GlyphTile.tsx'
import { StateDot } from '../../../kit/display/StateDot.tsx'
import { useForm } from '../../../kit/forms/form-state.ts'
import { FormDialog } from '../../../kit/forms/FormDialog.tsx'
import { Group } from '../../../kit/forms/Group.tsx'
import { NavRow } from '../../../kit/forms/NavRow.tsx'
import { RowText } from '../../../kit/forms/RowText.tsx'
import { TextField } from '../../../kit/forms/TextField.tsx'
import { toast } from '../../../kit/layers/toast.ts'
import { rowClass } from '../../../kit/styles.ts'
import { refreshAccountStatus } from '../../../state/queries.ts'
import { errorTexts } from '../../../validation/error-text.ts'
import { validateName, errorIf, validateEmail, validatePasswordPresent } from '../../../validation/fields.ts'

export function ProfileGroup({ user }: { user: AccountStatus['user'] }) {
  const { t } = useTranslation('account')
  const [dialog, setDialog] = useState<'name' | 'email' | 'verify'>()
  // Without a user, both texts are empty and the two flags undefined, so neither the verified
  // state nor the row for verifying appears.
  const { name = '', email = '', emailVerified, canVerifyEmail } = user ?? {}
  // Takes the first character of the text, by code point, so an emoji made of two code units is
  // not cut in half. `ada` gives `A` on the tile, an empty name falls back to the address, and `?`
  // stands in if both are empty.
  const [initial = '?'] = name || email
  const close = () => setDialog(undefined)
  return (
    <Group title={t('profile.title')}>
      <div className={rowClass}>
        <GlyphTile glyph={initial.toUpperCase()} />
        <RowText
          label={<span className="font-semibold wrap-anywhere">{name}</span>}
          description={t('profile.signedInAs', { email })}
        />
      </div>
      <NavRow label={t('profile.name')} value={name} onSelect={() => setDialog('name')} />
      <NavRow label={t('profile.email')} value={email} onSelect={() => setDialog('email')} />
      {emailVerified ? (
        <div className={rowClass}>
          <StateDot tone="on" label={t('trust.emailVerified')} />
        </div>
      ) : (
        canVerifyEmail && (
          <NavRow
            label={t('trust.emailVerify')}
            description={t('trust.emailVerifyHint')}
            onSelect={() => setDialog('verify')}
          />
        )
      )}
      {dialog === 'name' && <EditNameDialog current={name} onClose={close} />}
      {dialog === 'email' && <EditEmailDialog current={email} onClose={close} />}
      {dialog === 'verify' && <VerifyEmailDialog email={email} onClose={close} />}
    </Group>
  )
}

function EditNameDialog({ current, onClose }: { current: string; onClose: () => void }) {
  const { t } = useTranslation(['account', 'common'])
  const form = useForm({
    values: { name: current },
    // Checks the name as typed, while `submit` trims it before sending.
    validate: ({ name }) => errorTexts({ name: validateName(name, 'forms:errors.displayNameRequired') }),
    async submit({ name }) {
      // A failed request throws here, so the success message and the closing are not reached.
      await invoke('account.update', { name: name.trim() })
      refreshAccountStatus()
      toast({ title: t('profile.nameSaved'), variant: 'success' })
      onClose()
    },
  })
  return (
    <FormDialog
      open
      onOpenChange={onClose}
      title={t('profile.editName')}
      submitLabel={t('common:actions.save')}
      {...form.dialog}
    >
      <TextField
        autoFocus
        label={t('profile.name')}
        help="profile.name"
        required
        autoComplete="name"
        {...form.field('name')}
      />
    </FormDialog>
  )
}

function EditEmailDialog({ current, onClose }: { current: string; onClose: () => void }) {
  const { t } = useTranslation(['account', 'common'])
  const isSame = (email: string) => email.trim().toLowerCase() === current.toLowerCase()
  const form = useForm({
    values: { email: current, password: '' },
    secrets: ['password'],
    // The format is checked first. An address that is malformed gets that message, and the
    // comparison with the current one matters only for a valid address.
    validate: ({ email, password }) =>
      errorTexts({
        email: validateEmail(email) ?? errorIf(isSame(email), 'forms:errors.emailUnchanged'),
        password: validatePasswordPresent(password),
      }),
    async submit({ email, password }) {
      // The address is trimmed as in the comparison above, but the password is left as typed,
      // because a blank in it may be intended.
      await invoke('account.update', { email: email.trim(), password })
      refreshAccountStatus()
      toast({ title: t('profile.emailSaved'), variant: 'success' })
      onClose()
    },
  })
  return (
    <FormDialog
      open
      onOpenChange={onClose}
      title={t('profile.editEmail')}
      description={t('profile.emailHint')}
      submitLabel={t('common:actions.save')}
      {...form.dialog}
    >
      <TextField
        autoFocus
        label={t('profile.email')}
        help="profile.email"
        required
        type="email"
        autoComplete="username"
        spellCheck={false}
        {...form.field('email')}
      />
      <TextField
        label={t('security.oldPassword')}
        help="account.currentPassword"
        required
        type="password"
        autoComplete="current-password"
        {...form.field('password')}
      />
    </FormDialog>
  )
}

/**
 * Limits the input. The pattern in `validate` repeats this length, so both have to change
 * together.
 */
const CODE_LENGTH = 6

/** The server first mails a code, which is then entered here. */
function VerifyEmailDialog({ email, onClose }: { email: string; onClose: () => void }) {
  const { t } = useTranslation('account')
  // Separates the two steps of the dialog. It is lost on closing, so reopening begins again with
  // sending a code.
  const [isSent, setSent] = useState(false)
  const form = useForm({
    values: { code: '' },
    // Before the mail is sent there is no code field, and the result is `false`, meaning no error;
    // otherwise the first step could never be submitted. Afterwards `12345` is refused and `
    // 123456 ` passes, as blanks around it are trimmed.
    validate: ({ code }) => ({ code: isSent && !/^\d{6}$/.test(code.trim()) && t('trust.emailCodeInvalid') }),
    // The same button serves both steps. `confirm` is the function below, which hides the
    // browser's global of that name.
    submit: ({ code }) => (isSent ? confirm(code.trim()) : sendCode()),
  })

  async function sendCode() {
    await invoke('account.verifyEmail.start')
    // Set after the request has succeeded, so a failed mailing leaves the dialog at the first
    // step, ready to try again.
    setSent(true)
    // The code's field is new: it has no error before the person has tried to confirm.
    form.reset()
    toast({ title: t('trust.emailCodeSent'), variant: 'success' })
  }

  async function confirm(code: string) {
    await invoke('account.verifyEmail.confirm', { code })
    // Lets the row for verifying give way to the verified state.
    refreshAccountStatus()
    toast({ title: t('trust.emailVerifiedToast'), variant: 'success' })
    onClose()
  }

  return (
    <FormDialog
      open
      onOpenChange={onClose}
      title={t('trust.emailVerifyTitle')}
      description={t('trust.emailVerifyBody', { email })}
      submitLabel={t(isSent ? 'trust.emailVerify' : 'trust.emailSendCode')}
      {...form.dialog}
    >
      {isSent && (
        <TextField
          autoFocus
          label={t('trust.emailCode')}
          help="account.emailCode"
          required
          inputMode="numeric"
          autoComplete="one-time-code"
          maxLength={CODE_LENGTH}
          {...form.field('code')}
        />
      )}
    </FormDialog>
  )
}
