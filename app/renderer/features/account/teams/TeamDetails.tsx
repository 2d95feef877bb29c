import { type ReactNode, useState } from 'react'
import { useTranslation } from 'react-i18next'
import type { TeamTrustView } from '#core-model/account/team-views'
import { ActionWithHelp } from './ActionWithHelp.tsx'
import { Tabs } from '../../../kit/controls/Tabs.tsx'
import { Badge } from '../../../kit/display/Badge.tsx'
import { useSubmit } from '../../../kit/forms/submit.ts'
import { detailTitleClass } from '../../../kit/styles.ts'
import { queryClient, TEAMS_KEY } from '../../../state/queries.ts'
import { TeamPoliciesTab } from '../admin/TeamPoliciesTab.tsx'
import { TeamProposalsTab } from '../admin/TeamProposalsTab.tsx'
import { TeamReportsTab } from '../admin/TeamReportsTab.tsx'
import { TeamRolesTab } from '../admin/TeamRolesTab.tsx'
import { LeaveTeamDialog } from '../ownership/LeaveTeamDialog.tsx'
import type { TeamProps } from './team-props.ts'
import { PersonalOptIn } from './PersonalOptIn.tsx'
import { TeamOverview } from './TeamOverview.tsx'
import { OwnerBadge, TeamSummary } from './TeamSummary.tsx'
import { TeamSwitches } from './TeamSwitches.tsx'
import { useProposals } from './trust-queries.ts'

interface TeamDetailsProps extends TeamProps {
  /** Shown below a list of teams, which already tells the team's size. */
  isListed: boolean
}

export function TeamDetails({ isListed, ...props }: TeamDetailsProps) {
  const { team, vaults, meId, view } = props
  const isSignedWithPolicies = view?.version === 3
  return (
    <section className="flex flex-col gap-4">
      <div className="flex flex-wrap items-center gap-x-4 gap-y-2">
        <div className="min-w-60 flex-1">
          <div className="flex items-center gap-2">
            <h2 className={detailTitleClass}>{team.name}</h2>
            {!isListed && team.ownerId === meId && <OwnerBadge />}
          </div>
          {!isListed && (
            <p className="text-sm text-muted">
              <TeamSummary team={team} vaultCount={vaults.length} />
            </p>
          )}
        </div>
        {meId !== null && <LeaveButton team={team} meId={meId} vaults={vaults} />}
      </div>
      {isSignedWithPolicies ? (
        <>
          <PersonalOptIn team={team} />
          <PolicyTabs team={team} view={view} overview={<TeamOverview {...props} />} />
        </>
      ) : (
        <>
          <TeamSwitches team={team} isOwner={team.ownerId === meId} />
          <TeamOverview {...props} />
        </>
      )}
    </section>
  )
}

function PolicyTabs({ team, view, overview }: { team: TeamProps['team']; view: TeamTrustView; overview: ReactNode }) {
  const { t } = useTranslation('teamPolicy')
  const [chosen, choose] = useState('overview')
  const asked = useProposals(team.id, view.mine).data?.length
  const maySeeReports = view.mine || view.myPerms?.includes('reports.view')
  const items = [
    { value: 'overview', label: t('tabs.overview'), content: overview },
    { value: 'policies', label: t('tabs.policies'), content: <TeamPoliciesTab team={team} view={view} /> },
    { value: 'roles', label: t('tabs.roles'), content: <TeamRolesTab team={team} view={view} /> },
    ...(view.mine
      ? [
          {
            value: 'proposals',
            label: (
              <>
                {t('tabs.proposals')}
                {Boolean(asked) && <Badge tone="warning">{asked}</Badge>}
              </>
            ),
            content: <TeamProposalsTab team={team} />,
          },
        ]
      : []),
    ...(maySeeReports ? [{ value: 'reports', label: t('tabs.reports'), content: <TeamReportsTab team={team} /> }] : []),
  ]
  // The right to see the chosen tab may have been revoked from another device.
  const shown = items.some(({ value }) => value === chosen) ? chosen : 'overview'
  return <Tabs aria-label={team.name} items={items} value={shown} onValueChange={choose} />
}

function LeaveButton({ team, meId, vaults }: { meId: string } & Pick<TeamProps, 'team' | 'vaults'>) {
  const { t } = useTranslation('account')
  const [isLeaving, setLeaving] = useState(false)
  // Leaving depends on who owns the team, so its current state is fetched first.
  const { submit, isBusy } = useSubmit(true, async () => {
    await queryClient.refetchQueries({ queryKey: TEAMS_KEY })
    setLeaving(true)
  })
  return (
    <>
      <ActionWithHelp help="teams.leave" busy={isBusy} onClick={submit}>
        {t('teams.leave')}
      </ActionWithHelp>
      {isLeaving && (
        <LeaveTeamDialog
          team={team}
          meId={meId}
          vaultIds={vaults.map(({ id }) => id)}
          onClose={() => setLeaving(false)}
        />
      )}
    </>
  )
}
