/*
 * Exports and restores for the import and export page: plain SSH config or CSV files, a backup
 * under a password, and the way back from such a backup. Restoring takes two steps: `openBackup`
 * fetches a plan, which opens the dialog, and `restore` sends the plan's preview id with the
 * user's choices. Both password forms report to one busy flag that holds them both, while each
 * keeps its own password until it succeeds or the application locks. The plain exports stand
 * outside that flag.
 */
import { useState } from 'react'
import { useTranslation } from 'react-i18next'
import type { InvokeAnswer } from '#contract/ipc/invoke'
import type { HelpId } from '#core-model/help/field-help'
import { personalVault } from '#core-model/records/personal-vault'
import type { RestoreChoices } from '#core-model/records/restore-plan'
import { invoke } from '../../../../bridge.ts'
import { joinSentences } from '../../../../format/sentences.ts'
import { Button } from '../../../../kit/controls/Button.tsx'
import { Notice } from '../../../../kit/display/Notice.tsx'
import { pickPath, pickSavePath } from '../../../../kit/file-dialogs.ts'
import { Form } from '../../../../kit/forms/Form.tsx'
import { Group } from '../../../../kit/forms/Group.tsx'
import { TextField } from '../../../../kit/forms/TextField.tsx'
import { ConfirmDialog } from '../../../../kit/layers/ConfirmDialog.tsx'
import { attempt, toast } from '../../../../kit/layers/toast.ts'
import { useVaults } from '../../../../state/entities.ts'
import { useCloseOnLock } from '../../../../state/lock.ts'
import { useTeamPolicy } from '../../../../state/team-policy.ts'
import { errorText } from '../../../../validation/error-text.ts'
import { validatePasswordConfirm } from '../../../../validation/fields.ts'
import { ConfirmPasswordField } from '../../../account/sign-in-fields.tsx'
import { announceBackgroundImage } from '../../../terminal-background/background.ts'
import { BACKUP_EXTENSION, backupError, MIN_BACKUP_PASSWORD } from '../../backup-file.ts'
import { type Warning, Warnings } from '../../Warnings.tsx'
import { RestoreDialog } from '../RestoreDialog.tsx'
import { createdCount } from './source.ts'

/**
 * `path` is only shown in the dialog. The restore itself refers to the backup by the `previewId`
 * in `plan`.
 */
interface OpenedBackup {
  path: string
  plan: InvokeAnswer<'import.backupPreview'>
}

export function ExportBackup() {
  const { t } = useTranslation('settings')
  // Shared by both password forms and `restore`, so while one of them runs, neither form can be
  // submitted.
  const [isBusy, setBusy] = useState(false)
  const [warnings, setWarnings] = useState<Warning[]>([])
  const [opened, setOpened] = useState<OpenedBackup>()
  // The main process forgets an opened backup when the application locks.
  useCloseOnLock(() => setOpened(undefined))

  // A cancelled save dialog counts as not succeeded, which makes the form keep the password just
  // as it does after an error.
  async function exportBackup(password: string): Promise<boolean> {
    const path = await pickSavePath({
      title: t('importExport.exportBackup'),
      defaultPath: `velmarch-backup${BACKUP_EXTENSION}`,
    })
    if (!path) return false
    return attempt(async () => {
      await invoke('export.backup', { path, password })
      toast({ title: t('importExport.exportDone'), variant: 'success' })
    })
  }

  // Success here means that the plan was read, not that anything was restored. The form may clear
  // its password at this point, because `restore` needs only the preview id.
  async function openBackup(password: string): Promise<boolean> {
    const path = await pickPath({ title: t('importExport.restoreBackup') })
    if (!path) return false
    // These belong to an earlier restore. They go only once a file is chosen, so cancelling the
    // file dialog leaves them on screen.
    setWarnings([])
    return attempt(async () => {
      // The error is converted and thrown again inside `attempt`, so the failure is still reported
      // there and no dialog opens.
      const plan = await invoke('import.backupPreview', { path, password }).catch((error: unknown) => {
        throw backupError(error)
      })
      setOpened({ path, plan })
    })
  }

  // The dialog closes only after the import has succeeded. After a failure the steps behind the
  // request are skipped, and the dialog stays open with its plan for another try. The busy flag is
  // reset after `attempt` in both cases, which relies on `attempt` to handle the error itself.
  async function restore({ plan: { previewId } }: OpenedBackup, choices: RestoreChoices) {
    setBusy(true)
    await attempt(async () => {
      const report = await invoke('import.backup', { previewId, ...choices })
      setOpened(undefined)
      setWarnings(report.warnings)
      // The backup may contain an image.
      void announceBackgroundImage()
      // The number covers new and changed records together: 5 created and 2 updated are announced
      // as 7. Warnings change only the look of the message, since the restore has still gone
      // through.
      toast({
        title: t('importExport.restoreDone', { count: createdCount(report) + report.updated }),
        variant: report.warnings.length > 0 ? 'warning' : 'success',
      })
    })
    setBusy(false)
  }

  return (
    <>
      <Group title={t('importExport.exportTitle')}>
        <PlainExports />
        <PasswordAction
          label={t('importExport.backupPassword')}
          help="backup.password"
          hint={`${t('backups.passwordHint', { count: MIN_BACKUP_PASSWORD })} ${t('importExport.notInBackup')}`}
          minLength={MIN_BACKUP_PASSWORD}
          isNew
          button={t('importExport.exportBackup')}
          action={exportBackup}
          isHeld={isBusy}
          onBusy={setBusy}
        />
        <PasswordAction
          label={t('importExport.restorePassword')}
          help="restore.password"
          minLength={1}
          button={t('importExport.restoreBackup')}
          action={openBackup}
          isHeld={isBusy}
          onBusy={setBusy}
        />
      </Group>
      <Warnings label={t('importExport.warnings')} warnings={warnings} />
      {opened && (
        <RestoreDialog
          title={t('importExport.restoreTitle')}
          description={opened.path}
          plan={opened.plan}
          undoReason={t('backups.reason.import')}
          busy={isBusy}
          onRestore={(choices) => void restore(opened, choices)}
          onCancel={() => setOpened(undefined)}
        />
      )}
    </>
  )
}

