import { useTranslation } from 'react-i18next'
import type { TeamTrustView } from '#core-model/account/team-views'
import { Badge } from '../../../kit/display/Badge.tsx'

/** Marks a vault that this device cannot write to until it has received the current key. */
export function WaitingForKey({ view, vaultId }: { view: TeamTrustView | undefined; vaultId: string }) {
  const { t } = useTranslation('teamPolicy')
  const isWaiting = view?.keyMissing?.some((missing) => missing.vaultId === vaultId)
  return isWaiting && <Badge tone="warning">{t('gates.waitingForKey')}</Badge>
}
