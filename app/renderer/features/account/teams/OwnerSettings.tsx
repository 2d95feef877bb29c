import { useState } from 'react'
import { useTranslation } from 'react-i18next'
import { Button } from '../../../kit/controls/Button.tsx'
import { Group } from '../../../kit/forms/Group.tsx'
import { rowClass } from '../../../kit/styles.ts'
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
    <>
      <Group title={t('teams.ownerTitle')}>
        {view?.secured && view.version !== 3 && (
          <div className={rowClass}>
            <p className="min-w-60 flex-1 text-sm text-muted">{t('teamPolicy:upgrade.openHint')}</p>
            <Button variant="primary" size="sm" onClick={() => setDialog('upgrade')}>
              {t('teamPolicy:upgrade.open')}
            </Button>
          </div>
        )}
        <DigestSelector team={team} />
        <TeamSamlSettings team={team} />
        <TransferOwnership team={team} />
        <AuditLog team={team} />
        <div className={rowClass}>
          <ActionWithHelp help="teams.delete" variant="caution" size="sm" onClick={() => setDialog('delete')}>
            {t('teams.deleteTeam')}
          </ActionWithHelp>
        </div>
      </Group>
      {dialog === 'upgrade' && <UpgradeDialog team={team} onClose={close} />}
      {dialog === 'delete' && <DeleteTeamDialog team={team} vaultIds={vaults.map(({ id }) => id)} onClose={close} />}
    </>
  )
}
