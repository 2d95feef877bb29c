import { useTranslation } from 'react-i18next'
import type { ClosedVault } from '#core-model/account/sync-records'
import { syncReason } from '../format/sync-reason.ts'
import { openAccountPage, openSettingsSection } from '../frame/navigation.ts'
import { i18n } from '../i18n/i18n.ts'
import type { TextKey } from '../i18n/keys.ts'
import { cn } from '../kit/cn.ts'
import { Button } from '../kit/controls/Button.tsx'
import { Notice } from '../kit/display/Notice.tsx'
import { useSyncState } from '../state/sync.ts'

interface Remedy {
  label: TextKey<'account' | 'settings'>
  open: () => void
}

const TEAMS: Remedy = { label: 'account:teams.title', open: () => openAccountPage('teams') }
const ACCOUNT: Remedy = { label: 'account:security.title', open: () => openAccountPage('security') }

/** Where the person can open the vault again, by error code. For all others, that is the team's page. */
const REMEDIES: Partial<Record<string, Remedy>> = {
  TEAM_DEVICE_GATED: { label: 'settings:security.appLock', open: () => openSettingsSection('security') },
  TEAM_2FA_REQUIRED: ACCOUNT,
  TEAM_2FA_UNCONFIRMED: ACCOUNT,
  TEAM_PASSKEY_REQUIRED: ACCOUNT,
  // The person has to log out there.
  SSO_REQUIRED: { label: 'account:title', open: () => openAccountPage() },
  APP_TOO_OLD: { label: 'settings:categories.updates', open: () => openSettingsSection('updates') },
}

interface ClosedVaultsProps {
  /** Only the vaults of this team. */
  teamId?: string
  /** An error code. Vaults that are closed for this reason are left out. */
  without?: string
  className?: string
}

/** The vaults that this device does not show or sync now, with the reason and the way to change that. */
export function ClosedVaults({ teamId, without, className }: ClosedVaultsProps) {
  const closed = useSyncState()?.closedVaults ?? []
  const shown = closed.filter((vault) => vault.code !== without && (teamId === undefined || vault.teamId === teamId))
  if (shown.length === 0) return null
  const alike = Map.groupBy(shown, ({ code, isHidden }) => `${code} ${isHidden}`)
  return (
    <div className={cn('flex flex-col gap-2', className)}>
      {[...alike].map(([key, vaults]) => (
        <ClosedNotice key={key} vaults={vaults} isOnTeamPage={teamId !== undefined} />
      ))}
    </div>
  )
}

function ClosedNotice({ vaults, isOnTeamPage }: { vaults: readonly ClosedVault[]; isOnTeamPage: boolean }) {
  const { t } = useTranslation(['account', 'settings', 'teamPolicy'])
  const [{ code, isHidden }] = vaults as [ClosedVault]
  const remedy = REMEDIES[code] ?? (isOnTeamPage ? undefined : TEAMS)
  const title = code === 'TEAM_NOT_ACCEPTED' ? 'sync.offered' : isHidden ? 'sync.closed' : 'sync.notSynced'
  // Vaults that were never open here have the name of their team.
  const names = new Set(vaults.map(({ name }) => name ?? t('teamPolicy:gates.unnamedVault')))
  return (
    <Notice
      tone="warning"
      title={t(title, { vaults: new Intl.ListFormat(i18n.language).format(names) })}
      action={
        remedy && (
          <Button size="sm" onClick={remedy.open}>
            {t(remedy.label)}
          </Button>
        )
      }
    >
      {syncReason(code)}
    </Notice>
  )
}
