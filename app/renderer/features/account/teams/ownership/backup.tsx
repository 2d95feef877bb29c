/*
 * Gives a dialog an extra form that exports vaults to a file under a password. A submit checks the
 * passwords, asks where to save, runs the export and then shows the path. The caller places the
 * returned section itself and uses the two flags to hold back its own action during an export and
 * to know about typed input.
 */
import { type ReactNode, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { invoke } from '../../../../bridge.ts'
import { Button } from '../../../../kit/controls/Button.tsx'
import { ErrorText } from '../../../../kit/display/ErrorText.tsx'
import { pickSavePath } from '../../../../kit/file-dialogs.ts'
import { useForm } from '../../../../kit/forms/form-state.ts'
import { Form } from '../../../../kit/forms/Form.tsx'
import { TextField } from '../../../../kit/forms/TextField.tsx'
import { sectionTitleClass } from '../../../../kit/styles.ts'
import { errorTexts } from '../../../../validation/error-text.ts'
import { errorIf, validatePasswordConfirm } from '../../../../validation/fields.ts'
import { BACKUP_EXTENSION, MIN_BACKUP_PASSWORD } from '../../../settings/backup-file.ts'
import { ConfirmPasswordField } from '../../sign-in-fields.tsx'
import { fileNameOf } from '../team.ts'

interface BackupOptions {
  /** Used in the file's name. */
  name: string
  vaultIds: readonly string[]
  title: string
  description: string
}

/** Offers to save vaults before a dialog deletes them. */
export function useBackup({ name, vaultIds, title, description }: BackupOptions) {
  const { t } = useTranslation('account')
  const [savedPath, setSavedPath] = useState<string>()
  const form = useForm({
    values: { password: '', repeated: '' },
    secrets: ['password', 'repeated'],
    // The length is checked on the first field only; the second is checked against the first.
    validate: ({ password, repeated }) =>
      errorTexts({
        password: errorIf(password.length < MIN_BACKUP_PASSWORD, 'forms:errors.passwordShort'),
        repeated: validatePasswordConfirm(password, repeated),
      }),
    async submit({ password }) {
      // The name is made fit for a file first: "Ops/Prod 2" becomes "Ops-Prod-2" before the
      // extension is added.
      const path = await pickSavePath({ title, defaultPath: `${fileNameOf(name)}${BACKUP_EXTENSION}` })
      // Closing the file picker is not an error. An earlier success message stays, because it is
      // cleared only after this point.
      if (!path) return
      // Cleared before the export, so that a failed second attempt does not leave the first one's
      // success message on screen.
      setSavedPath(undefined)
      await invoke('export.backup', { path, password, vaultIds: [...vaultIds] })
      setSavedPath(path)
    },
  })

  // Without vaults this is false, which React renders as nothing. The hooks above still run, as
  // their order must not change between renders.
  const section: ReactNode = vaultIds.length > 0 && (
    // A separate form, so that Enter in its field saves the backup and does not confirm the dialog.
    <Form aria-label={title} className="flex flex-col gap-3 rounded-lg border p-3" onSubmit={form.dialog.onSubmit}>
      <div className="flex flex-col gap-0.5">
        <h3 className={sectionTitleClass}>{title}</h3>
        <p className="text-sm text-muted">{description}</p>
      </div>
      <TextField
        type="password"
        autoComplete="new-password"
        label={t('teams.exportPassword')}
        help="teams.exportPassword"
        {...form.field('password')}
      />
      <ConfirmPasswordField {...form.field('repeated')} />
      <Button type="submit" className="self-start" busy={form.isBusy}>
        {title}
      </Button>
      {savedPath && (
        <p role="status" className="text-sm wrap-anywhere">
          {t('teams.exported', { path: savedPath })}
        </p>
      )}
      {form.error && <ErrorText>{form.error}</ErrorText>}
    </Form>
  )
  return { section, isBusy: form.isBusy, isChanged: form.dialog.dirty }
}
