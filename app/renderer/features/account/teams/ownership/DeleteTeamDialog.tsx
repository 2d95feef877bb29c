import { useState } from 'react'
import { useTranslation } from 'react-i18next'
import type { TeamView } from '#contract/api/teams'
import { invoke } from '../../../../bridge.ts'
import { FormDialog } from '../../../../kit/forms/FormDialog.tsx'
import { useSubmit } from '../../../../kit/forms/submit.ts'
import { TextField } from '../../../../kit/forms/TextField.tsx'
import { toast } from '../../../../kit/layers/toast.ts'
import { refreshTeams } from '../team-queries.ts'
import { explained } from '../refusals.ts'
import { useBackup } from './backup.tsx'

interface DeleteTeamDialogProps {
  team: TeamView
  vaultIds: readonly string[]
  onClose: () => void
}

export function DeleteTeamDialog({ team, vaultIds, onClose }: DeleteTeamDialogProps) {
  const { t } = useTranslation('account')
  const [typed, setTyped] = useState('')
  const backup = useBackup({
    name: team.name,
    vaultIds,
    title: t('teams.exportFirst'),
    description: t('teams.exportBody'),
  })
  const { submit, isBusy, error } = useSubmit(true, async () => {
    await explained(invoke('teams.delete', { teamId: team.id, name: typed }))
    toast({ title: t('teams.deleted', { team: team.name }), variant: 'success' })
    refreshTeams()
    onClose()
  })
  return (
    <FormDialog
      open
      onOpenChange={onClose}
      dirty={typed !== '' || backup.isChanged}
      title={t('teams.deleteTitle', { team: team.name })}
      description={t('teams.deleteBody')}
      submitLabel={t('teams.deleteTeam')}
      submitVariant="danger"
      submitDisabled={typed !== team.name || backup.isBusy}
      busy={isBusy}
      error={error}
      onSubmit={submit}
      lead={
        <fieldset disabled={isBusy} className="contents">
          {backup.section}
        </fieldset>
      }
    >
      <TextField
        label={t('teams.deleteNameLabel')}
        hint={t('teams.deleteNameHint', { team: team.name })}
        help="teams.deleteName"
        required
        value={typed}
        onValueChange={setTyped}
      />
    </FormDialog>
  )
}
