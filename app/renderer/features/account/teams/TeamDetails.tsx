/*
 * Renders the page of one team and picks its layout by the version of the team's trust view.
 * Version 3 gets the personal opt-in and a set of tabs, with the overview as the first tab;
 * anything else gets two requirement switches above the same overview. The overview stacks trust
 * notices, gates, members and vaults, and ends with the owner's settings or, for others with the
 * right to it, the audit export. Changes go to the server or to the local settings, and the
 * display follows from the refreshed data, not from local copies.
 */
import { type ReactNode, useMemo, useState } from 'react'
import { useTranslation } from 'react-i18next'
import type { TeamView } from '#contract/api/teams'
import type { TeamTrustView } from '#core-model/account/team-views'
import { invoke } from '../../../bridge.ts'
import { Button } from '../../../kit/controls/Button.tsx'
import { Tabs } from '../../../kit/controls/Tabs.tsx'
import { Badge } from '../../../kit/display/Badge.tsx'
import { ErrorText } from '../../../kit/display/ErrorText.tsx'
import { HelpText } from '../../../kit/display/HelpText.tsx'
import { SectionHeader } from '../../../kit/display/SectionHeader.tsx'
import { SettingsGroup } from '../../../kit/forms/SettingsGroup.tsx'
import { useSubmit } from '../../../kit/forms/submit.ts'
import { SwitchRow } from '../../../kit/forms/SwitchRow.tsx'
import { detailTitleClass } from '../../../kit/styles.ts'
import { queryClient, TEAMS_KEY } from '../../../state/queries.ts'
import { currentSettings, patchSettings, useSetting } from '../../../state/settings.ts'
import { ActionWithHelp } from './ActionWithHelp.tsx'
import { TeamPoliciesTab } from './admin/TeamPoliciesTab.tsx'
import { TeamProposalsTab } from './admin/TeamProposalsTab.tsx'
import { TeamReportsTab } from './admin/TeamReportsTab.tsx'
import { TeamRolesTab } from './admin/TeamRolesTab.tsx'
import { AuditExportDialog } from './AuditLog.tsx'
import { OwnerSettings } from './OwnerSettings.tsx'
import { LeaveTeamDialog } from './ownership/LeaveTeamDialog.tsx'
import { useProposals, refreshTeams } from './team-queries.ts'
import { type TeamProps, mayChange } from './team.ts'
import { TeamMembers } from './TeamMembers.tsx'
import { OwnerBadge, TeamSummary } from './TeamSummary.tsx'
import { TeamGates } from './trust/TeamGates.tsx'
import { TeamTrustNotice } from './trust/TeamTrustNotice.tsx'
import { TeamVaults } from './vaults/TeamVaults.tsx'

interface TeamDetailsProps extends TeamProps {
  /** Shown below a list of teams, which already tells the team's size. */
  isListed: boolean
}

