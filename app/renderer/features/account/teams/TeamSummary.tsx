/*
 * Supplies two small pieces for showing a team: a badge for its owner, and a line of text with its
 * size and, if required, its two-factor rule.
 */
import { useTranslation } from 'react-i18next'
import type { TeamView } from '#contract/api/teams'
import { Badge } from '../../../kit/display/Badge.tsx'

export function OwnerBadge() {
  const { t } = useTranslation('account')
  return <Badge>{t('teams.owner')}</Badge>
}

/** The team's size, and what it requires of its members. */
export function TeamSummary({ team, vaultCount }: { team: TeamView; vaultCount: number }) {
  const { t } = useTranslation('account')
  // Each count is translated first, with its own plural form, and then set into the shared phrase.
  const size = t('teams.summary', {
    members: t('teams.memberCount', { count: team.members.length }),
    vaults: t('teams.vaultCount', { count: vaultCount }),
  })
  return team.require2fa ? `${size} · ${t('teams.requires2fa')}` : size
}
