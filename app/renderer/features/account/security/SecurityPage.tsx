/*
 * Shows the account's security settings and runs the password change, account reset and account
 * deletion started from them. The page derives one two-factor flag from the account status and
 * hands it to the two-factor and passkey sections, and it mounts its own form dialogs only while
 * they are open. A password change reports back whether a recovery kit was on, and that answer
 * decides between a success toast and an offer to replace the kit. Reset and deletion share one
 * confirmation word, and deletion asks for the password as well.
 */
import { useQueryClient } from '@tanstack/react-query'
import { useState } from 'react'
import { useTranslation } from 'react-i18next'
import { invoke } from '../../../bridge.ts'
import { DATE_AND_TIME, formatDate } from '../../../format/dates.ts'
import { Button } from '../../../kit/controls/Button.tsx'
import { useForm } from '../../../kit/forms/form-state.ts'
import { FormDialog } from '../../../kit/forms/FormDialog.tsx'
import { Group } from '../../../kit/forms/Group.tsx'
import { NavRow } from '../../../kit/forms/NavRow.tsx'
import { RowText } from '../../../kit/forms/RowText.tsx'
import { TextField, type TextFieldProps } from '../../../kit/forms/TextField.tsx'
import { ConfirmDialog } from '../../../kit/layers/ConfirmDialog.tsx'
import { toast, attempt } from '../../../kit/layers/toast.ts'
import { rowClass, sectionTitleClass } from '../../../kit/styles.ts'
import { useAccountStatus, refreshAccountStatus } from '../../../state/queries.ts'
import { errorTexts } from '../../../validation/error-text.ts'
import {
  errorIf,
  validateNewPassword,
  validatePasswordConfirm,
  validatePasswordPresent,
} from '../../../validation/fields.ts'
import { ConfirmPasswordField, NewPasswordField, PasswordField } from '../sign-in-fields.tsx'
import { useAccountKeys } from '../signed-in/UnlockDialog.tsx'
import type { SubPageProps } from '../sub-page.ts'
import { useMySafetyNumber } from '../teams/team-queries.ts'
import { SafetyNumber } from '../teams/trust/trust-controls.tsx'
import { PasskeysSection } from './PasskeysSection.tsx'
import { RECOVERY_STATUS_KEY } from './RecoveryKitSection.tsx'
import { TwoFactorSection } from './TwoFactorSection.tsx'

export function SecurityPage({ onOpen, onPasswordChanged }: Pick<SubPageProps, 'onOpen' | 'onPasswordChanged'>) {
  const { t } = useTranslation(['account', 'common'])
  const { data: status } = useAccountStatus()
  const [isChangingPassword, setChangingPassword] = useState(false)
  // Set after a password change that turned a recovery kit off. It lives on the page rather than
  // in the password dialog because that dialog unmounts as soon as the change is done, and the
  // question about a new kit has to outlast it.
  const [isKitVoid, setKitVoid] = useState(false)
  // While the status is still loading, the optional chain gives undefined, and the strict
  // comparison turns that into false. The sections below therefore always get a real boolean and
  // show two-factor as off until the status arrives.
  const hasTwoFactor = status?.user?.totpEnabled === true
  return (
    <>
      <Group title={t('security.passwordTitle')}>
        <NavRow
          label={t('security.changePassword')}
          description={t('security.changePasswordHint')}
          onSelect={() => setChangingPassword(true)}
        />
      </Group>
      <TwoFactorSection isOn={hasTwoFactor} />
      <PasskeysSection twoFactor={hasTwoFactor} />
      <Group title={t('trust.safetyNumber')}>
        <MySafetyNumberRow />
      </Group>
      <Group title={t('security.moreTitle')}>
        <NavRow label={t('recovery.title')} description={t('recovery.rowHint')} onSelect={() => onOpen('recovery')} />
        <NavRow
          label={t('security.sessions')}
          description={t('security.sessionsHint')}
          onSelect={() => onOpen('devices')}
        />
      </Group>
      <DangerZone />
      {isChangingPassword && (
        <ChangePasswordDialog
          onClose={() => setChangingPassword(false)}
          onChanged={(hadKit) => {
            // The parent hears of the change whether or not there was a kit. Only a true hadKit
            // opens the confirmation below, whose confirm button leads to the recovery page.
            onPasswordChanged(hadKit)
            setKitVoid(hadKit)
          }}
        />
      )}
      <ConfirmDialog
        open={isKitVoid}
        title={t('security.changed')}
        description={t('recovery.invalidated')}
        confirmLabel={t('recovery.replace')}
        cancelLabel={t('common:actions.close')}
        onConfirm={() => onOpen('recovery')}
        onCancel={() => setKitVoid(false)}
      />
    </>
  )
}

