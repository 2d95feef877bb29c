/*
 * Draws the signed-out page: rows that each open a dialog, of which sign-up and restore are
 * defined here and the others imported. The page holds the state the dialogs have in common:
 * `open` is the id of the one on screen, `shared` the server, address and organization. A dialog
 * reports edits through `onShared`, so they outlive it when another takes its place. When it is
 * done it calls `onConnected`, which clears `open` and then tells the page's parent. The sign-up
 * dialog also turns refusals by the server into new form states: a required invite link, or a
 * question whether to replace an account.
 */
import { useState, type ComponentType } from 'react'
import { useTranslation } from 'react-i18next'
import type { AccountStatus } from '#core-model/account/account-records'
import { isVelmarchError } from '#core-model/errors'
import { invoke } from '../../../bridge.ts'
import { memberOf } from '../../../format/error-detail.ts'
import { Notice } from '../../../kit/display/Notice.tsx'
import { useForm } from '../../../kit/forms/form-state.ts'
import { FormDialog } from '../../../kit/forms/FormDialog.tsx'
import { Group } from '../../../kit/forms/Group.tsx'
import { NavRow } from '../../../kit/forms/NavRow.tsx'
import { ConfirmDialog } from '../../../kit/layers/ConfirmDialog.tsx'
import { toast } from '../../../kit/layers/toast.ts'
import { errorTexts } from '../../../validation/error-text.ts'
import {
  errorIf,
  isBlank,
  validateName,
  validateNewPassword,
  validatePasswordConfirm,
  validatePasswordPresent,
} from '../../../validation/fields.ts'
import {
  ConfirmPasswordField,
  DisplayNameField,
  EmailField,
  NewPasswordField,
  ServerUrlField,
  PasswordField,
  InviteLinkField,
} from '../sign-in-fields.tsx'
import { FolderSyncSection } from '../sync/FolderSyncSection.tsx'
import { inviteToken } from '../teams/invite-token.ts'
import { LoginDialog } from './LoginDialog.tsx'
import { PasskeySignInDialog } from './PasskeySignInDialog.tsx'
import { RecoverDialog } from './RecoverDialog.tsx'
import { type Shared, type SignInDialogId, type SignInDialogProps, useSharedFields } from './sign-in-dialog.ts'
import { SsoDialog } from './SsoDialog.tsx'

/**
 * Rows appear in the order of these lists. Between them they hold all six ids; an id in neither
 * has no row, and could then be reached only through `onSwitch`.
 */
const SIGN_IN: readonly SignInDialogId[] = ['login', 'signup', 'sso', 'passkey']
const TROUBLE: readonly SignInDialogId[] = ['restore', 'recover']

interface SignedOutPageProps {
  last: AccountStatus['last']
  /**
   * Also runs after a restore, since the restore dialog reports through the same callback.
   */
  onConnected: () => void
}

export function SignedOutPage({ last, onConnected }: SignedOutPageProps) {
  const { t } = useTranslation('account')
  // `last` is read on the first render only; a later change of the prop does not overwrite what
  // has been typed. Without it both fields start empty, which is what gives them the focus in
  // `useSharedFields`.
  const [shared, setShared] = useState<Shared>(last ?? { serverUrl: '', email: '' })
  const [open, setOpen] = useState<SignInDialogId>()
  // Undefined while no row has been chosen, and then nothing is drawn. The capital letter matters:
  // JSX would take a lower-case name for an HTML element.
  const Dialog = open && SIGN_IN_DIALOGS[open]

  // The id doubles as the translation key: 'sso' reads `local.sso` and `local.ssoHint`, so a new
  // id needs both texts.
  const rows = (ids: readonly SignInDialogId[]) =>
    ids.map((id) => (
      <NavRow key={id} label={t(`local.${id}`)} description={t(`local.${id}Hint`)} onSelect={() => setOpen(id)} />
    ))

  return (
    <>
      <Notice title={t('local.title')}>{t('local.message')}</Notice>
      <Group title={t('local.actionsTitle')} description={t('local.actionsHint')}>
        {rows(SIGN_IN)}
      </Group>
      <FolderSyncSection />
      <Group title={t('local.troubleTitle')}>{rows(TROUBLE)}</Group>
      {Dialog && (
        <Dialog
          shared={shared}
          onShared={(change) => setShared((before) => ({ ...before, ...change }))}
          onClose={() => setOpen(undefined)}
          onConnected={() => {
            setOpen(undefined)
            onConnected()
          }}
          onSwitch={setOpen}
        />
      )}
    </>
  )
}

/**
 * `Record` makes the type checker demand a dialog for each id. The table may stand below the page,
 * which reads it only while rendering, and above the two dialogs of this module, because function
 * declarations are hoisted.
 */
const SIGN_IN_DIALOGS: Record<SignInDialogId, ComponentType<SignInDialogProps>> = {
  login: LoginDialog,
  signup: SignupDialog,
  sso: SsoDialog,
  passkey: PasskeySignInDialog,
  restore: RestoreDialog,
  recover: RecoverDialog,
}

/**
 * Doubles as the type of the values that `signUp` takes.
 */
const EMPTY = { name: '', password: '', repeated: '', inviteLink: '' }

