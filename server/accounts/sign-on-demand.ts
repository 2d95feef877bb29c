import { effectiveItem } from '#crypto/checker/classify'
import { audit } from '../audit.ts'
import type { Identity } from '../flows/identity.ts'
import type { ServerContext } from '../handler.ts'
import { refuseClient } from '../refusal.ts'

/**
 * The server may require its identity provider for all accounts, and a team its own for all members except the owner.
 * If several teams do, one of their providers is enough to sign in. It then opens the vaults of its own team only.
 */
export function assertSignOnMet(context: ServerContext, userId: string, identity: Identity | undefined): void {
  const { config, database } = context
  if (config.sso?.mode === 'enforced') {
    if (identity?.kind !== 'sso')
      refuseClient('SSO_REQUIRED', 'Sign in through the identity provider', { organizations: [] })
    return
  }
  const demanding = demandingTeams(context, userId)
  if (demanding.length === 0 || demanding.some(({ teamId }) => teamId === identity?.provider)) return
  database.afterEnd(() => {
    for (const { teamId } of demanding) audit(context, teamId, { type: 'auth.sso.refused', actorId: userId, userId })
  })
  const organizations = demanding.map(({ organization }) => organization)
  refuseClient('SSO_REQUIRED', "Sign in through your team's identity provider", { organizations })
}

/** Teams whose provider has to vouch for this member. There are none where the server has its own for everybody. */
export function demandingTeams({ config, database, heads, now }: ServerContext, userId: string) {
  if (config.sso?.mode === 'enforced') return []
  const teams = database.all<{ teamId: string; organization: string; isRequired: number }>(
    `SELECT saml.team_id AS teamId, organization, coalesce(config ->> 'requireSso', 0) AS isRequired
     FROM saml JOIN members ON members.team_id = saml.team_id JOIN teams ON teams.id = saml.team_id
     WHERE members.user_id = ?1 AND owner_id <> ?1`,
    userId,
  )
  return teams.filter(({ teamId, isRequired }) => {
    const head = heads.of(teamId)
    const signed = head?.v === 3 ? head.policy.items.find(({ key }) => key === 'auth.requireSso') : undefined
    return isRequired === 1 || effectiveItem(signed, now()).value === true
  })
}
