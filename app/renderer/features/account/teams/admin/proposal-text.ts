import type { TFunction } from 'i18next'
import type { TeamView } from '#contract/api/teams'
import { nameWithAddress } from '#core-model/account/member-name'
import type { TeamProposalView } from '#core-model/account/team-views'
import type { PolicyValue } from '#core-model/policy/policy-catalogue'
import { DAY_AND_TIME, formatDate } from '../../../../format/dates.ts'
import { i18n } from '../../../../i18n/i18n.ts'
import { nameOf } from '../team.ts'
import { POLICY_KEYS } from './policy-keys.ts'

type Translate = TFunction<'teamPolicy'>

/** What accepting the proposal does, for whom and until when. Names people with their address: it tells them apart. */
export function proposalText(
  t: Translate,
  { change, proposer, safetyNumber }: Pick<TeamProposalView, 'change' | 'proposer' | 'safetyNumber'>,
  team: TeamView,
  vaults: readonly { id: string; name: string }[],
): string {
  const personOf = (userId: string) => {
    const member = team.members.find((candidate) => candidate.userId === userId)
    return member ? nameWithAddress(member) : nameOf(team, userId)
  }
  const vaultOf = (vaultId: string) => vaults.find(({ id }) => id === vaultId)?.name ?? t('gates.unnamedVault')
  switch (change.kind) {
    case 'members.invite':
      return t('proposals.effects.members.invite', { person: personOf(change.op.userId), number: safetyNumber })
    case 'members.remove':
      return t('proposals.effects.members.remove', { person: personOf(change.op.userId) })
    case 'vaults.create':
      return t('proposals.effects.vaults.create', { person: personOf(proposer) })
    case 'vaults.share': {
      const { userId, vaultId, permission, expiresAt } = change.op
      const parts = { person: personOf(userId), vault: vaultOf(vaultId) }
      if (expiresAt === undefined) return t(`proposals.effects.vaults.share.${permission}`, parts)
      const until = formatDate(expiresAt, DAY_AND_TIME)
      return t(`proposals.effects.vaults.share.${permission}Until`, { ...parts, until })
    }
    case 'vaults.revoke':
      return t('proposals.effects.vaults.revoke', {
        person: personOf(change.op.userId),
        vault: vaultOf(change.op.vaultId),
      })
    case 'vaults.rotate':
    case 'vaults.delete':
      return t(`proposals.effects.${change.kind}`, { vault: vaultOf(change.op.vaultId) })
    case 'policies.set': {
      const { key, value, mode } = change.op
      const parts = { policy: policyName(t, key), value: valueText(t, key, value), mode: t(`editor.modes.${mode}`) }
      return t('proposals.effects.policies.set', parts)
    }
    case 'policies.remove':
      return t('proposals.effects.policies.remove', { policy: policyName(t, change.op.key) })
  }
}

const entryOf = (key: string) => POLICY_KEYS.find((entry) => entry.key === key)

function policyName(t: Translate, key: string): string {
  const entry = entryOf(key)
  return entry ? t(`keys.${entry.key}`) : key
}

function valueText(t: Translate, key: string, value: PolicyValue): string {
  const entry = entryOf(key)
  if (typeof value === 'boolean') return t(value ? 'proposals.on' : 'proposals.off')
  if (Array.isArray(value)) return new Intl.ListFormat(i18n.language).format(value)
  if (entry?.values.kind === 'choice') return t(`values.${entry.key}.${value}`, { defaultValue: String(value) })
  return entry?.unit ? `${value} ${t(`units.${entry.unit}`)}` : String(value)
}
