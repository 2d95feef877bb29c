/*
 * Form dialog that creates a vault in one of the given teams. The form state holds a team id and a
 * name, validation turns problems with either into error texts, and a submit sends both over the
 * bridge, refreshes the team queries and then closes through the caller's onClose.
 */
import { useId } from 'react'
import { useTranslation } from 'react-i18next'
import type { TeamView } from '#contract/api/teams'
import { invoke } from '../../../../bridge.ts'
import { Select } from '../../../../kit/controls/Select.tsx'
import { Field } from '../../../../kit/forms/Field.tsx'
import { useForm } from '../../../../kit/forms/form-state.ts'
import { FormDialog } from '../../../../kit/forms/FormDialog.tsx'
import { TextField } from '../../../../kit/forms/TextField.tsx'
import { errorTexts } from '../../../../validation/error-text.ts'
import { errorIf, validateName } from '../../../../validation/fields.ts'
import { refreshTeams } from '../team-queries.ts'

/** Preselects the team if there is only one. */
export function NewTeamVaultDialog({ teams, onClose }: { teams: readonly TeamView[]; onClose: () => void }) {
  const { t } = useTranslation('account')
  const id = useId()
  // With exactly one team this takes it out of the array. With none or several it destructures an
  // empty array, so onlyTeam is undefined, teamId starts as '' and validate rejects the form until
  // a team is picked.
  const [onlyTeam] = teams.length === 1 ? teams : []
  const form = useForm({
    values: { teamId: onlyTeam?.id ?? '', name: '' },
    validate: ({ teamId, name }) =>
      errorTexts({
        teamId: errorIf(teamId === '', 'forms:errors.teamRequired'),
        name: validateName(name, 'forms:errors.vaultNameRequired'),
      }),
    async submit({ teamId, name }) {
      // The name is trimmed only for the call, so the field keeps what was typed. A rejected call
      // skips the refresh and the close, which leaves the dialog mounted with its values.
      await invoke('teams.createVault', { teamId, name: name.trim() })
      refreshTeams()
      onClose()
    },
  })
  return (
    <FormDialog
      open
      title={t('vaults.createTeamVault')}
      submitLabel={t('vaults.createTeamVault')}
      onOpenChange={onClose}
      {...form.dialog}
    >
      <Field label={t('vaults.team')} help="vaults.team" htmlFor={id} required {...form.check('teamId')}>
        <Select
          id={id}
          placeholder={t('vaults.team')}
          options={teams.map((team) => ({ value: team.id, label: team.name }))}
          {...form.bind('teamId')}
        />
      </Field>
      <TextField autoFocus required label={t('vaults.newVaultName')} help="vaults.name" {...form.field('name')} />
    </FormDialog>
  )
}
