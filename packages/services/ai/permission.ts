import { errorWithText } from '#core-model/error-text'
import { aiAvailability } from '#core-model/ai/ai-endpoint'
import { policyScope } from '#core-model/policy/policy-catalogue'
import type { AiProviderConfig } from '#core-model/settings/settings-records'
import type { VelmarchApp } from '../app.ts'

type Services = Pick<VelmarchApp, 'settings' | 'policy' | 'vaults' | 'entities'>

/**
 * Returns the AI provider, or throws if the person has turned AI off or a team's policy forbids it. `hostIds` are the
 * hosts that the text may come from; the question itself belongs to the person.
 */
export async function requireAi(app: Services, hostIds: readonly string[]): Promise<AiProviderConfig> {
  const settings = app.settings.get()
  const provider = settings['ai.provider']
  if (!settings.aiEnabled) throw errorWithText('AI_DISABLED')
  if (!provider) throw errorWithText('AI_NOT_CONFIGURED')

  const vaults = await app.vaults.list()
  const hosts = await Promise.all(hostIds.map((id) => app.entities.get(id)))
  const { teams } = policyScope(vaults.filter(({ id }) => hosts.some((host) => host?.vaultId === id)))
  const { state, problem, policy } = aiAvailability(settings, app.policy.effectiveFor({ teams, personal: true }))
  if (!policy) return provider
  const names = app.policy
    .current()
    .teams.flatMap(({ teamId, teamName }) => (policy.teams.includes(teamId) ? (teamName ?? []) : []))
  const team = names.join(', ') || 'A team'
  if (state === 'off') throw errorWithText('AI_DISABLED_team', { team, ...policy })
  if (problem === 'not-approved') throw errorWithText('AI_NOT_CONFIGURED_team', { team, ...policy })
  return provider
}
