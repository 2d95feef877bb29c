/*
 * Maps the state of a key's verification to a badge with a text and a tone.
 */
import { useTranslation } from 'react-i18next'
import type { VerifiedState } from '#core-model/account/team-views'
import { Badge } from '../../../kit/display/Badge.tsx'

const BADGES = {
  yes: { text: 'trust.verified', tone: 'primary' },
  no: { text: 'trust.notVerified', tone: 'neutral' },
  changed: { text: 'trust.changed', tone: 'warning' },
} as const

interface VerifiedBadgeProps {
  state: VerifiedState
  /** Whether a changed number blocks the action of the row. */
  isBlocking?: boolean
}

export function VerifiedBadge({ state, isBlocking = false }: VerifiedBadgeProps) {
  const { t } = useTranslation('account')
  // The text depends on the state alone. Blocking only turns 'changed' from warning to danger: a
  // blocking 'no' stays neutral.
  const { text, tone } = BADGES[state]
  return <Badge tone={isBlocking && state === 'changed' ? 'danger' : tone}>{t(text)}</Badge>
}