function MySafetyNumberRow() {
  const { t } = useTranslation('account')
  // Until the query has an answer, data is undefined and SafetyNumber is given undefined, so the
  // row keeps its place with its label and hint.
  const { data } = useMySafetyNumber()
  return (
    <div className={rowClass}>
      <RowText
        label={t('trust.yourSafetyNumber')}
        description={t('trust.yourSafetyNumberHint')}
        help="teams.safetyNumber"
      />
      <SafetyNumber value={data?.safetyNumber} />
    </div>
  )
}

interface ChangePasswordDialogProps {
  onClose: () => void
  /** `hadKit`: a recovery kit was on, and the change has turned it off. */
  onChanged: (hadKit: boolean) => void
}

/**
 * Checks the three fields, looks up the kit, changes the password and then reports to the page. A
 * rejected change leaves submit at that await, so onChanged, the toast and onClose are all skipped
 * and the dialog stays open.
 */
function ChangePasswordDialog({ onClose, onChanged }: ChangePasswordDialogProps) {
  const { t } = useTranslation('account')
  const client = useQueryClient()
  const form = useForm({
    values: { current: '', next: '', confirmation: '' },
    secrets: ['current', 'next', 'confirmation'],
    // The new password gets one error at a time, with its own rules first. The comparison with the
    // current password counts only when those pass and current is filled in: if both fields hold
    // the same acceptable password, next is reported as unchanged, but if both are empty, the
    // missing current password is reported by its own field.
    validate: ({ current, next, confirmation }) =>
      errorTexts({
        current: validatePasswordPresent(current),
        next:
          validateNewPassword(next) ?? errorIf(current !== '' && next === current, 'forms:errors.passwordUnchanged'),
        confirmation: validatePasswordConfirm(next, confirmation),
      }),
    async submit({ current, next }) {
      // The kit has to be looked up before the password changes, because the change itself turns
      // it off. Asked afterwards, the answer would be false and the person would not learn that
      // their kit no longer works.
      const hadKit = await invoke('recovery.status').then(
        ({ enabled }) => enabled,
        // If this cannot be found out, the password can be changed all the same.
        () => false,
      )
      await invoke('account.changePassword', { oldPassword: current, newPassword: next })
      onChanged(hadKit)
      // Marks the cached recovery status as out of date, so that views using this key stop relying
      // on the state from before the change. It is not awaited, so closing the dialog does not
      // wait for a refetch.
      void client.invalidateQueries({ queryKey: RECOVERY_STATUS_KEY })
      // With a kit, the page's confirmation already carries the "changed" title, so a toast would
      // say the same thing twice.
      if (!hadKit) toast({ title: t('security.changed'), variant: 'success' })
      onClose()
    },
  })
  return (
    <FormDialog
      open
      title={t('security.changePassword')}
      description={t('security.changePasswordHint')}
      submitLabel={t('security.changePasswordSubmit')}
      onOpenChange={onClose}
      {...form.dialog}
    >
      <PasswordField
        autoFocus
        label={t('security.oldPassword')}
        help="account.currentPassword"
        {...form.field('current')}
      />
      <NewPasswordField label={t('security.newPassword')} help="security.newPassword" {...form.field('next')} />
      <ConfirmPasswordField label={t('security.confirmPassword')} {...form.field('confirmation')} />
    </FormDialog>
  )
}

/**
 * Compared exactly with what is typed, so "delete" or "DELETE" with a trailing space keeps the
 * button disabled. The same constant goes out with both requests, which keeps the check here and
 * the value sent in step.
 */
const CONFIRM_WORD = 'DELETE'

