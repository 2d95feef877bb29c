import { invoke } from '../../../../bridge.ts'
import { i18n } from '../../../../i18n/i18n.ts'
import { attempt, toast } from '../../../../kit/layers/toast.ts'
import { explained } from '../refusals.ts'
import { refreshTeams } from '../trust-queries.ts'

/** Rotates the key of each vault that a member has lost access to. If one fails, it stays marked. */
export async function rotateDueVaults(teamId: string): Promise<void> {
  const vaults = await invoke('vaults.list')
  const due = vaults.filter((vault) => vault.teamId === teamId && vault.rotationRequired && vault.permission !== 'view')
  let rotated = 0
  for (const { id: vaultId } of due) if (await attempt(() => explained(invoke('teams.rotate', { vaultId })))) rotated++
  if (rotated > 0) toast({ title: i18n.t('account:teams.rotated'), variant: 'success' })
  refreshTeams()
}
