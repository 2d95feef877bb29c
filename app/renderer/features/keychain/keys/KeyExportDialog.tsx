/*
 * Exports a private key to a file or to the clipboard after the person has accepted a warning.
 * Accepting sets isConfirmed, and then either the export controls or the reason why the team
 * forbids the export appears. Both exports build their request with requestOf and end in finish,
 * which reports success and closes the dialog. The passphrase fields protect a key that is not
 * encrypted yet; an encrypted key gets a note in their place.
 */
import { useState } from 'react'
import { useTranslation } from 'react-i18next'
import type { PolicyBlock } from '#core-model/policy/policy-block'
import { invoke } from '../../../bridge.ts'
import { type KeyView, keyFileBaseName } from '../../../keys/key-facts.ts'
import { Button } from '../../../kit/controls/Button.tsx'
import { useContentProtection } from '../../../kit/content-protection.ts'
import { ErrorText } from '../../../kit/display/ErrorText.tsx'
import { HelpText } from '../../../kit/display/HelpText.tsx'
import { Notice } from '../../../kit/display/Notice.tsx'
import { pickSavePath } from '../../../kit/file-dialogs.ts'
import { useForm } from '../../../kit/forms/form-state.ts'
import { CancelButton } from '../../../kit/forms/FormDialog.tsx'
import { TextField } from '../../../kit/forms/TextField.tsx'
import { Dialog } from '../../../kit/layers/Dialog.tsx'
import { type ToastInput, toast } from '../../../kit/layers/toast.ts'
import { useMounted } from '../../../kit/mounted.ts'
import { useVaults } from '../../../state/entities.ts'
import { useCloseOnLock } from '../../../state/lock.ts'
import { currentSettings } from '../../../state/settings.ts'
import { useTeamPolicy } from '../../../state/team-policy.ts'
import type { KeyDialogProps } from '../dialog-props.ts'

/** The main process clears a copied private key after this time at the latest. */
const CLIPBOARD_MAX_SEC = 60

