/*
 * Signs a person in through an identity provider. `SsoDialog` collects the server and an optional
 * organization, then gives way to `SsoFlow`, which runs the exchange in the browser and shows one
 * screen for each step. An exchange that succeeds yields a ticket, and `SsoPasswordDialog` trades
 * it, together with a password, for a login or a new account. Cancelling at any step unmounts the
 * flow and brings back the form, while `onConnected` passes from the password step up to the page.
 */
import { useState, useEffect } from 'react'
import { useTranslation } from 'react-i18next'
import type { AnyError } from '#core-model/error-text'
import { invoke } from '../../../bridge.ts'
import { errorText as tellError } from '../../../format/connect.ts'
import { Button } from '../../../kit/controls/Button.tsx'
import { Fact } from '../../../kit/display/Fact.tsx'
import { useForm } from '../../../kit/forms/form-state.ts'
import { FormDialog } from '../../../kit/forms/FormDialog.tsx'
import { TextField } from '../../../kit/forms/TextField.tsx'
import { DialogFrame } from '../../../kit/layers/DialogFrame.tsx'
import { toast } from '../../../kit/layers/toast.ts'
import { errorText } from '../../../validation/error-text.ts'
import {
  isBlank,
  validateSsoOrganization,
  validateName,
  validateNewPassword,
  validatePasswordConfirm,
  validatePasswordPresent,
} from '../../../validation/fields.ts'
import { FailedDialog, WaitingDialog } from '../browser/dialogs.tsx'
import { type SsoTicket, ssoErrorText, startSsoExchange, type TeamProvider } from '../browser/sso.ts'
import {
  ServerUrlField,
  codeError,
  secondFactorOf,
  useSecondFactor,
  CodeField,
  ConfirmPasswordField,
  DisplayNameField,
  InviteLinkField,
  NewPasswordField,
  PasswordField,
} from '../sign-in-fields.tsx'
import { inviteToken } from '../teams/invite-token.ts'
import { useSharedFields, type SignInDialogProps } from './sign-in-dialog.ts'

export function SsoDialog({ shared, onShared, onClose, onConnected, onSwitch }: SignInDialogProps) {
  const { t } = useTranslation('account')
  // Only the server is used from here. The email address comes later, from the ticket.
  const account = useSharedFields({ shared, onShared })
  const { organization = '' } = shared
  // Keeps the first value, as `useState` ignores its argument on later renders. The comparison
  // below tells an edited organization from one that was already there.
  const [organizationAtOpening] = useState(organization)
  // Switches between form and flow. This component stays mounted meanwhile, so going back finds
  // the fields as they were.
  const [isStarted, setStarted] = useState(false)
  const form = useForm({
    values: {},
    // Picks the server's error alone: passing on all of `account.errors` would let a missing email
    // address block a form that has no field for it.
    validate: () => ({
      serverUrl: account.errors.serverUrl,
      organization: errorText(validateSsoOrganization(organization, true)),
    }),
    // Sends nothing itself; mounting `SsoFlow` is what starts the exchange.
    submit: () => setStarted(true),
    hasMore: account.isChanged || organization !== organizationAtOpening,
  })

  // Stands below the hooks, which React needs in the same order on each render. An organization of
  // mere spaces becomes undefined, which the flow reads as the server's own provider: '  ' gives
  // undefined, ' acme ' gives 'acme'.
  if (isStarted)
    return (
      <SsoFlow
        serverUrl={account.values.serverUrl}
        organization={organization.trim() || undefined}
        onConnected={onConnected}
        onCancel={() => setStarted(false)}
        onClose={onClose}
      />
    )
  return (
    <FormDialog
      open
      onOpenChange={onClose}
      title={t('sso.title')}
      description={t('sso.description')}
      submitLabel={t('sso.start')}
      {...form.dialog}
      footerStart={
        <Button variant="link" size="inline" onClick={() => onSwitch('login')}>
          {t('sso.usePassword')}
        </Button>
      }
    >
      <ServerUrlField {...account.bind('serverUrl')} {...form.check('serverUrl')} />
      <TextField
        autoFocus={shared.serverUrl !== ''}
        label={t('sso.organization')}
        help="account.ssoOrganization"
        hint={t('sso.organizationHint')}
        placeholder="acme"
        spellCheck={false}
        value={organization}
        onValueChange={(text) => onShared({ organization: text.toLowerCase() })}
        {...form.check('organization')}
      />
    </FormDialog>
  )
}