function SignupDialog({ shared, onShared, onClose, onConnected }: SignInDialogProps) {
  const { t } = useTranslation('account')
  const account = useSharedFields({ shared, onShared })
  // Set once the server has refused a sign-up without an invitation. It stays set until the dialog
  // unmounts, and makes the link a required field.
  const [isForInvited, setForInvited] = useState(false)
  // Does not make the link required; it only moves the focus to that field.
  const [isTaken, setTaken] = useState(false)
  const [isReplacing, setReplacing] = useState(false)
  const form = useForm({
    values: EMPTY,
    secrets: ['password', 'repeated'],
    // The server and address come from the page's state and the rest from the form, yet their
    // errors are merged so that one submit checks them all. An empty link passes at first and
    // fails once `isForInvited` is set.
    validate: ({ name, password, repeated, inviteLink }) => ({
      ...account.errors,
      ...errorTexts({
        name: validateName(name, 'forms:errors.displayNameRequired'),
        password: validateNewPassword(password),
        repeated: validatePasswordConfirm(password, repeated),
        inviteLink: errorIf(isForInvited && isBlank(inviteLink), 'forms:errors.inviteRequired'),
      }),
    }),
    // Wrapped so that `replacesAccount` stays undefined on an ordinary submit, whatever else the
    // form may pass.
    submit: (values) => signUp(values),
    hasMore: account.isChanged,
  })

  // Throws an error with a readable text for the refusals it knows, and passes other failures on
  // unchanged. `replacesAccount` is set only after the person has confirmed the replacement.
  async function signUp({ name, password, inviteLink }: typeof EMPTY, replacesAccount?: true): Promise<void> {
    // False for a blank link, and spreading false adds no property. `replacesAccount` therefore
    // travels only together with a token.
    const invitation = !isBlank(inviteLink) && { inviteToken: inviteToken(inviteLink), replacesAccount }
    try {
      await invoke('account.signup', { ...account.values, name: name.trim(), password, ...invitation })
    } catch (failure) {
      // The server's particulars sit two levels down, in `failure.details.details`.
      const details = memberOf(memberOf(failure, 'details'), 'details')
      if (isVelmarchError(failure, 'CONFLICT')) {
        // Returns instead of throwing: the form gets no error and `onConnected` is not reached,
        // while the confirmation opens over the form.
        if (memberOf(details, 'isReplaceable')) return setReplacing(true)
        setTaken(true)
        throw new Error(t('signup.addressTaken'), { cause: failure })
      }
      if (!isVelmarchError(failure, 'FORBIDDEN')) throw failure
      // With a link given, the refusal concerns the link: variant 'inviteOnly' reads as
      // `signup.inviteNeeded`, and any other as `signup.inviteRefused`.
      if (invitation) {
        const isRequired = memberOf(details, 'variant') === 'inviteOnly'
        throw new Error(t(isRequired ? 'signup.inviteNeeded' : 'signup.inviteRefused'), { cause: failure })
      }
      setForInvited(true)
      throw new Error(t('signup.inviteRequired'), { cause: failure })
    }
    // Outside the `try`, so that an error thrown by the callback is not taken for a refused
    // sign-up.
    onConnected()
  }

  return (
    <>
      <FormDialog
        open
        onOpenChange={onClose}
        title={t('signup.title')}
        submitLabel={t('signup.submit')}
        {...form.dialog}
      >
        <ServerUrlField
          {...account.bind('serverUrl')}
          {...form.check('serverUrl')}
          onValueChange={(text) => {
            // People who were invited only have a link, which also names the server.
            const [serverUrl = '', token] = text.split('/invite/')
            onShared({ serverUrl })
            // Hands over the whole text and not the token, because `signUp` runs `inviteToken` on
            // the field's value.
            if (token) form.change({ inviteLink: text })
          }}
        />
        <EmailField {...account.bind('email')} {...form.check('email')} />
        <DisplayNameField autoFocus={account.isFilled} {...form.field('name')} />
        <NewPasswordField {...form.field('password')} />
        <ConfirmPasswordField {...form.field('repeated')} />
        <InviteLinkField
          // Drawn anew for the focus, once the server has asked for it.
          key={String(isForInvited || isTaken)}
          autoFocus={isForInvited || isTaken}
          required={isForInvited}
          {...form.field('inviteLink')}
        />
      </FormDialog>
      <ConfirmDialog
        open={isReplacing}
        destructive
        title={t('signup.replaceTitle', { email: account.values.email })}
        description={t('signup.replaceBody')}
        confirmLabel={t('signup.replace')}
        onConfirm={() => {
          setReplacing(false)
          // Goes through the form again instead of calling `signUp` directly, so that a second
          // failure is thrown into a form submission like the first.
          form.submit((values) => signUp(values, true))
        }}
        onCancel={() => setReplacing(false)}
      />
    </>
  )
}

/** Restores the account only. The person then logs in from the same page. */
function RestoreDialog({ shared, onShared, onClose, onConnected }: SignInDialogProps) {
  const { t } = useTranslation('account')
  const account = useSharedFields({ shared, onShared })
  const form = useForm({
    values: { password: '' },
    secrets: ['password'],
    // Checks only that a password is present: it belongs to an existing account, so the rules for
    // new ones do not apply.
    validate: ({ password }) => ({ ...account.errors, ...errorTexts({ password: validatePasswordPresent(password) }) }),
    async submit({ password }) {
      // A rejection ends the submit here, so neither the success toast nor `onConnected` follows a
      // failed restore.
      await invoke('account.restore', { ...account.values, password })
      toast({ title: t('restore.done'), variant: 'success' })
      onConnected()
    },
    hasMore: account.isChanged,
  })
  return (
    <FormDialog
      open
      onOpenChange={onClose}
      title={t('restore.title')}
      description={t('restore.description')}
      submitLabel={t('restore.submit')}
      {...form.dialog}
    >
      <Notice>{t('restore.window')}</Notice>
      <ServerUrlField {...account.bind('serverUrl')} {...form.check('serverUrl')} />
      <EmailField {...account.bind('email')} {...form.check('email')} />
      <PasswordField autoFocus={account.isFilled} {...form.field('password')} />
    </FormDialog>
  )
}