/** The window only sends the key's id: the main process writes the file or the clipboard. */
export function KeyExportDialog({ keyRow, onClose }: KeyDialogProps) {
  const { t } = useTranslation(['keychain', 'teamPolicy', 'common', 'errors'])
  const [isConfirmed, setConfirmed] = useState(false)
  const { staysInTeam, plainText } = useExportBlocks(keyRow)
  const isMounted = useMounted()
  // A lock closes the dialog, which also discards a passphrase that was typed but not used.
  useCloseOnLock(onClose)
  useContentProtection()

  const fileName = keyFileBaseName(keyRow.label)
  const form = useForm({
    values: { passphrase: '', confirmation: '' },
    // The path is chosen before anything is exported, so cancelling the file dialog leaves this
    // one open and unchanged. If the export itself fails, finish is not reached and the person can
    // try again.
    async submit({ passphrase }) {
      const filePath = await pickSavePath({ title: t('exportPrivate.title'), defaultPath: fileName })
      // The system's file dialog stays open when this one is cancelled or closed by the lock.
      if (filePath === undefined || !isMounted.current) return
      await invoke('keys.exportPrivate', { ...requestOf(passphrase), filePath })
      finish({ title: t('exportPrivate.saved') })
    },
  })
  const { passphrase, confirmation } = form.values
  // An empty confirmation already counts as a mismatch once a passphrase is typed: "abc" with ""
  // holds the buttons. The field shows its error only after the confirmation has some text, so
  // nobody sees it before typing there.
  const isMismatch = passphrase !== '' && confirmation !== passphrase
  // Where the team forbids plain text exports, an empty passphrase holds both buttons too. For an
  // encrypted key plainText is undefined and both fields stay empty, so only a running request
  // holds them.
  const isHeld = form.isBusy || isMismatch || (plainText !== undefined && passphrase === '')
  // An empty passphrase is left out of the request instead of being sent as an empty string. The
  // function is defined after the form that uses it, which works because submit runs later.
  const requestOf = (typed: string) => ({ keyId: keyRow.id, ...(typed && { passphrase: typed }) })

  function finish(message: ToastInput) {
    toast({ ...message, variant: 'success' })
    onClose()
  }

  // Shares the passphrase rules with saving, since both buttons depend on isHeld, but needs no
  // path.
  async function copy(values: typeof form.values) {
    await invoke('keys.copyPrivate', requestOf(values.passphrase))
    // The shorter time wins: a setting of 30 gives 30 seconds and 120 gives 60. A setting of 0 or
    // no setting also gives 60, because the fallback applies to every falsy value.
    const seconds = Math.min(currentSettings()['security.clipboardClearSec'] || CLIPBOARD_MAX_SEC, CLIPBOARD_MAX_SEC)
    finish({ title: t('exportPrivate.copied'), description: t('common:clipboard.clearsIn', { seconds }) })
  }

  // A team block does not disable the continue button. It takes effect after the confirmation,
  // when the notice replaces the export controls and only the cancel button remains.
  const canExport = isConfirmed && !staysInTeam
  const footer = (
    <>
      <CancelButton label={t('exportPrivate.cancel')} />
      {!isConfirmed && (
        <Button variant="danger" onClick={() => setConfirmed(true)}>
          {t('exportPrivate.continue')}
        </Button>
      )}
      {canExport && (
        <>
          <Button disabled={isHeld} {...form.button(copy)}>
            {t('exportPrivate.copy')}
          </Button>
          <Button variant="primary" busy={form.dialog.busy} disabled={isHeld} onClick={form.dialog.onSubmit}>
            {t('exportPrivate.save')}
          </Button>
        </>
      )}
    </>
  )
  return (
    <Dialog open onOpenChange={onClose} title={t('exportPrivate.title')} footer={footer} dirty={form.dialog.dirty}>
      <Notice tone="danger" title={t('exportPrivate.warningTitle')}>
        {t('exportPrivate.warning')}
      </Notice>
      {isConfirmed && staysInTeam && (
        <Notice>
          {staysInTeam.unavailable
            ? t('errors:POLICY_UNAVAILABLE')
            : t('teamPolicy:copyOut.key', { team: staysInTeam.teamName ?? '' })}
        </Notice>
      )}
      {canExport && (
        <>
          <div className="flex flex-col gap-1.5">
            <HelpText>{t('exportPrivate.fileName', { name: fileName })}</HelpText>
            <HelpText>{t('exportPrivate.clipboardNote')}</HelpText>
          </div>
          {plainText && <Notice>{t('teamPolicy:plaintext.keyPassphrase', { team: plainText.teamName ?? '' })}</Notice>}
          {keyRow.encrypted ? (
            <Notice>{t('exportPrivate.encryptedNote')}</Notice>
          ) : (
            <>
              <TextField
                label={t('exportPrivate.passphrase')}
                help="keyExport.passphrase"
                hint={t('exportPrivate.passphraseHint')}
                type="password"
                autoComplete="new-password"
                autoFocus
                {...form.bind('passphrase')}
              />
              {passphrase === '' ? (
                <p className="text-sm text-danger">{t('exportPrivate.unencrypted')}</p>
              ) : (
                <TextField
                  label={t('exportPrivate.passphraseConfirm')}
                  help="keyExport.passphraseConfirm"
                  error={isMismatch && confirmation !== '' && t('exportPrivate.passphraseMismatch')}
                  type="password"
                  autoComplete="new-password"
                  {...form.bind('confirmation')}
                />
              )}
            </>
          )}
          {form.error && <ErrorText>{form.error}</ErrorText>}
        </>
      )}
    </Dialog>
  )
}

/** The exports that the key's team forbids. Its owner is exempt. */
function useExportBlocks({ vaultId, encrypted }: KeyView): Partial<Record<'staysInTeam' | 'plainText', PolicyBlock>> {
  const policy = useTeamPolicy()
  const { data: vaults } = useVaults()
  // While the vaults are still loading nobody counts as the owner, so the team's rules apply until
  // ownership is known.
  if (vaults?.find(({ id }) => id === vaultId)?.permission === 'owner') return {}
  // An encrypted key needs no plain text rule, because its export is not plain text. The rule that
  // keeps a key in the team applies to encrypted keys as well.
  return {
    staysInTeam: policy.keyStaysInTeam(vaultId),
    plainText: encrypted ? undefined : policy.plaintextExport([vaultId]),
  }
}
