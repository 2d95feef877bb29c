/*
 * Decides who may delete a team's vault and asks for confirmation before doing it. The dialog
 * sends the request through the step-up helper, whose own dialog is rendered beside it, and the
 * answer tells whether the vault was deleted or a proposal now waits for the owner. Either way the
 * cached lists are marked as outdated and the dialog closes.
 */
import { useTranslation } from 'react-i18next'
import type { TeamView } from '#contract/api/teams'
import type { TeamTrustView } from '#core-model/account/team-views'
import type { Vault } from '#core-model/records/entities'
import { invoke } from '../../../../bridge.ts'
import { ErrorText } from '../../../../kit/display/ErrorText.tsx'
import { useSubmit } from '../../../../kit/forms/submit.ts'
import { ConfirmDialog } from '../../../../kit/layers/ConfirmDialog.tsx'
import { queryClient, queryKeys } from '../../../../state/queries.ts'
import { useStepUp } from '../step-up.tsx'
import { nameOf } from '../member-name.ts'
import { explained } from '../refusals.ts'

/** Members other than the owner may do this if the owner allows it. */
export function mayDeleteVault(isOwner: boolean, view: TeamTrustView | undefined): boolean {
  // The owner needs no trust view, so this holds even while the view is undefined.
  if (isOwner) return true
  // Anyone else needs both the permission in their own list and the team's setting below, and a
  // view of version 3.
  const isPermitted = view?.version === 3 && view.myPerms?.includes('vaults.delete')
  // The comparisons with `true` turn an undefined view or setting into a plain false.
  return isPermitted === true && view?.governance?.adminsMayDeleteVaults === true
}

interface DeleteVaultDialogProps {
  team: TeamView
  vault: Vault
  /**
   * Chooses the description only; the right to delete is not checked in this dialog.
   */
  isOwner: boolean
  /** Called when the deletion waits for the owner's approval. */
  onProposed: () => void
  onClose: () => void
}

export function DeleteVaultDialog({ team, vault, isOwner, onProposed, onClose }: DeleteVaultDialogProps) {
  const { t } = useTranslation('teamPolicy')
  const stepUp = useStepUp()
  const { submit, isBusy, error } = useSubmit(true, async () => {
    // `run` takes a function, not a promise, so the request does not start before the helper calls
    // it. If it fails, the lines below are skipped and the dialog stays open with the error.
    const { proposed } = await explained(stepUp.run(() => invoke('teams.vaults.delete', { vaultId: vault.id })))
    // In both cases the team's lists have changed, including its proposals.
    for (const queryKey of [['teams'], queryKeys.vaults]) void queryClient.invalidateQueries({ queryKey })
    if (proposed) onProposed()
    onClose()
  })
  return (
    <>
      <ConfirmDialog
        open
        destructive
        title={t('vaultDelete.title', { name: vault.name })}
        description={
          isOwner ? t('vaultDelete.bodyOwner') : t('vaultDelete.bodySigner', { owner: nameOf(team, team.ownerId) })
        }
        confirmLabel={t('vaultDelete.confirm')}
        busy={isBusy}
        onConfirm={submit}
        onCancel={() => !isBusy && onClose()}
      >
        {error && <ErrorText>{error}</ErrorText>}
      </ConfirmDialog>
      {stepUp.dialog}
    </>
  )
}
