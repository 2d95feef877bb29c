/*
 * Renders a switch per vault and stores each change through `logs.setVaultLogging`. Switching on
 * is written at once, while switching off first puts the vault into `toDisable`, which opens the
 * dialog whose confirmation runs the same write. The switches take their value from the vault
 * query, so a change shows once the invalidated queries have been fetched again.
 */
import { useQueryClient } from '@tanstack/react-query'
import { useState } from 'react'
import { useTranslation } from 'react-i18next'
import type { Vault } from '#core-model/records/entities'
import { isSharedVault } from '#core-model/records/approvals'
import { invoke } from '../bridge.ts'
import { EmptyState } from '../kit/display/EmptyState.tsx'
import { SwitchRow } from '../kit/forms/SwitchRow.tsx'
import { useSubmit } from '../kit/forms/submit.ts'
import { ConfirmDialog } from '../kit/layers/ConfirmDialog.tsx'
import { attempt } from '../kit/layers/toast.ts'
import { useVaults } from '../state/entities.ts'
import { queryKeys } from '../state/queries.ts'

/** A switch for each vault that turns session logs on or off. */
export function VaultLoggingRows() {
  const { t } = useTranslation('logs')
  const client = useQueryClient()
  const { data: vaults } = useVaults()
  // The vault whose switch-off awaits confirmation. Undefined keeps the dialog closed.
  const [toDisable, askToDisable] = useState<Vault>()

  const setLogging = (vaultId: string, enabled: boolean) =>
    attempt(async () => {
      // If this rejects, the steps below are skipped: the dialog stays open and nothing is fetched
      // again.
      await invoke('logs.setVaultLogging', { vaultId, enabled })
      askToDisable(undefined)
      // Query keys match by prefix, so `['logs.list']` also covers log lists with further key
      // parts.
      await Promise.all([queryKeys.vaults, ['logs.list']].map((queryKey) => client.invalidateQueries({ queryKey })))
    })
  const disabling = useSubmit(toDisable !== undefined, () => setLogging(toDisable!.id, false))

  // While the vaults load, `vaults` is undefined and no row appears. Only a loaded, empty list
  // gets the empty state.
  if (vaults?.length === 0) return <EmptyState title={t('vaultLogging.none')} />
  return (
    <>
      {vaults?.map((vault) => (
        <SwitchRow
          key={vault.id}
          label={t('vaultLogging.enableFor', { name: vault.name })}
          help="settings.logging.vault"
          value={vault.loggingEnabled}
          disabled={vault.permission !== 'owner'}
          description={vault.permission !== 'owner' && t('vaultLogging.ownerOnly')}
          onValueChange={(isOn) => (isOn ? void setLogging(vault.id, true) : askToDisable(vault))}
        />
      ))}
      <ConfirmDialog
        open={toDisable !== undefined}
        destructive
        busy={disabling.isBusy}
        title={t('vaultLogging.disableTitle')}
        description={
          toDisable &&
          t(isSharedVault(toDisable) ? 'vaultLogging.disableShared' : 'vaultLogging.disableDescription', {
            name: toDisable.name,
          })
        }
        confirmLabel={t('vaultLogging.disable')}
        onCancel={() => askToDisable(undefined)}
        onConfirm={disabling.submit}
      />
    </>
  )
}
