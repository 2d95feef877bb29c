/*
 * Turns two-factor sign-in on and off and shows its current state. Enrolment fetches a secret,
 * checks the password and a code, and hands the recovery codes up to the section, which shows them
 * in a dialog of their own. The section holds those codes because the enrolment dialog is gone by
 * then. Locking the application closes the dialogs that show secrets, and if it happens while the
 * codes are on screen, the section warns that they may be lost. Turning two-factor off takes only
 * a code.
 */
import { useState, useEffect } from 'react'
import { useTranslation } from 'react-i18next'
import type { InvokeAnswer } from '#contract/ipc/invoke'
import { messageOf } from '#core-model/errors'
import { invoke } from '../../../bridge.ts'
import { syncReason } from '../../../format/sync-reason.ts'
import { copySecret } from '../../../kit/clipboard.ts'
import { useContentProtection } from '../../../kit/content-protection.ts'
import { Button } from '../../../kit/controls/Button.tsx'
import { CodeBlock } from '../../../kit/display/CodeBlock.tsx'
import { ErrorText } from '../../../kit/display/ErrorText.tsx'
import { Notice } from '../../../kit/display/Notice.tsx'
import { StateDot } from '../../../kit/display/StateDot.tsx'
import { useForm } from '../../../kit/forms/form-state.ts'
import { FormDialog } from '../../../kit/forms/FormDialog.tsx'
import { Group } from '../../../kit/forms/Group.tsx'
import { RowText } from '../../../kit/forms/RowText.tsx'
import { Dialog } from '../../../kit/layers/Dialog.tsx'
import { DialogFrame } from '../../../kit/layers/DialogFrame.tsx'
import { toast } from '../../../kit/layers/toast.ts'
import { rowClass, codeClass } from '../../../kit/styles.ts'
import { useCloseOnLock } from '../../../state/lock.ts'
import { refreshAccountStatus } from '../../../state/queries.ts'
import { useSyncState } from '../../../state/sync.ts'
import { codeError, CodeField, PasswordField } from '../sign-in-fields.tsx'
import { StepUpDialog } from '../teams/step-up.tsx'
import { reauthentication } from './reauth.tsx'

export function TwoFactorSection({ isOn }: { isOn: boolean }) {
  const { t } = useTranslation('account')
  // Names the one form dialog that is open, if any. The recovery codes are kept in a separate
  // state, because they appear after this one has been cleared.
  const [dialog, setDialog] = useState<'enroll' | 'disable' | 'confirm'>()
  // True when at least one closed vault gives the unconfirmed code as its reason. Without a sync
  // state or a list of closed vaults this is undefined, and the notice stays hidden.
  const isUnconfirmed = useSyncState()?.closedVaults?.some(({ code }) => code === 'TEAM_2FA_UNCONFIRMED')
  const [codes, setCodes] = useState<readonly string[]>()
  // Remembers that the codes went away through a lock instead of "Done". The warning also requires
  // isOn, so it disappears once two-factor is off, and a new enrolment clears it because that
  // brings fresh codes.
  const [areCodesLost, setCodesLost] = useState(false)

  // Both successful paths end here: the form closes, and the refreshed account status is what
  // flips isOn, since the section keeps no copy of that flag.
  function finish() {
    setDialog(undefined)
    refreshAccountStatus()
  }

  return (
    <Group title={t('twoFactor.section')}>
      <div className={rowClass}>
        <RowText label={t('twoFactor.section')} description={t('twoFactor.hint')} />
        <StateDot
          tone={isOn ? 'on' : 'off'}
          label={t('twoFactor.status', { status: t(isOn ? 'twoFactor.on' : 'twoFactor.off') })}
        />
        <Button
          size="sm"
          variant={isOn ? 'caution' : 'secondary'}
          onClick={() => setDialog(isOn ? 'disable' : 'enroll')}
        >
          {t(isOn ? 'twoFactor.disable' : 'twoFactor.enable')}
        </Button>
        {isUnconfirmed && (
          <div className="w-full">
            <Notice
              tone="warning"
              action={
                <Button size="sm" variant="primary" onClick={() => setDialog('confirm')}>
                  {t('twoFactor.confirm')}
                </Button>
              }
            >
              {syncReason('TEAM_2FA_UNCONFIRMED')}
            </Notice>
          </div>
        )}
        {areCodesLost && isOn && (
          <div className="w-full">
            <Notice tone="warning">{t('twoFactor.codesLost')}</Notice>
          </div>
        )}
      </div>
      {dialog === 'confirm' && (
        <StepUpDialog onConfirmed={async () => setDialog(undefined)} onClose={() => setDialog(undefined)} />
      )}
      {dialog === 'enroll' && (
        <TwoFactorEnrollDialog
          onClose={() => setDialog(undefined)}
          onEnabled={(recoveryCodes) => {
            // Closing the enrolment form and storing the codes happen in the same callback, so the
            // codes dialog takes over directly. The codes have to be stored here, because the
            // component that received them unmounts.
            finish()
            setCodes(recoveryCodes)
            setCodesLost(false)
          }}
        />
      )}
      {codes && (
        <RecoveryCodesDialog
          codes={codes}
          onDone={() => setCodes(undefined)}
          onLock={() => {
            // Clearing the codes takes them off the screen and out of this state. Setting the flag
            // leaves a trace of it, so the person still finds the warning after unlocking.
            setCodes(undefined)
            setCodesLost(true)
          }}
        />
      )}
      {dialog === 'disable' && (
        <TwoFactorDisableDialog
          onClose={() => setDialog(undefined)}
          onDisabled={() => {
            finish()
            toast({ title: t('twoFactor.disabled'), variant: 'success' })
          }}
        />
      )}
    </Group>
  )
}

