/*
 * Asks for a name and creates a team with it. The name is validated on every render, and the
 * request is sent only when `form.submit` accepts it. On success the team data is refreshed, the
 * parent learns the new id and the dialog closes, in that order.
 */
import { useState } from 'react'
import { useTranslation } from 'react-i18next'
import { invoke } from '../../../../bridge.ts'
import { useFormValidation } from '../../../../kit/forms/form-validation.ts'
import { FormDialog } from '../../../../kit/forms/FormDialog.tsx'
import { useSubmit } from '../../../../kit/forms/submit.ts'
import { TextField } from '../../../../kit/forms/TextField.tsx'
import { errorText } from '../../../../validation/error-text.ts'
import { validateName } from '../../../../validation/fields.ts'
import { refreshTeams } from '../trust-queries.ts'
import { explained } from '../refusals.ts'

interface NewTeamDialogProps {
  onClose: () => void
  /**
   * Called with the id that the server gave the new team, after the refresh was started and before
   * `onClose`.
   */
  onCreated: (teamId: string) => void
}

export function NewTeamDialog({ onClose, onCreated }: NewTeamDialogProps) {
  const { t } = useTranslation('account')
  const [name, setName] = useState('')
  const form = useFormValidation()
  const errors = { name: errorText(validateName(name, 'forms:errors.teamNameRequired')) }
  // Nothing after the request runs if it is rejected, so the dialog stays open with the typed name
  // and shows the error.
  const { submit, isBusy, error } = useSubmit(true, async () => {
    // The state keeps the name as typed; blanks at its ends are dropped just for the request.
    const { id } = await explained(invoke('teams.create', { name: name.trim() }))
    refreshTeams()
    onCreated(id)
    onClose()
  })
  return (
    <FormDialog
      open
      title={t('teams.create')}
      submitLabel={t('teams.create')}
      busy={isBusy}
      error={error}
      dirty={name !== ''}
      onSubmit={() => form.submit(errors, ['name']) && submit()}
      onOpenChange={onClose}
    >
      <TextField
        autoFocus
        required
        label={t('teams.newTeamName')}
        help="teams.name"
        value={name}
        onValueChange={setName}
        {...form.field('name', errors.name)}
      />
    </FormDialog>
  )
}
