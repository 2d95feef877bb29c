/*
 * Looks up one member in the team's trust view and names the admin who vouched for their key, or
 * renders nothing.
 */
import { useTranslation } from 'react-i18next'
import type { TeamTrustView } from '#core-model/account/team-views'
import type { TeamView } from '#contract/api/teams'
import { nameOf } from '../teams/member-name.ts'

interface KeyConfirmedByProps {
  team: TeamView
  view: TeamTrustView | undefined
  userId: string
}

/** Warns about a member whose key was verified only by an admin. */
export function KeyConfirmedBy({ team, view, userId }: KeyConfirmedByProps) {
  const { t } = useTranslation('teamPolicy')
  const member = view?.members.find((candidate) => candidate.userId === userId)
  // A confirmation by the owner needs no warning, nor does a key that is verified. Without a view
  // there is no member, which ends here too.
  if (!member?.confirmedBy || member.confirmedBy === view?.ownerId || member.verified === 'yes') return null
  return <p className="text-sm text-warning">{t('gates.confirmedBy', { admin: nameOf(team, member.confirmedBy) })}</p>
}