export function TeamDetails({ isListed, ...given }: TeamDetailsProps) {
  const { vaults, meId, view } = given
  // Taken out of the view so that the memo below depends on the names alone. A new view object
  // with the same formerNames array then does not produce a new team object.
  const formerNames = view?.formerNames
  // Whoever has left still stands in reports and remarks.
  const team = useMemo(() => ({ ...given.team, formerNames }), [given.team, formerNames])
  // The extended team has to come after the spread, or the overview would get the given team
  // without the former names.
  const props = { ...given, team }
  // False as well while the view is undefined, so a team whose view is not there gets the switches
  // and no tabs.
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

/**
 * Needs a defined view, which the version check in TeamDetails ensures. The overview arrives as a
 * ready element, so this component need not know the vaults or the account's id.
 */
function PolicyTabs({ team, view, overview }: { team: TeamProps['team']; view: TeamTrustView; overview: ReactNode }) {
  const { t } = useTranslation('teamPolicy')
  const [chosen, choose] = useState('overview')
  // Undefined until the proposals have loaded. The badge tests it with Boolean, because React
  // would render a bare 0 as text next to the label.
  const asked = useProposals(team.id, view.mine).data?.length
  // Either condition is enough. A view without myPerms gives undefined here, which counts as no.
  const maySeeReports = view.mine || view.myPerms?.includes('reports.view')
  // Tabs that the account may not use are left out of the array instead of being disabled, so the
  // array also tells which values are valid. The check below relies on that.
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
  // The fallback is not written back to the state. If somebody on 'reports' loses the right, they
  // see the overview, and once the right returns, so does the reports tab.
  return <Tabs aria-label={team.name} items={items} value={shown} onValueChange={choose} />
}

/**
 * Takes meId as a plain string. TeamDetails leaves the button out while the id is null, since the
 * dialog needs to know who is leaving.
 */
function LeaveButton({ team, meId, vaults }: { meId: string } & Pick<TeamProps, 'team' | 'vaults'>) {
  const { t } = useTranslation('account')
  const [isLeaving, setLeaving] = useState(false)
  // Leaving depends on who owns the team, so its current state is fetched first.
  const { submit, isBusy } = useSubmit(true, async () => {
    // Awaited, so the dialog is not mounted until the refetch has ended. The button shows as busy
    // meanwhile.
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

/**
 * Serves both layouts, so a section added here appears in the overview tab as well as below the
 * switches. Ownership is worked out once and decides which of the last two sections is shown,
 * never both.
 */
function TeamOverview({ team, vaults, meId, view }: TeamProps) {
  const isOwner = team.ownerId === meId
  // Owners find the log in their settings.
  const mayExportAudit = !isOwner && mayChange(view, isOwner, 'audit.export')
  return (
    <div className="flex flex-col gap-5">
      <TeamTrustNotice team={team} view={view} vaults={vaults} />
      <TeamGates team={team} view={view} vaults={vaults} />
      <TeamMembers team={team} meId={meId} view={view} />
      <TeamVaults team={team} vaults={vaults} isOwner={isOwner} view={view} />
      {mayExportAudit && <AuditExport team={team} />}
      {isOwner && <OwnerSettings team={team} vaults={vaults} view={view} />}
    </div>
  )
}

function AuditExport({ team }: Pick<TeamProps, 'team'>) {
  const { t } = useTranslation('account')
  // The dialog is mounted only while this is true, so each opening starts with fresh state.
  const [isOpen, setOpen] = useState(false)
  return (
    <>
      <SectionHeader
        title={t('audit.title')}
        action={
          <Button size="sm" onClick={() => setOpen(true)}>
            {t('auditExport.open')}
          </Button>
        }
      />
      {isOpen && <AuditExportDialog team={team} onClose={() => setOpen(false)} />}
    </>
  )
}

interface TeamSwitchesProps {
  team: TeamView
  isOwner: boolean
}

/** Requirements for members of a team without signed policies. */
function TeamSwitches(props: TeamSwitchesProps) {
  // Everybody sees both switches, but only the owner can move them. Others get a line below that
  // explains why.
  const { t } = useTranslation('teamPolicy')
  return (
    <div className="flex flex-col gap-2">
      <SettingsGroup>
        <TeamSwitch name="require2fa" {...props} />
        <TeamSwitch name="recordSessions" {...props} />
      </SettingsGroup>
      {!props.isOwner && <HelpText>{t('governance.readOnly')}</HelpText>}
    </div>
  )
}

/**
 * The name does four jobs: it picks the label, the help entry, the field of the team that is read
 * and the field that is sent. Another switch therefore needs all four under the same name.
 */
function TeamSwitch({ name, team, isOwner }: TeamSwitchesProps & { name: 'require2fa' | 'recordSessions' }) {
  const { t } = useTranslation('account')
  const { submit, error } = useSubmit(true, async (isOn: boolean) => {
    // Sends just the field that changed. Turning on require2fa sends the teamId and require2fa:
    // true, and says nothing about recordSessions.
    await invoke('teams.update', { teamId: team.id, [name]: isOn })
    // The switch shows the team's field and has no state of its own, so it needs refreshed teams
    // to show the new position. After a failed update this is skipped and the error appears below
    // the row.
    refreshTeams()
  })
  return (
    <div>
      <SwitchRow
        label={t(`teams.${name}`)}
        help={`teams.${name}`}
        disabled={!isOwner}
        value={team[name] === true}
        onValueChange={submit}
      />
      {error && (
        <ErrorText small className="px-3 pb-2">
          {error}
        </ErrorText>
      )}
    </div>
  )
}

/** Applies a team's policies to the person's own records on this device as well. */
function PersonalOptIn({ team }: { team: TeamView }) {
  const { t } = useTranslation('teamPolicy')
  // Follows the setting, so the switch also moves when the setting is changed elsewhere in the
  // app.
  const isOn = useSetting('policy.personalOptIn').includes(team.id)
  const { submit, error } = useSubmit(true, async (isWanted: boolean) => {
    // The current list is read here and not taken from the render, so a change to another team's
    // opt-in made in between is kept. Removing the id before adding it prevents duplicates.
    const others = currentSettings()['policy.personalOptIn'].filter((id) => id !== team.id)
    await patchSettings({ 'policy.personalOptIn': isWanted ? [...others, team.id] : others })
    // The policy queries are marked stale only once the setting is saved. A failed save skips this
    // and shows its error below the switch.
    void queryClient.invalidateQueries({ queryKey: ['teams', 'policy'] })
  })
  return (
    <>
      <SettingsGroup>
        <SwitchRow
          label={t('optIn.label', { team: team.name })}
          help="teamAdmin.personalOptIn"
          value={isOn}
          onValueChange={submit}
        />
      </SettingsGroup>
      {error && <ErrorText>{error}</ErrorText>}
    </>
  )
}
