/*
 * Renders one tailnet device as a row with a checkbox, its system icon, badges and addresses. The
 * selection itself belongs to the caller.
 */
import { useTranslation } from 'react-i18next'
import type { TailscaleDeviceView } from '#contract/ipc/views/data'
import { resolveOs } from '#core-model/hosts/os-catalogue'
import { Checkbox } from '../../../kit/controls/Checkbox.tsx'
import { Badge } from '../../../kit/display/Badge.tsx'
import { OsIcon } from '../../../kit/display/OsIcon.tsx'

interface TailnetDeviceRowProps {
  device: TailscaleDeviceView
  isSaved: boolean
  isPicked: boolean
  onPick: (isPicked: boolean) => void
}

export function TailnetDeviceRow({ device, isSaved, isPicked, onPick }: TailnetDeviceRowProps) {
  const { t } = useTranslation('hosts')
  const { hostName: name, osId, dnsName, ipv4 } = device
  // If the system is not recognised, the row falls back to the 'server' icon, labelled with the
  // name that the device reported.
  const os = resolveOs({ osId: osId ?? undefined })
  // The label element wraps the row, so a click on the text toggles the checkbox too. A saved
  // device is shown unchecked even while the caller has it picked. The offline badge needs an
  // explicit false, because null means that the state is unknown.
  return (
    <label className="flex items-center gap-2.5 px-3 py-1 hover:bg-hover">
      <Checkbox
        aria-label={t('tailscale.pick', { name })}
        disabled={isSaved}
        checked={isPicked && !isSaved}
        onCheckedChange={onPick}
      />
      <OsIcon icon={os?.icon ?? 'server'} label={os?.label ?? device.os} osId={os?.id} />
      <span className="flex min-w-0 flex-col">
        <span className="flex items-center gap-1.5">
          <span className="truncate font-semibold">{name}</span>
          {device.self && <Badge>{t('tailscale.self')}</Badge>}
          {device.tailscaleSsh && <Badge>{t('tailscale.sshBadge')}</Badge>}
          {device.online === false && <Badge tone="neutral">{t('tailscale.offline')}</Badge>}
          {isSaved && <Badge tone="neutral">{t('tailscale.saved')}</Badge>}
        </span>
        <span className="truncate font-mono text-sm text-muted">{[dnsName, ipv4].filter(Boolean).join(' · ')}</span>
      </span>
    </label>
  )
}
