/*
 * Chooses what leaving a team means for the current user. A member confirms and is removed, an
 * owner with other members gets the form for naming a successor, and an owner who is alone is
 * offered deletion instead. Just the member's path calls the server from here; the others pass on
 * to further components.
 */
import { useState } from 'react'
import { useTranslation } from 'react-i18next'
import type { TeamView } from '#contract/api/teams'
import { invoke } from '../../../bridge.ts'
import { ErrorText } from '../../../kit/display/ErrorText.tsx'
import { useSubmit } from '../../../kit/forms/submit.ts'
import { ConfirmDialog } from '../../../kit/layers/ConfirmDialog.tsx'
import { toast } from '../../../kit/layers/toast.ts'
import { refreshTeams } from '../teams/trust-queries.ts'
import { explained } from '../teams/refusals.ts'
import { DeleteTeamDialog } from './DeleteTeamDialog.tsx'
import { OwnerLeave } from './OwnerLeave.tsx'

interface LeaveTeamDialogProps {
  team: TeamView
  meId: string
  vaultIds: readonly string[]
  onClose: () => void
}

/** The owner has to hand the team over first; other members just leave. */
export function LeaveTeamDialog({ team, meId, vaultIds, onClose }: LeaveTeamDialogProps) {
  const [isDeleting, setDeleting] = useState(false)
  // Tested before the roles, so that confirming in AloneLeave replaces that dialog with the one
  // for deletion.
  if (isDeleting) return <DeleteTeamDialog team={team} vaultIds={vaultIds} onClose={onClose} />
  if (team.ownerId !== meId) return <MemberLeave team={team} meId={meId} onClose={onClose} />
  // One member with a different id is enough for a handover. If the owner is the sole entry, there
  // is nobody to hand the team to and the last case applies.
  if (team.members.some(({ userId }) => userId !== meId)) return <OwnerLeave team={team} onClose={onClose} />
  return <AloneLeave team={team} onClose={onClose} onDelete={() => setDeleting(true)} />
}

/**
 * Leaving is done by removing oneself, which is why the user's own id is needed here.
 */
function MemberLeave({ team, meId, onClose }: Omit<LeaveTeamDialogProps, 'vaultIds'>) {
  const { t } = useTranslation('account')
  const { submit, isBusy, error } = useSubmit(true, async () => {
    // A refusal throws at this point, so the success toast, the refresh and the closing do not
    // run, and the dialog stays open with the error.
    await explained(invoke('teams.removeMember', { teamId: team.id, userId: meId, mode: 'convert' }))
    toast({ title: t('teams.left', { team: team.name }), variant: 'success' })
    // The team list is stale once the user has left, so it is refreshed before the dialog closes.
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
 * Confirming sends no request. It calls onDelete, which makes the parent switch to the deletion
 * dialog.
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