interface SsoFlowProps {
  serverUrl: string
  /**
   * Undefined, never empty, when none was typed: the flow tells a team sign-in by comparing with
   * undefined.
   */
  organization: string | undefined
  onConnected: () => void
  /** Returns to the form. */
  onCancel: () => void
  /**
   * Leaves the sign-in altogether, where `onCancel` goes back one screen.
   */
  onClose: () => void
}

/**
 * Each kind carries just what its screen needs. `url` is absent until the exchange has reported
 * one.
 */
type Step =
  | { kind: 'waiting'; url?: string }
  | { kind: 'confirm'; provider: TeamProvider; agree: () => void }
  | { kind: 'error'; text: string }
  | { kind: 'password'; ticket: SsoTicket }

/** Sign-in in the browser, then the password. Unmounting cancels the sign-in in the browser. */
export function SsoFlow({ serverUrl, organization, onConnected, onCancel, onClose }: SsoFlowProps) {
  const { t } = useTranslation('account')
  const [step, setStep] = useState<Step>({ kind: 'waiting' })
  // The effect returns what `startSsoExchange` returns, so React runs that as the cleanup. The
  // dependencies are two plain values: a parent that renders again with new callbacks does not
  // restart the exchange, but a changed server or organization does.
  useEffect(
    () =>
      startSsoExchange(serverUrl, organization, {
        // `agree` is kept in the state and called only from the Continue button.
        onConfirm: (provider, agree) => setStep({ kind: 'confirm', provider, agree }),
        onStarted: (url) => setStep({ kind: 'waiting', url }),
        onTicket: (ticket) => setStep({ kind: 'password', ticket }),
        onError: (error) => setStep({ kind: 'error', text: ssoErrorText(error) }),
      }),
    [serverUrl, organization],
  )

  switch (step.kind) {
    case 'waiting':
      return <WaitingDialog kind="sso" url={step.url} onCancel={onCancel} />
    case 'confirm':
      return (
        <TeamProviderDialog
          provider={step.provider}
          onContinue={() => {
            // Leaves the question before agreeing. In the reverse order, a handler that `agree`
            // called at once would have its step overwritten by this one.
            setStep({ kind: 'waiting' })
            step.agree()
          }}
          onCancel={onCancel}
        />
      )
    case 'error':
      // Back returns to the form, where a new submit mounts a fresh flow and so a new exchange.
      return <FailedDialog title={t('sso.title')} text={step.text} onBack={onCancel} onClose={onClose} />
    case 'password':
      return (
        <SsoPasswordDialog
          serverUrl={serverUrl}
          ticket={step.ticket}
          isOfTeam={organization !== undefined}
          onConnected={onConnected}
          onCancel={onCancel}
        />
      )
  }
}

interface TeamProviderDialogProps {
  provider: TeamProvider
  onContinue: () => void
  onCancel: () => void
}

/** Asks before the browser opens a page that a team's owner has chosen. */
function TeamProviderDialog({ provider: { teamName, idpHost }, onContinue, onCancel }: TeamProviderDialogProps) {
  // 'account' comes first and is the default namespace, so texts from 'common' need their prefix.
  const { t } = useTranslation(['account', 'common'])
  // The focus starts on Cancel, so that pressing Enter by reflex does not open the provider's
  // page. The host is shown beside the team's name for the person to judge.
  return (
    <DialogFrame
      dismissible={false}
      title={t('sso.confirmTitle')}
      description={t('sso.confirmBody')}
      onDismiss={onCancel}
      footer={
        <>
          <Button autoFocus onClick={onCancel}>
            {t('common:actions.cancel')}
          </Button>
          <Button variant="primary" onClick={onContinue}>
            {t('sso.confirmContinue')}
          </Button>
        </>
      }
    >
      <dl className="flex flex-col gap-3">
        <Fact label={t('sso.confirmTeam')}>{teamName}</Fact>
        <Fact label={t('sso.confirmIdp')}>
          <span className="font-mono">{idpHost}</span>
        </Fact>
      </dl>
    </DialogFrame>
  )
}