/**
 * Exports that need no password. They ask for a path and write the file, so they keep no state but
 * the question before a CSV export.
 */
function PlainExports() {
  const { t } = useTranslation(['settings', 'teamPolicy'])
  const vaults = useVaults().data ?? []
  const policy = useTeamPolicy()
  const block = policy.plaintextExport(vaults.map(({ id }) => id))
  // Only the owner of such a team may take its items out in a backup.
  const isBackupWhole = vaults.every(({ id, permission }) => permission === 'owner' || !policy.keyStaysInTeam(id))
  const vaultId = block && personalVault(vaults)?.id
  // Only the CSV export asks first; the SSH config button goes straight to the save dialog.
  const [isAsking, setAsking] = useState(false)

  // Shared by both formats. `description` is passed for the SSH config alone and is added to the
  // success message; without it the property is left out.
  async function exportAs(
    channel: 'export.sshConfig' | 'export.csv',
    title: string,
    defaultPath: string,
    description?: string,
  ) {
    // A cancelled dialog ends here without a message. The success message needs both a path and a
    // request that went through.
    const path = await pickSavePath({ title, defaultPath })
    if (path && (await attempt(() => invoke(channel, { path, ...(vaultId && { vaultId }) }))))
      toast({ title: t('importExport.exportDone'), variant: 'success', ...(description && { description }) })
  }

  return (
    <div className="flex flex-col gap-3 p-3">
      {block && (
        <Notice>
          {joinSentences(
            t('teamPolicy:plaintext.ownOnly', { team: block.teamName ?? '' }),
            isBackupWhole && t('teamPolicy:plaintext.backupHolds'),
          )}
        </Notice>
      )}
      <div className="flex flex-wrap gap-2">
        <Button
          onClick={() =>
            void exportAs(
              'export.sshConfig',
              t('importExport.exportSshConfig'),
              'config',
              t('importExport.notInSshConfig'),
            )
          }
        >
          {t('importExport.exportSshConfig')}
        </Button>
        <Button onClick={() => setAsking(true)}>{t('importExport.exportCsv')}</Button>
      </div>
      <ConfirmDialog
        open={isAsking}
        title={t('importExport.csvWarningTitle')}
        description={t('importExport.csvWarning')}
        confirmLabel={t('importExport.exportCsv')}
        onCancel={() => setAsking(false)}
        onConfirm={() => {
          // Closed before the export starts, so that the question isn't still open behind the save
          // dialog.
          setAsking(false)
          void exportAs('export.csv', t('importExport.exportCsv'), 'hosts.csv')
        }}
      />
    </div>
  )
}

interface PasswordActionProps {
  label: string
  help: HelpId
  hint?: string
  /**
   * Compared with the string's `length`. Restoring passes 1, so there any password that isn't
   * empty can be tried.
   */
  minLength: number
  /** Asks for it twice: nobody can open a file whose password has a typo. */
  isNew?: boolean
  button: string
  /** Returns whether it succeeded. If not, the password stays for another try. */
  action: (password: string) => Promise<boolean>
  /** Whether this or the other action is running. */
  isHeld: boolean
  /**
   * The parent keeps the flag and hands it back to both forms as `isHeld`.
   */
  onBusy: (isBusy: boolean) => void
}

/**
 * One password field with a button, used for both exporting and restoring. `label`, `help` and
 * `hint` are collected in `field` and passed on to the text field unchanged.
 */
function PasswordAction({ minLength, isNew = false, button, action, isHeld, onBusy, ...field }: PasswordActionProps) {
  const [password, setPassword] = useState('')
  const [repeated, setRepeated] = useState('')
  const clear = () => (setPassword(''), setRepeated(''))
  // Locking empties both fields, so a typed password doesn't stay in this state.
  useCloseOnLock(clear)
  // Separate from `isHeld`: this one marks the button that was pressed as busy, while `isHeld`
  // disables the buttons of both forms.
  const [isRunning, setRunning] = useState(false)
  // The repeated password counts only with `isNew`; otherwise its field isn't shown and it stays
  // ''. During a run `isHeld` is true, which also takes the submit handler off the form, so the
  // Enter key can't start a second run.
  const isReady = password.length >= minLength && (!isNew || repeated === password) && !isHeld

  // Both flags are set before `action` opens its file dialog, so the forms are held during that
  // time too. `action` has to return false for a failure instead of throwing, because the flags
  // are reset only after it has returned.
  async function run() {
    setRunning(true)
    onBusy(true)
    if (await action(password)) clear()
    onBusy(false)
    setRunning(false)
  }

  return (
    <Form className="flex flex-wrap items-start gap-x-2 gap-y-3 p-3" onSubmit={isReady ? run : undefined}>
      <div className="flex w-72 max-w-full flex-col gap-3">
        <TextField {...field} required={isNew} type="password" value={password} onValueChange={setPassword} />
        {isNew && (
          <ConfirmPasswordField
            value={repeated}
            onValueChange={setRepeated}
            error={repeated ? errorText(validatePasswordConfirm(password, repeated)) : undefined}
          />
        )}
      </div>
      <Button type="submit" className={isNew ? 'self-end' : 'mt-5.5'} busy={isRunning} disabled={!isReady}>
        {button}
      </Button>
    </Form>
  )
}
