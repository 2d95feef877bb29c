/*
 * Stacks the custom role editor above the governance section, both fed from one trust view.
 * Nothing renders until that view exists, and the governance section is left out when the view has
 * no governance data.
 */
import type { TeamTrustView } from '#core-model/account/team-views'
import type { TeamView } from '#contract/api/teams'
import { RolesEditor } from './roles/RolesEditor.tsx'
import { TeamGovernance } from './roles/TeamGovernance.tsx'

/** Who besides the owner may do what in the team. */
export function TeamRolesTab({ team, view }: { team: TeamView; view: TeamTrustView | undefined }) {
  if (!view) return null
  const { epoch, governance, mine } = view
  return (
    <div className="flex flex-col gap-5">
      <RolesEditor team={team} view={view} />
      {governance && <TeamGovernance teamId={team.id} epoch={epoch} governance={governance} isOwner={mine} />}
    </div>
  )
}
