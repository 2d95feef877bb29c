/*
 * Turns two-factor authentication on in two stages: it fetches a secret on mounting, then sends a
 * code to enable it. Until the secret is there, or if fetching it fails, a plain dialog with a
 * cancel button is shown; afterwards the form takes its place. A successful request passes the
 * recovery codes to the parent, and the lock closes the dialog at either stage.
 */
import { useEffect, useState } from 'react'
import { useTranslation } from 'react-i18next'
import type { InvokeAnswer } from '#contract/ipc/invoke'
import { messageOf } from '#core-model/errors'
import { invoke } from '../../../../bridge.ts'
import { copySecret } from '../../../../kit/clipboard.ts'
import { useContentProtection } from '../../../../kit/content-protection.ts'
import { Button } from '../../../../kit/controls/Button.tsx'
import { CodeBlock } from '../../../../kit/display/CodeBlock.tsx'
import { ErrorText } from '../../../../kit/display/ErrorText.tsx'
import { useFormValidation } from '../../../../kit/forms/form-validation.ts'
import { FormDialog } from '../../../../kit/forms/FormDialog.tsx'
import { useSubmit } from '../../../../kit/forms/submit.ts'
import { Dialog } from '../../../../kit/layers/Dialog.tsx'
import { codeClass } from '../../../../kit/styles.ts'
import { useCloseOnLock } from '../../../../state/lock.ts'
import { codeError } from '../../second-factor.ts'
import { CodeField } from '../../signed-out/fields.tsx'

interface TwoFactorEnrollDialogProps {
  onClose: () => void
  /**
   * The codes come with the answer that enables two-factor authentication. This dialog neither
   * shows nor keeps them, so the parent has to.
   */
  onEnabled: (recoveryCodes: readonly string[]) => void
}

export function TwoFactorEnrollDialog({ onClose, onEnabled }: TwoFactorEnrollDialogProps) {
  const { t } = useTranslation(['account', 'common'])
  const { setup, failure } = useSetup()
  const [code, setCode] = useState('')
  const form = useFormValidation()
  const errors = { code: codeError(code) }
  // `onEnabled` runs only after the server has accepted the code. A refusal skips it and leaves
  // the form open with the same secret for another try.
  const { submit, isBusy, error } = useSubmit(true, async () => {
    const { recoveryCodes } = await invoke('account.2fa.enable', { code: code.trim() })
    onEnabled(recoveryCodes)
  })
  // There is nothing to protect before the secret has arrived. This hook and the next must stay
  // above the early return, because React needs the same hooks in the same order on each render.
  useContentProtection(setup !== undefined)
  useCloseOnLock(onClose)

  // Covers both waiting and failure. A failure is final for this dialog, since `useSetup` does not
  // ask again; closing and reopening it does.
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
      busy={isBusy}
      error={error}
      dirty={code !== ''}
      onSubmit={() => form.submit(errors, ['code']) && submit()}
      onOpenChange={onClose}
    >
      <p className={`${codeClass} break-all`}>{setup.otpauthUrl}</p>
      <CodeBlock onCopy={(secret) => copySecret(secret, t('twoFactor.secretCopied'))}>{setup.secret}</CodeBlock>
      <CodeField
        help="twoFactor.code"
        hint={null}
        autoFocus
        inputMode="numeric"
        value={code}
        onValueChange={setCode}
        {...form.field('code', errors.code)}
      />
    </FormDialog>
  )
}

/** Creates a new secret each time the dialog opens. */
function useSetup() {
  // While this and `failure` are both undefined, the request is still under way.
  const [setup, setSetup] = useState<InvokeAnswer<'account.2fa.setup'>>()
  const [failure, setFailure] = useState<string>()
  // The empty dependency list ties the request to mounting, so typing a code does not fetch
  // another secret. The parent has to unmount the dialog on closing for the next opening to get a
  // new one.
  useEffect(() => {
    invoke('account.2fa.setup').then(setSetup, (error: unknown) => setFailure(messageOf(error)))
  }, [])
  return { setup, failure }
}
