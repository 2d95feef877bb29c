/*
 * Renders a picker for one member's role and sends the choice with `teams.setRole`. The options
 * are two fixed roles followed by the team's own roles from the trust view, and a picked value is
 * either a fixed name or a role id. `useSubmit` holds the busy state and the error, and the team
 * is refreshed after success and refusal alike.
 */
import { useTranslation } from 'react-i18next'
import { isSigningRole } from '#core-model/account/team-permissions'
import type { TeamTrustView } from '#core-model/account/team-views'
import type { TeamView } from '#contract/api/teams'
import { invoke } from '../../../bridge.ts'
import { Select } from '../../../kit/controls/Select.tsx'
import { ErrorText } from '../../../kit/display/ErrorText.tsx'
import { helpScopeOf } from '../../../kit/help/help-scope.ts'
import { useSubmit } from '../../../kit/forms/submit.ts'
import { refreshTeams } from '../teams/trust-queries.ts'
import { nameOf } from '../teams/member-name.ts'
import { explained } from '../teams/refusals.ts'

/** Lets the owner change a member's role. The help for it is in the heading of the members. */
export function MemberRole({
  team,
  view,
  userId,
}: {
  team: TeamView
  view: TeamTrustView | undefined
  userId: string
}) {
  const { t } = useTranslation('teamPolicy')
  // A value other than "admin" or "member" is the id of a custom role, and goes out as a plain
  // member with that id: "r7" becomes `{ role: 'member', roleId: 'r7' }`.
  const { submit, isBusy, error } = useSubmit(true, (role: string) =>
    explained(
      invoke('teams.setRole', {
        teamId: team.id,
        userId,
        ...(role === 'admin' || role === 'member' ? { role } : { role: 'member', roleId: role }),
      }),
    ).finally(refreshTeams),
  )
  const member = view?.members.find((candidate) => candidate.userId === userId)
  // The owner's role cannot be picked here, and without a view or an entry in it there is no
  // current role to show.
  if (!view || !member || member.role === 'owner') return null

  const isVerified = member.verified === 'yes'
  // A role that signs needs a verified member. For others it stays in the list, disabled and with
  // the reason in its label.
  const option = (value: string, label: string, signs: boolean) => {
    const disabled = signs && !isVerified
    return { value, label: disabled ? t('roles.needsVerified', { role: label }) : label, disabled }
  }
  return (
    <div {...helpScopeOf('teamAdmin.role')} className="flex flex-col gap-1">
      <Select
        className="h-control-sm w-36"
        aria-label={t('roles.pickerLabel', { name: nameOf(team, userId) })}
        disabled={isBusy || view.updateRequired}
        value={member.role === 'admin' ? 'admin' : (member.roleId ?? 'member')}
        options={[
          option('member', t('roles.member'), false),
          option('admin', t('roles.admin'), true),
          ...(view.roles ?? []).map((role) => option(role.roleId, role.name, isSigningRole(role))),
        ]}
        onValueChange={submit}
      />
      {error && (
        <ErrorText small className="max-w-36">
          {error}
        </ErrorText>
      )}
    </div>
  )
}
