/*
 * Confirms the removal of a member and, if the caller allows it, lets the person choose what
 * becomes of the account. The choice belongs to the parent, which passes it in as `mode` and gets
 * changes through `onModeChange`. Confirming sends that mode with the request; success refreshes
 * the teams and then calls `onRemoved` and `onClose`, while a failure leaves the dialog open with
 * its error.
 */
import { useId } from 'react'
import { useTranslation } from 'react-i18next'
import type { TeamView } from '#contract/api/teams'
import type { InvokeInput } from '#contract/ipc/invoke'
import { invoke } from '../../../../bridge.ts'
import { Select } from '../../../../kit/controls/Select.tsx'
import { ErrorText } from '../../../../kit/display/ErrorText.tsx'
import { Field } from '../../../../kit/forms/Field.tsx'
import { useSubmit } from '../../../../kit/forms/submit.ts'
import { ConfirmDialog } from '../../../../kit/layers/ConfirmDialog.tsx'
import type { MemberOfTeam } from '../team-props.ts'
import { refreshTeams } from '../trust-queries.ts'
import { nameOf } from '../member-name.ts'
import { explained } from '../refusals.ts'

/** What happens to the member's account. */
export type RemoveMode = InvokeInput<'teams.removeMember'>['mode']

interface RemoveMemberDialogProps {
  team: TeamView
  member: MemberOfTeam
  /**
   * Sent with the request even when no choice is shown, so the caller must pass a mode that the
   * person may use.
   */
  mode: RemoveMode
  /** Undefined if the person may not delete the member's account. */
  onModeChange: ((mode: RemoveMode) => void) | undefined
  /**
   * Called after a successful removal and before `onClose`; cancelling does not call it.
   */
  onRemoved: () => void
  onClose: () => void
}

export function RemoveMemberDialog({ team, member, mode, onModeChange, onRemoved, onClose }: RemoveMemberDialogProps) {
  const { t } = useTranslation('account')
  // Ties the field's label to the select and stays the same across renders.
  const id = useId()
  const { userId, email } = member
  // The order matters: a rejected request must not reach `onRemoved`, because the parent starts
  // follow-up work there on the assumption that the member is gone.
  const { submit, isBusy, error } = useSubmit(true, async () => {
    await explained(invoke('teams.removeMember', { teamId: team.id, userId, mode }))
    refreshTeams()
    onRemoved()
    onClose()
  })
  // Cancelling does nothing while the request runs. Otherwise the dialog could vanish during a
  // removal that still goes through, and its error would have no place to appear.
  return (
    <ConfirmDialog
      open
      destructive
      title={t('teams.removeTitle')}
      description={t('teams.removeDescription')}
      confirmLabel={t('teams.remove')}
      busy={isBusy}
      onConfirm={submit}
      onCancel={() => !isBusy && onClose()}
    >
      <p className="wrap-anywhere">
        <span className="font-semibold">{nameOf(team, userId)}</span> <span className="text-muted">{email}</span>
      </p>
      {onModeChange && (
        <Field label={t('teams.removeMode')} help="teams.removeMode" htmlFor={id}>
          <Select
            id={id}
            value={mode}
            onValueChange={onModeChange}
            options={[
              { value: 'convert', label: t('teams.removeConvert') },
              { value: 'delete', label: t('teams.removeDelete') },
            ]}
          />
        </Field>
      )}
      {error && <ErrorText>{error}</ErrorText>}
    </ConfirmDialog>
  )
}
