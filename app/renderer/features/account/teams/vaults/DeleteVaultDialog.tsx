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

/** Others than the owner may ask for it, too, where the owner allows that. */
export function mayDeleteVault(isOwner: boolean, view: TeamTrustView | undefined): boolean {
  if (isOwner) return true
  const isPermitted = view?.version === 3 && view.myPerms?.includes('vaults.delete')
  return isPermitted === true && view?.governance?.adminsMayDeleteVaults === true
}

interface DeleteVaultDialogProps {
  team: TeamView
  vault: Vault
  isOwner: boolean
  /** The vault stays until the owner has approved. */
  onProposed: () => void
  onClose: () => void
}

export function DeleteVaultDialog({ team, vault, isOwner, onProposed, onClose }: DeleteVaultDialogProps) {
  const { t } = useTranslation('teamPolicy')
  const stepUp = useStepUp()
  const { submit, isBusy, error } = useSubmit(true, async () => {
    const { proposed } = await explained(stepUp.run(() => invoke('teams.vaults.delete', { vaultId: vault.id })))
    // Either way the team's lists have changed, that of its proposals among them.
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