/** Closing its dialogs asks nothing: what is typed there only confirms. */
function DangerZone() {
  const { t } = useTranslation('account')
  // One state for both dialogs, so at most one of them can be open. Undefined means neither.
  const [question, setQuestion] = useState<'reset' | 'delete'>()
  const close = () => setQuestion(undefined)
  return (
    <section className="mt-3 flex flex-col gap-3 rounded-lg border border-danger/35 bg-surface px-3 py-2.5">
      <div className="flex flex-col gap-0.5">
        <h2 className={`${sectionTitleClass} text-danger`}>{t('danger.title')}</h2>
        <p className="text-sm text-muted">{t('danger.hint')}</p>
      </div>
      <div className="flex flex-wrap gap-2">
        <Button variant="caution" onClick={() => setQuestion('reset')}>
          {t('danger.resetAccount')}
        </Button>
        <Button variant="caution" onClick={() => setQuestion('delete')}>
          {t('danger.deleteAccount')}
        </Button>
      </div>
      {question === 'reset' && <ResetDialog onClose={close} />}
      {question === 'delete' && <DeleteDialog onClose={close} />}
    </section>
  )
}

/** One request at a time: two resets could leave the server and this device with different keys. */
function ResetDialog({ onClose }: { onClose: () => void }) {
  const { t } = useTranslation('account')
  const keys = useAccountKeys()
  const form = useForm({ values: { word: '' }, submit: () => attempt(reset) })

  async function reset() {
    // The request goes through keys.run, and the dialog which that may need is rendered beside the
    // form below. Closing unmounts both, so onClose has to wait until the run has finished. If it
    // rejects, neither the close nor the success toast happens.
    await keys.run(() => invoke('account.reset', { confirm: CONFIRM_WORD }))
    onClose()
    toast({ title: t('danger.resetDone'), variant: 'success' })
  }

  // Attempts to close are ignored while the request is running, which is what keeps a second reset
  // from being started in a reopened dialog. The dirty prop must come after the spread of
  // form.dialog, since the later prop wins in JSX.
  return (
    <>
      <FormDialog
        open
        submitVariant="danger"
        title={t('danger.resetTitle')}
        description={t('danger.resetDescription')}
        submitLabel={t('danger.resetConfirm')}
        submitDisabled={form.values.word !== CONFIRM_WORD}
        onOpenChange={() => !form.isBusy && onClose()}
        {...form.dialog}
        dirty={false}
      >
        <WordField {...form.field('word')} />
      </FormDialog>
      {keys.dialog}
    </>
  )
}

/**
 * Needs both the word and a non-empty password before its button works. Whether the password is
 * right is left to the request, and a refusal keeps the dialog open because onClose runs only
 * after it succeeds.
 */
function DeleteDialog({ onClose }: { onClose: () => void }) {
  const { t } = useTranslation('account')
  const form = useForm({
    values: { word: '', password: '' },
    secrets: ['password'],
    submit: ({ password }) => attempt(() => remove(password)),
  })
  const { word, password: typed } = form.values

  async function remove(password: string) {
    const { restorableUntil } = await invoke('account.delete', { confirm: CONFIRM_WORD, password })
    onClose()
    // A toast, because the page disappears with the account.
    const date = formatDate(restorableUntil, DATE_AND_TIME)
    // The answer's restorableUntil is formatted into the message, so the person sees until when
    // the account can be brought back. The status is refreshed last, once the dialog is closed and
    // the toast has been raised.
    toast({ title: t('danger.restorableUntil', { date }), variant: 'success' })
    refreshAccountStatus()
  }

  return (
    <FormDialog
      open
      submitVariant="danger"
      title={t('danger.deleteTitle')}
      description={t('danger.deleteDescription')}
      submitLabel={t('danger.deleteConfirm')}
      submitDisabled={word !== CONFIRM_WORD || typed === ''}
      onOpenChange={() => !form.isBusy && onClose()}
      {...form.dialog}
      dirty={false}
    >
      <WordField {...form.field('word')} />
      <TextField
        type="password"
        autoComplete="current-password"
        label={t('security.oldPassword')}
        help="account.currentPassword"
        {...form.field('password')}
      />
    </FormDialog>
  )
}

/**
 * The spread comes last, so the form's value, handlers and error reach the field. The label is
 * left out of the props type because both dialogs must ask for the word in the same way.
 */
function WordField(props: Omit<TextFieldProps, 'label'>) {
  const { t } = useTranslation('account')
  return <TextField label={t('danger.typeDelete')} help="danger.typeDelete" {...props} />
}
