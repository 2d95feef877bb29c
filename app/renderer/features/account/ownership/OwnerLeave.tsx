/*
 * Asks an owner who wants to leave to name a successor. Submitting sends a transfer that is marked
 * to make the owner leave afterwards, so the owner stays in the team for the time being. A
 * candidate must be chosen, which the form validation checks, and must be verified, which the
 * submit checks.
 */
import { useId, useState } from 'react'
import { useTranslation } from 'react-i18next'
import type { TeamView } from '#contract/api/teams'
import { invoke } from '../../../bridge.ts'
import { Select } from '../../../kit/controls/Select.tsx'
import { HelpText } from '../../../kit/display/HelpText.tsx'
import { Field } from '../../../kit/forms/Field.tsx'
import { useFormValidation } from '../../../kit/forms/form-validation.ts'
import { FormDialog } from '../../../kit/forms/FormDialog.tsx'
import { useSubmit } from '../../../kit/forms/submit.ts'
import { toast } from '../../../kit/layers/toast.ts'
import { errorText } from '../../../validation/error-text.ts'
import { errorIf } from '../../../validation/fields.ts'
import { refreshTeams } from '../teams/trust-queries.ts'
import { explained } from '../teams/refusals.ts'
import { useCandidates } from './new-owner.ts'

/** The owner cannot leave until somebody has taken over the team. */
export function OwnerLeave({ team, onClose }: { team: TeamView; onClose: () => void }) {
  const { t } = useTranslation('account')
  const id = useId()
  const form = useFormValidation()
  const candidates = useCandidates(team)
  // If somebody has already been asked, that person is preselected; otherwise the select starts
  // empty.
  const [chosenId, setChosenId] = useState(team.pendingOwnerId ?? '')
  // Looked up in the current candidates, so an id that is not among them, such as a pending owner
  // who is no longer listed, counts as no choice and gives the required error.
  const chosen = candidates.find(({ value }) => value === chosenId)
  const errors = { newOwner: errorText(errorIf(!chosen, 'forms:errors.newOwnerRequired')) }
  const { submit, isBusy, error } = useSubmit(true, async () => {
    // Also narrows the type, since chosen may be undefined for the code below.
    if (!chosen) return
    const { value: toUserId, label: name, isVerified } = chosen
    // Unverified people can be selected but not asked. Throwing puts the reason into the dialog's
    // error and stops before the request.
    if (!isVerified) throw new Error(t('teams.transferNeedsVerified', { name }))
    // The leaveAfterTransfer flag is what sets this apart from an ordinary transfer, after which
    // the former owner is not marked to leave.
    await explained(invoke('teams.transfer', { teamId: team.id, toUserId, leaveAfterTransfer: true }))
    toast({ title: t('teams.leaveAsked', { name, team: team.name }), variant: 'success' })
    refreshTeams()
    onClose()
  })
  // The request starts just when the validation passes. The hint about an unverified candidate is
  // hidden while an error is shown, because the submit fails with the same text and it would
  // appear twice.
  return (
    <FormDialog
      open
      onOpenChange={onClose}
      title={t('teams.leaveOwnerTitle', { team: team.name })}
      description={t('teams.leaveOwnerBody')}
      submitLabel={t('teams.leaveAsk')}
      busy={isBusy}
      error={error}
      onSubmit={() => form.submit(errors, ['newOwner']) && submit()}
    >
      <Field
        htmlFor={id}
        label={t('teams.leaveNewOwner')}
        help="teams.leaveNewOwner"
        required
        {...form.field('newOwner', errors.newOwner)}
      >
        <Select
          id={id}
          placeholder={t('teams.leaveNewOwner')}
          options={candidates}
          value={chosenId}
          onValueChange={setChosenId}
        />
      </Field>
      {chosen && <p>{t('teams.leaveStayOwner', { name: chosen.label })}</p>}
      {chosen && !chosen.isVerified && !error && (
        <HelpText>{t('teams.transferNeedsVerified', { name: chosen.label })}</HelpText>
      )}
    </FormDialog>
  )
}
