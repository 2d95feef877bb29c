/*
 * Asks for a name and restores a deleted vault from a copy as a new vault under that name. The
 * form checks the name first, then the request runs, and only its success leads to the toast, the
 * refresh and the closing of the dialog.
 */
import { useState } from 'react'
import { useTranslation } from 'react-i18next'
import type { TeamView } from '#contract/api/teams'
import { invoke } from '../../../bridge.ts'
import { useFormValidation } from '../../../kit/forms/form-validation.ts'
import { FormDialog } from '../../../kit/forms/FormDialog.tsx'
import { useSubmit } from '../../../kit/forms/submit.ts'
import { TextField } from '../../../kit/forms/TextField.tsx'
import { toast } from '../../../kit/layers/toast.ts'
import { validateName } from '../../../validation/fields.ts'
import { refreshTeams } from '../teams/trust-queries.ts'
import { explained } from '../teams/refusals.ts'
import type { DeletedVaultRow } from './deleted-rows.ts'

interface NewVaultFromCopyProps {
  team: TeamView
  row: DeletedVaultRow
  onClose: () => void
}

export function NewVaultFromCopy({ team, row, onClose }: NewVaultFromCopyProps) {
  const { t } = useTranslation('teamPolicy')
  // Kept apart from the state as the baseline for dirty: typing a change and undoing it makes the
  // form clean again.
  const start = row.name ?? ''
  const [name, setName] = useState(start)
  const form = useFormValidation()
  // Worked out on every render, so the error follows the typing. A valid name leaves a falsy value
  // here.
  const errors = { name: validateName(name) && t('restore.nameRequired') }
  const { submit, isBusy, error } = useSubmit(true, async () => {
    const vault = name.trim()
    // If this rejects, the lines below are skipped, so the dialog stays open with the typed name.
    await explained(invoke('teams.vaults.restoreFromCopy', { teamId: team.id, vaultId: row.vaultId, name: vault }))
    toast({ title: t('restore.restoredNew', { vault }), variant: 'success' })
    refreshTeams()
    onClose()
  })
  return (
    <FormDialog
      open
      onOpenChange={onClose}
      dirty={name !== start}
      title={t('restore.newTitle')}
      description={t('restore.newBody')}
      submitLabel={t('restore.newSubmit')}
      busy={isBusy}
      error={error}
      onSubmit={() => form.submit(errors, ['name']) && submit()}
    >
      <TextField
        label={t('restore.newName')}
        help="teamAdmin.restoreName"
        required
        autoFocus
        value={name}
        onValueChange={setName}
        {...form.field('name', errors.name)}
      />
    </FormDialog>
  )
}
