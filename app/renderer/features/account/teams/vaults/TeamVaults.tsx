import { useState } from 'react'
import { useTranslation } from 'react-i18next'
import { Button } from '../../../../kit/controls/Button.tsx'
import { SectionHeader } from '../../../../kit/display/SectionHeader.tsx'
import { mayChange } from '../rights.ts'
import type { TeamProps } from '../team-props.ts'
import { NewTeamVaultDialog } from './NewTeamVaultDialog.tsx'
import { VaultMembers } from './VaultMembers.tsx'

export function TeamVaults({ team, vaults, isOwner, view }: Omit<TeamProps, 'meId'> & { isOwner: boolean }) {
  const { t } = useTranslation('account')
  const [isCreating, setCreating] = useState(false)
  const isOffered = view?.state === 'pending' || Boolean(view?.pendingVaults.length)
  return (
    <section className="flex flex-col gap-2">
      <SectionHeader
        title={t('teams.vaults')}
        action={
          mayChange(view, isOwner, 'vaults.create') && (
            <Button size="sm" onClick={() => setCreating(true)}>
              {t('teams.createVault')}
            </Button>
          )
        }
      />
      {vaults.length === 0 && (
        <p className="text-muted">
          {t(isOffered ? 'teams.vaultsOffered' : isOwner ? 'teams.noVaults' : 'teams.noVaultsShared')}
        </p>
      )}
      {vaults.map((vault) => (
        <VaultMembers key={vault.id} team={team} vault={vault} isOwner={isOwner} view={view} />
      ))}
      {isCreating && <NewTeamVaultDialog teams={[team]} onClose={() => setCreating(false)} />}
    </section>
  )
}
