/*
 * Renders the settings shown to a team's owner: the security upgrade, the digest frequency, SAML,
 * the transfer of ownership, the audit log and the deletion of the team. One piece of state names
 * the open dialog, so the upgrade and delete dialogs can never be open together, and both close
 * through the same callback. The digest row keeps to itself: it reads its value through a query
 * and stores the answer to a change under the same key, so the new frequency shows without another
 * fetch.
 */
import { useQuery, useQueryClient } from '@tanstack/react-query'
import { useState } from 'react'
import { useTranslation } from 'react-i18next'
import type { DigestFrequency, TeamView } from '#contract/api/teams'
import { invoke } from '../../../bridge.ts'
import { DATE_AND_TIME, formatDate } from '../../../format/dates.ts'
import { Button } from '../../../kit/controls/Button.tsx'
import { Select } from '../../../kit/controls/Select.tsx'
import { Group } from '../../../kit/forms/Group.tsx'
import { RowText } from '../../../kit/forms/RowText.tsx'
import { useSubmit } from '../../../kit/forms/submit.ts'
import { helpScope } from '../../../kit/help/help-scope.ts'
import { attempt } from '../../../kit/layers/toast.ts'
import { rowClass, choiceRowClass } from '../../../kit/styles.ts'
import { MissingKitNotice } from '../security/MissingKitNotice.tsx'
import { ActionWithHelp } from './ActionWithHelp.tsx'
import { UpgradeDialog } from './admin/UpgradeDialog.tsx'
import { AuditLog } from './AuditLog.tsx'
import { DeleteTeamDialog } from './ownership/DeleteTeamDialog.tsx'
import { TransferOwnership } from './ownership/TransferOwnership.tsx'
import { useServerMail } from './team-queries.ts'
import type { TeamProps } from './team.ts'
import { TeamSamlSettings } from './TeamSamlSettings.tsx'

/**
 * Does not check ownership itself. TeamOverview renders it only when the team's ownerId equals
 * this account's id, and any other caller has to do the same.
 */
export function OwnerSettings({ team, vaults, view }: Omit<TeamProps, 'meId'>) {
  const { t } = useTranslation(['account', 'teamPolicy'])
  const [dialog, setDialog] = useState<'upgrade' | 'delete'>()
  const close = () => setDialog(undefined)
  return (
    <>
      <MissingKitNotice>{t('recovery.ownerHint')}</MissingKitNotice>
      <Group title={t('teams.ownerTitle')}>
        {view?.secured && view.version !== 3 && (
          <div className={rowClass}>
            <p className="min-w-60 flex-1 text-sm text-muted">{t('teamPolicy:upgrade.openHint')}</p>
            <Button size="sm" onClick={() => setDialog('upgrade')}>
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

/** The owner's row: how often the server mails a summary of what happened in the team's vaults. */
function DigestSelector({ team: { id: teamId } }: { team: TeamView }) {
  const { t } = useTranslation('account')
  const client = useQueryClient()
  // Shared by the read and the write below. The team id is part of the key, so the digest of one
  // team never shows up in the row of another.
  const queryKey = ['teams', 'digest', teamId]
  const { data: digest } = useQuery({ queryKey, queryFn: () => invoke('teams.digest.get', { teamId }) })
  // Without server mail the picker is disabled and the description says so, even if an earlier
  // digest left a lastSentAt.
  const hasMail = useServerMail()
  // The cache is written only after the call has resolved. If the call rejects, setQueryData is
  // not reached and the picker goes on showing the frequency it had.
  const { submit, isBusy } = useSubmit(true, (frequency: DigestFrequency) =>
    attempt(async () => {
      client.setQueryData(queryKey, await invoke('teams.digest.set', { teamId, frequency }))
    }),
  )
  return (
    <div {...helpScope} className={choiceRowClass}>
      <RowText
        label={t('teams.digest')}
        help="teams.digest"
        description={
          hasMail && digest?.lastSentAt
            ? t('teams.digestLastSent', { date: formatDate(digest.lastSentAt, DATE_AND_TIME) })
            : t(hasMail ? 'teams.digestHint' : 'teams.digestNoMail')
        }
      />
      <Select
        className="w-40"
        aria-label={t('teams.digest')}
        disabled={!digest || isBusy || !hasMail}
        options={[
          { value: 'off', label: t('teams.digestOff') },
          { value: 'daily', label: t('teams.digestDaily') },
          { value: 'weekly', label: t('teams.digestWeekly') },
        ]}
        value={digest?.frequency ?? ''}
        onValueChange={(frequency) => submit(frequency as DigestFrequency)}
      />
    </div>
  )
}
