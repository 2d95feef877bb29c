import type { ReactNode } from 'react'
import type { TeamTrustView } from '#core-model/account/team-views'
import type { TeamView } from '#contract/api/teams'

type Member = TeamView['members'][number]

/** What trust adds to a row of the team's member list, and the dialog that it has open. */
export interface MemberTrust {
  subtitle: (member: Member) => ReactNode
  trailing: (member: Member) => ReactNode
  dialog: ReactNode
}

export function useMemberTrust(_team: TeamView, _view: TeamTrustView | undefined, _meId: string | null): MemberTrust {
  return { subtitle: () => null, trailing: () => null, dialog: null }
}
