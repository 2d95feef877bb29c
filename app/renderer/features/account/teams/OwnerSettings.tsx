import { useState } from 'react'
import { useTranslation } from 'react-i18next'
import { Button } from '../../../kit/controls/Button.tsx'
import { SectionHeader } from '../../../kit/display/SectionHeader.tsx'
import { UpgradeDialog } from '../admin/UpgradeDialog.tsx'
import { AuditLog } from '../oversight/AuditLog.tsx'
import { DigestSelector } from '../oversight/DigestSelector.tsx'
import { TeamSamlSettings } from '../oversight/TeamSamlSettings.tsx'
import { DeleteTeamDialog } from '../ownership/DeleteTeamDialog.tsx'
import { TransferOwnership } from '../ownership/TransferOwnership.tsx'
import { ActionWithHelp } from './ActionWithHelp.tsx'
import type { TeamProps } from './team-props.ts'

export function OwnerSettings({ team, vaults, view }: Omit<TeamProps, 'meId'>) {
  const { t } = useTranslation(['account', 'teamPolicy'])
  const [dialog, setDialog] = useState<'upgrade' | 'delete'>()
  const close = () => setDialog(undefined)
  return (
    <section className="flex flex-col gap-3">
      <SectionHeader title={t('teams.ownerTitle')} />
      {view?.secured && view.version !== 3 && (
        <div className="flex flex-wrap items-center gap-x-4 gap-y-2">
          <p className="min-w-60 flex-1 text-sm text-muted">{t('teamPolicy:upgrade.openHint')}</p>
          <Button variant="primary" onClick={() => setDialog('upgrade')}>
            {t('teamPolicy:upgrade.open')}
          </Button>
        </div>
      )}
      <DigestSelector team={team} />
      <TeamSamlSettings team={team} />
      <TransferOwnership team={team} />
      <AuditLog team={team} />
      <ActionWithHelp help="teams.delete" variant="caution" onClick={() => setDialog('delete')}>
        {t('teams.deleteTeam')}
      </ActionWithHelp>
      {dialog === 'upgrade' && <UpgradeDialog team={team} onClose={close} />}
      {dialog === 'delete' && <DeleteTeamDialog team={team} vaultIds={vaults.map(({ id }) => id)} onClose={close} />}
    </section>
  )
}
