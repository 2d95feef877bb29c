import { useId } from 'react'
import { useTranslation } from 'react-i18next'
import type { TeamView } from '#contract/api/teams'
import { invoke } from '../../../../bridge.ts'
import { Select } from '../../../../kit/controls/Select.tsx'
import { useDraft } from '../../../../kit/forms/draft.ts'
import { Field } from '../../../../kit/forms/Field.tsx'
import { useFormValidation } from '../../../../kit/forms/form-validation.ts'
import { FormDialog } from '../../../../kit/forms/FormDialog.tsx'
import { useSubmit } from '../../../../kit/forms/submit.ts'
import { TextField } from '../../../../kit/forms/TextField.tsx'
import { errorText } from '../../../../validation/error-text.ts'
import { errorIf, validateName } from '../../../../validation/fields.ts'
import { refreshTeams } from '../team-queries.ts'
import { explained } from '../refusals.ts'

/** Preselects the team if there is only one. */
export function NewTeamVaultDialog({ teams, onClose }: { teams: readonly TeamView[]; onClose: () => void }) {
  const { t } = useTranslation('account')
  const id = useId()
  const form = useFormValidation()
  const { values, bind } = useDraft({ teamId: teams.length === 1 ? teams[0]?.id : undefined, name: '' })
  const { teamId, name } = values
  const errors = {
    team: errorText(errorIf(!teamId, 'forms:errors.teamRequired')),
    name: errorText(validateName(name, 'forms:errors.vaultNameRequired')),
  }
  const { submit, isBusy, error } = useSubmit(true, async () => {
    if (teamId) await explained(invoke('teams.createVault', { teamId, name: name.trim() }))
    refreshTeams()
    onClose()
  })
  return (
    <FormDialog
      open
      title={t('vaults.createTeamVault')}
      submitLabel={t('vaults.createTeamVault')}
      busy={isBusy}
      error={error}
      dirty={name !== ''}
      onSubmit={() => form.submit(errors, ['team', 'name']) && submit()}
      onOpenChange={onClose}
    >
      <Field label={t('vaults.team')} help="vaults.team" htmlFor={id} required {...form.field('team', errors.team)}>
        <Select
          id={id}
          placeholder={t('vaults.team')}
          options={teams.map((team) => ({ value: team.id, label: team.name }))}
          {...bind('teamId')}
        />
      </Field>
      <TextField
        autoFocus
        required
        label={t('vaults.newVaultName')}
        help="vaults.name"
        {...bind('name')}
        {...form.field('name', errors.name)}
      />
    </FormDialog>
  )
}
