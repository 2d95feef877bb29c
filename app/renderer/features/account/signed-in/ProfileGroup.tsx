import { useState } from 'react'
import { useTranslation } from 'react-i18next'
import type { AccountStatus } from '#core-model/account/account-records'
import { invoke } from '../../../bridge.ts'
import { GlyphTile } from '../../../kit/display/GlyphTile.tsx'
import { StateDot } from '../../../kit/display/StateDot.tsx'
import { useDraft } from '../../../kit/forms/draft.ts'
import { useFormValidation } from '../../../kit/forms/form-validation.ts'
import { FormDialog } from '../../../kit/forms/FormDialog.tsx'
import { Group } from '../../../kit/forms/Group.tsx'
import { NavRow } from '../../../kit/forms/NavRow.tsx'
import { RowText } from '../../../kit/forms/RowText.tsx'
import { useSubmit } from '../../../kit/forms/submit.ts'
import { TextField } from '../../../kit/forms/TextField.tsx'
import { toast } from '../../../kit/layers/toast.ts'
import { rowClass } from '../../../kit/styles.ts'
import { refreshAccountStatus } from '../../../state/queries.ts'
import { errorText } from '../../../validation/error-text.ts'
import { validateName, errorIf, validateEmail, validatePasswordPresent } from '../../../validation/fields.ts'

export function ProfileGroup({ user }: { user: AccountStatus['user'] }) {
  const { t } = useTranslation('account')
  const [dialog, setDialog] = useState<'name' | 'email' | 'verify'>()
  const { name = '', email = '', emailVerified, canVerifyEmail } = user ?? {}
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
  const form = useFormValidation()
  const { values, bind, isChanged } = useDraft({ name: current })
  const errors = { name: errorText(validateName(values.name, 'forms:errors.displayNameRequired')) }
  const { submit, isBusy, error } = useSubmit(true, async () => {
    await invoke('account.update', { name: values.name.trim() })
    refreshAccountStatus()
    toast({ title: t('profile.nameSaved'), variant: 'success' })
    onClose()
  })
  return (
    <FormDialog
      open
      onOpenChange={onClose}
      dirty={isChanged}
      title={t('profile.editName')}
      submitLabel={t('common:actions.save')}
      onSubmit={() => form.submit(errors, ['name']) && submit()}
      busy={isBusy}
      error={error}
    >
      <TextField
        autoFocus
        label={t('profile.name')}
        help="profile.name"
        required
        autoComplete="name"
        {...bind('name')}
        {...form.field('name', errors.name)}
      />
    </FormDialog>
  )
}

function EditEmailDialog({ current, onClose }: { current: string; onClose: () => void }) {
  const { t } = useTranslation(['account', 'common'])
  const form = useFormValidation()
  const { values, bind, isChanged } = useDraft({ email: current, password: '' })
  const email = values.email.trim()
  const isSame = email.toLowerCase() === current.toLowerCase()
  const errors = {
    email: errorText(validateEmail(email) ?? errorIf(isSame, 'forms:errors.emailUnchanged')),
    password: errorText(validatePasswordPresent(values.password)),
  }
  const { submit, isBusy, error } = useSubmit(true, async () => {
    await invoke('account.update', { email, password: values.password })
    refreshAccountStatus()
    toast({ title: t('profile.emailSaved'), variant: 'success' })
    onClose()
  })
  return (
    <FormDialog
      open
      onOpenChange={onClose}
      dirty={isChanged}
      title={t('profile.editEmail')}
      description={t('profile.emailHint')}
      submitLabel={t('common:actions.save')}
      onSubmit={() => form.submit(errors, ['email', 'password']) && submit()}
      busy={isBusy}
      error={error}
    >
      <TextField
        autoFocus
        label={t('profile.email')}
        help="profile.email"
        required
        type="email"
        autoComplete="username"
        spellCheck={false}
        {...bind('email')}
        {...form.field('email', errors.email)}
      />
      <TextField
        label={t('security.oldPassword')}
        help="account.currentPassword"
        required
        type="password"
        autoComplete="current-password"
        {...bind('password')}
        {...form.field('password', errors.password)}
      />
    </FormDialog>
  )
}

const CODE_LENGTH = 6

/** The server first mails a code, which is then entered here. */
function VerifyEmailDialog({ email, onClose }: { email: string; onClose: () => void }) {
  const { t } = useTranslation('account')
  const form = useFormValidation()
  const [isSent, setSent] = useState(false)
  const [typed, setTyped] = useState('')
  const code = typed.trim()
  const errors = { code: !/^\d{6}$/.test(code) && t('trust.emailCodeInvalid') }

  const { submit, isBusy, error } = useSubmit(true, async () => {
    if (!isSent) {
      await invoke('account.verifyEmail.start')
      setSent(true)
      toast({ title: t('trust.emailCodeSent'), variant: 'success' })
      return
    }
    await invoke('account.verifyEmail.confirm', { code })
    refreshAccountStatus()
    toast({ title: t('trust.emailVerifiedToast'), variant: 'success' })
    onClose()
  })
  return (
    <FormDialog
      open
      onOpenChange={onClose}
      dirty={typed !== ''}
      title={t('trust.emailVerifyTitle')}
      description={t('trust.emailVerifyBody', { email })}
      submitLabel={t(isSent ? 'trust.emailVerify' : 'trust.emailSendCode')}
      onSubmit={() => (!isSent || form.submit(errors, ['code'])) && submit()}
      busy={isBusy}
      error={error}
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
          value={typed}
          onValueChange={setTyped}
          {...form.field('code', errors.code)}
        />
      )}
    </FormDialog>
  )
}
