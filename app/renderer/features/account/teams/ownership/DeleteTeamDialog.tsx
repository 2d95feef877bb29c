/*
 * Asks for the team's exact name before deleting the team, and offers a backup of the given vaults
 * above that question. Two separate forms work side by side: the one from useBackup writes the
 * file, the one here deletes. Each takes the other's busy state into account, but the backup stays
 * optional, since no step here waits for a saved file.
 */
import { useTranslation } from 'react-i18next'
import type { TeamView } from '#contract/api/teams'
import { invoke } from '../../../../bridge.ts'
import { Fields } from '../../../../kit/forms/Fields.tsx'
import { useForm } from '../../../../kit/forms/form-state.ts'
import { FormDialog } from '../../../../kit/forms/FormDialog.tsx'
import { TextField } from '../../../../kit/forms/TextField.tsx'
import { toast } from '../../../../kit/layers/toast.ts'
import { refreshTeams } from '../team-queries.ts'
import { useBackup } from './backup.tsx'

interface DeleteTeamDialogProps {
  team: TeamView
  vaultIds: readonly string[]
  onClose: () => void
}

export function DeleteTeamDialog({ team, vaultIds, onClose }: DeleteTeamDialogProps) {
  const { t } = useTranslation('account')
  const backup = useBackup({
    name: team.name,
    vaultIds,
    title: t('teams.exportFirst'),
    description: t('teams.exportBody'),
  })
  // The backup's fields are not among this form's values, so their changed state is handed over
  // separately as hasMore.
  const form = useForm({
    values: { name: '' },
    async submit({ name }) {
      // A refusal skips the lines below, so the dialog stays open and can be submitted again.
      await invoke('teams.delete', { teamId: team.id, name })
      toast({ title: t('teams.deleted', { team: team.name }), variant: 'success' })
      refreshTeams()
      onClose()
    },
    hasMore: backup.isChanged,
  })
  // The name is compared exactly: for a team called "Ops/Prod 2", neither "ops/prod 2" nor a
  // trailing space enables the button.
  return (
    <FormDialog
      open
      onOpenChange={onClose}
      title={t('teams.deleteTitle', { team: team.name })}
      description={t('teams.deleteBody')}
      submitLabel={t('teams.deleteTeam')}
      submitVariant="danger"
      submitDisabled={form.values.name !== team.name || backup.isBusy}
      {...form.dialog}
      lead={
        <Fields busy={form.isBusy} className="contents">
          {backup.section}
        </Fields>
      }
    >
      <TextField
        label={t('teams.deleteNameLabel')}
        hint={t('teams.deleteNameHint', { team: team.name })}
        help="teams.deleteName"
        required
        {...form.field('name')}
      />
    </FormDialog>
  )
}
