/*
 * Picks the dialog for leaving by who asks: a member who is not the owner leaves at once, an owner
 * with other members has to offer the team to one of them, and an owner without any is led to
 * deleting it. The outer component only makes this choice. The dialogs that send a request show a
 * toast, refresh the teams and close once it succeeds; a failure skips those steps and leaves the
 * dialog open with its error.
 */
import { useState, useId } from 'react'
import { useTranslation } from 'react-i18next'
import type { TeamView } from '#contract/api/teams'
import { invoke } from '../../../../bridge.ts'
import { Select } from '../../../../kit/controls/Select.tsx'
import { ErrorText } from '../../../../kit/display/ErrorText.tsx'
import { HelpText } from '../../../../kit/display/HelpText.tsx'
import { Field } from '../../../../kit/forms/Field.tsx'
import { useForm } from '../../../../kit/forms/form-state.ts'
import { FormDialog } from '../../../../kit/forms/FormDialog.tsx'
import { useSubmit } from '../../../../kit/forms/submit.ts'
import { ConfirmDialog } from '../../../../kit/layers/ConfirmDialog.tsx'
import { toast } from '../../../../kit/layers/toast.ts'
import { errorTexts } from '../../../../validation/error-text.ts'
import { errorIf } from '../../../../validation/fields.ts'
import { refreshTeams } from '../team-queries.ts'
import { DeleteTeamDialog } from './DeleteTeamDialog.tsx'
import { useCandidates } from './TransferOwnership.tsx'

interface LeaveTeamDialogProps {
  team: TeamView
  meId: string
  vaultIds: readonly string[]
  onClose: () => void
}

/** The owner has to hand the team over first; other members just leave. */
export function LeaveTeamDialog({ team, meId, vaultIds, onClose }: LeaveTeamDialogProps) {
  // Set when AloneLeave is confirmed. It is tested before the checks on the team, so a refreshed
  // team cannot replace the delete dialog while it is in use.
  const [isDeleting, setDeleting] = useState(false)
  if (isDeleting) return <DeleteTeamDialog team={team} vaultIds={vaultIds} onClose={onClose} />
  if (team.ownerId !== meId) return <MemberLeave team={team} meId={meId} onClose={onClose} />
  // One member besides this account is enough. An owner who is the only entry in the list falls
  // through to AloneLeave.
  if (team.members.some(({ userId }) => userId !== meId)) return <OwnerLeave team={team} onClose={onClose} />
  return <AloneLeave team={team} onClose={onClose} onDelete={() => setDeleting(true)} />
}

function MemberLeave({ team, meId, onClose }: Omit<LeaveTeamDialogProps, 'vaultIds'>) {
  const { t } = useTranslation('account')
  const { submit, isBusy, error } = useSubmit(true, async () => {
    // Leaving is the ordinary removal of a member, made with this account's own id.
    await invoke('teams.removeMember', { teamId: team.id, userId: meId, mode: 'convert' })
    toast({ title: t('teams.left', { team: team.name }), variant: 'success' })
    refreshTeams()
    onClose()
  })
  return (
    <ConfirmDialog
      open
      destructive
      title={t('teams.leaveTitle', { team: team.name })}
      description={t('teams.leaveBody')}
      confirmLabel={t('teams.leave')}
      busy={isBusy}
      onConfirm={submit}
      onCancel={onClose}
    >
      {error && <ErrorText>{error}</ErrorText>}
    </ConfirmDialog>
  )
}

/**
 * Sends nothing itself. Confirming only makes LeaveTeamDialog switch to DeleteTeamDialog, where
 * the name still has to be typed.
 */
function AloneLeave({ team, onClose, onDelete }: { team: TeamView; onClose: () => void; onDelete: () => void }) {
  const { t } = useTranslation('account')
  return (
    <ConfirmDialog
      open
      destructive
      title={t('teams.leaveOwnerTitle', { team: team.name })}
      description={t('teams.leaveAloneBody', { team: team.name })}
      confirmLabel={t('teams.deleteTeam')}
      onConfirm={onDelete}
      onCancel={onClose}
    />
  )
}

/** The owner cannot leave until somebody has taken over the team. */
function OwnerLeave({ team, onClose }: { team: TeamView; onClose: () => void }) {
  const { t } = useTranslation('account')
  const id = useId()
  const candidates = useCandidates(team)
  // Finds nothing for the empty initial value or for a pending owner who is no longer a member,
  // and validate turns both into the "required" error.
  const candidate = (id: string) => candidates.find(({ value }) => value === id)
  // Starts from a pending offer if there is one, so the owner can repeat it to the same member,
  // this time asking to leave.
  const form = useForm({
    values: { newOwnerId: team.pendingOwnerId ?? '' },
    validate: ({ newOwnerId }) =>
      errorTexts({ newOwnerId: errorIf(!candidate(newOwnerId), 'forms:errors.newOwnerRequired') }),
    async submit() {
      // The variable is declared further down, which works because submit runs only after the
      // render has finished. The check also narrows the type for the lines below.
      if (!chosen) return
      const { value: toUserId, label: name, isVerified } = chosen
      // Thrown before the request, so no offer goes to a member whose key is not verified. The
      // same sentence is shown as a hint further down, which is why that hint disappears while the
      // form has an error.
      if (!isVerified) throw new Error(t('teams.transferNeedsVerified', { name }))
      await invoke('teams.transfer', { teamId: team.id, toUserId, leaveAfterTransfer: true })
      toast({ title: t('teams.leaveAsked', { name, team: team.name }), variant: 'success' })
      refreshTeams()
      onClose()
    },
  })
  const chosen = candidate(form.values.newOwnerId)
  return (
    <FormDialog
      open
      onOpenChange={onClose}
      title={t('teams.leaveOwnerTitle', { team: team.name })}
      description={t('teams.leaveOwnerBody')}
      submitLabel={t('teams.leaveAsk')}
      {...form.dialog}
    >
      <Field
        htmlFor={id}
        label={t('teams.leaveNewOwner')}
        help="teams.leaveNewOwner"
        required
        {...form.check('newOwnerId')}
      >
        <Select id={id} placeholder={t('teams.leaveNewOwner')} options={candidates} {...form.bind('newOwnerId')} />
      </Field>
      {chosen && <p>{t('teams.leaveStayOwner', { name: chosen.label })}</p>}
      {chosen && !chosen.isVerified && !form.error && (
        <HelpText>{t('teams.transferNeedsVerified', { name: chosen.label })}</HelpText>
      )}
    </FormDialog>
  )
}