interface SsoPasswordDialogProps {
  serverUrl: string
  ticket: SsoTicket
  /** Whether a team's provider identified the person, and not the server's. */
  isOfTeam: boolean
  onConnected: () => void
  /**
   * Gives up the ticket: the flow unmounts, and the next attempt begins in the browser again.
   */
  onCancel: () => void
}

/**
 * The identity provider has identified the person. The data needs a password: the account's, or a new one for a new
 * account.
 */
function SsoPasswordDialog({ serverUrl, ticket, isOfTeam, onConnected, onCancel }: SsoPasswordDialogProps) {
  const { t } = useTranslation('account')
  const { ssoTicket, email, accountExists } = ticket
  // Decides the whole shape of the dialog: its texts, the fields drawn, the checks and the call
  // that is made.
  const isNew = !accountExists
  // A team's own provider already leads into the team.
  const takesInvite = isNew && !isOfTeam
  const secondFactor = useSecondFactor()
  const form = useForm({
    values: { name: ticket.name, password: '', repeated: '', code: '', inviteLink: '' },
    secrets: ['password', 'repeated'],
    // Fields that are not drawn yield false instead of a message. With an existing account, `name`
    // and `repeated` are false, and the password need only be present, not meet the rules for a
    // new one.
    validate: ({ name, password, repeated, code }) => ({
      name: isNew && errorText(validateName(name)),
      password: errorText(isNew ? validateNewPassword(password) : validatePasswordPresent(password)),
      repeated: isNew && errorText(validatePasswordConfirm(password, repeated)),
      code: secondFactor.isNeeded && codeError(code),
    }),
    async submit({ name, password, code, inviteLink }) {
      const input = { serverUrl, ssoTicket, email, password }
      try {
        // Only a login sends the second factor; a new account sends the trimmed name instead.
        await (isNew
          ? invoke('auth.sso.signup', { ...input, name: name.trim() })
          : invoke('auth.sso.login', { ...input, ...secondFactorOf(code) }))
      } catch (failure) {
        // The failure passes through `secondFactor.explain` before it becomes a text, and the
        // original stays attached as the cause.
        throw new Error(ssoErrorText(secondFactor.explain(failure)), { cause: failure })
      }
      // The account is there, whatever becomes of the invitation.
      if (!isBlank(inviteLink))
        await invoke('teams.accept', { token: inviteToken(inviteLink) }).catch((error: AnyError) =>
          toast({ title: tellError(error), variant: 'error' }),
        )
      // Reached even if the server turns the invitation down, since that rejection ends in a
      // toast. A failed login or sign-up has already thrown above.
      onConnected()
    },
  })
  // Both candidates are module-level components and `isNew` is fixed by the ticket, so the input
  // is not remounted while someone types.
  const Password = isNew ? NewPasswordField : PasswordField
  return (
    <FormDialog
      open
      dismissible={false}
      onOpenChange={onCancel}
      title={t(isNew ? 'sso.createTitle' : 'sso.unlockTitle')}
      description={t('sso.signedInAs', { email })}
      submitLabel={t(isNew ? 'sso.createSubmit' : 'sso.unlockSubmit')}
      {...form.dialog}
    >
      <p className="text-muted">{t('sso.encryptionHint')}</p>
      {isNew && <DisplayNameField {...form.field('name')} />}
      <Password
        autoFocus
        label={t('sso.encryptionPassword')}
        help="account.ssoEncryptionPassword"
        {...form.field('password')}
      />
      {isNew && <ConfirmPasswordField {...form.field('repeated')} />}
      {takesInvite && <InviteLinkField autoFocus={false} required={false} {...form.field('inviteLink')} />}
      {secondFactor.isNeeded && <CodeField autoFocus {...form.field('code')} />}
    </FormDialog>
  )
}