interface TwoFactorEnrollDialogProps {
  onClose: () => void
  onEnabled: (recoveryCodes: readonly string[]) => void
}

/**
 * Works in two stages: a plain dialog while the secret is being fetched or could not be, then the
 * form with the secret, password and code. Passing true makes the code required even though
 * two-factor is still off, because the code must prove that the authenticator holds the new
 * secret.
 */
function TwoFactorEnrollDialog({ onClose, onEnabled }: TwoFactorEnrollDialogProps) {
  const { t } = useTranslation(['account', 'common'])
  const { setup, failure } = useSetup()
  // Whoever passes an open window must not lock the owner out.
  const reauth = reauthentication(true)
  const form = useForm({
    ...reauth,
    async submit({ password, code }) {
      try {
        // The code is trimmed, so one pasted as " 123456 " is sent as "123456". The password goes
        // out exactly as typed, since spaces can belong to it.
        const { recoveryCodes } = await invoke('account.2fa.enable', { password, code: code.trim() })
        onEnabled(recoveryCodes)
      } catch (failure) {
        // Rethrown with a readable text for the refusal, so that the form receives an error
        // instead of a submit that looks successful.
        throw reauth.explain(failure)
      }
    },
  })
  // Protection starts only when there is a secret to show, as the preparing stage has nothing to
  // hide. The hook is called on every render, above the early return, because React needs hooks to
  // run in the same order each time.
  useContentProtection(setup !== undefined)
  useCloseOnLock(onClose)

  if (!setup)
    return (
      <Dialog
        open
        onOpenChange={onClose}
        title={t('twoFactor.enableTitle')}
        footer={<Button onClick={onClose}>{t('common:actions.cancel')}</Button>}
      >
        {failure ? <ErrorText>{failure}</ErrorText> : <p className="text-muted">{t('twoFactor.preparing')}</p>}
      </Dialog>
    )
  return (
    <FormDialog
      open
      title={t('twoFactor.enableTitle')}
      description={t('twoFactor.scanHint')}
      submitLabel={t('twoFactor.verifyEnable')}
      onOpenChange={onClose}
      {...form.dialog}
    >
      <p className={`${codeClass} break-all`}>{setup.otpauthUrl}</p>
      <CodeBlock onCopy={(secret) => copySecret(secret, t('twoFactor.secretCopied'))}>{setup.secret}</CodeBlock>
      <PasswordField autoFocus {...form.field('password')} />
      <CodeField help="twoFactor.code" hint={null} inputMode="numeric" {...form.field('code')} />
    </FormDialog>
  )
}

/** Creates a new secret each time the dialog opens. */
function useSetup() {
  const [setup, setSetup] = useState<InvokeAnswer<'account.2fa.setup'>>()
  const [failure, setFailure] = useState<string>()
  useEffect(() => {
    // The empty dependency list ties the request to mounting, so rerenders while typing do not
    // replace the secret that was just scanned. A failure is kept as text, and the dialog then
    // shows it in place of the preparing message.
    invoke('account.2fa.setup').then(setSetup, (error: unknown) => setFailure(messageOf(error)))
  }, [])
  return { setup, failure }
}

interface RecoveryCodesDialogProps {
  codes: readonly string[]
  onDone: () => void
  /** The application has locked, and the codes may not have been saved. */
  onLock: () => void
}

/** The codes are shown only once, so only "Done" closes this. */
function RecoveryCodesDialog({ codes, onDone, onLock }: RecoveryCodesDialogProps) {
  const { t } = useTranslation('account')
  useContentProtection()
  useCloseOnLock(onLock)
  // Dismissing is switched off because a stray click outside would lose codes that cannot be shown
  // again. Copying leaves the dialog open and puts one code on each line.
  return (
    <DialogFrame
      dismissible={false}
      onDismiss={onDone}
      title={t('twoFactor.codesTitle')}
      description={t('twoFactor.recoveryHint')}
      footer={
        <>
          <Button onClick={() => void copySecret(codes.join('\n'), t('twoFactor.codesCopied'))}>
            {t('twoFactor.copyCodes')}
          </Button>
          <Button variant="primary" onClick={onDone}>
            {t('recovery.done')}
          </Button>
        </>
      }
    >
      <ul className={`${codeClass} grid grid-cols-2 gap-x-4 gap-y-1`}>
        {codes.map((code) => (
          <li key={code}>{code}</li>
        ))}
      </ul>
    </DialogFrame>
  )
}

interface TwoFactorDisableDialogProps {
  onClose: () => void
  onDisabled: () => void
}

function TwoFactorDisableDialog({ onClose, onDisabled }: TwoFactorDisableDialogProps) {
  const { t } = useTranslation('account')
  const form = useForm({
    values: { code: '' },
    validate: ({ code }) => ({ code: codeError(code) }),
    // onDisabled runs only if the request succeeds. A rejection passes on to the form, so the
    // dialog stays open and the status is not refreshed.
    submit: ({ code }) => invoke('account.2fa.disable', { code: code.trim() }).then(onDisabled),
  })
  return (
    <FormDialog
      open
      title={t('twoFactor.disableTitle')}
      description={t('twoFactor.disableBody')}
      submitLabel={t('twoFactor.disable')}
      submitVariant="danger"
      onOpenChange={onClose}
      {...form.dialog}
    >
      <CodeField autoFocus {...form.field('code')} />
    </FormDialog>
  )
}
