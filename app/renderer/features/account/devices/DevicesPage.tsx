/*
 * Lists the account's devices and lets the person revoke any but the current one. A click on a row
 * only stores that device; this opens the confirmation, and confirming sends the request, clears
 * the stored device and loads the list again. The rows get their kind and platform name from the
 * helpers in device-kind.ts.
 */
import { useQuery } from '@tanstack/react-query'
import { useState } from 'react'
import { useTranslation } from 'react-i18next'
import type { DeviceView } from '#contract/api/account'
import { invoke } from '../../../bridge.ts'
import { DATE_AND_TIME, formatDate } from '../../../format/dates.ts'
import { Button } from '../../../kit/controls/Button.tsx'
import { Badge } from '../../../kit/display/Badge.tsx'
import { EmptyState } from '../../../kit/display/EmptyState.tsx'
import { GlyphTile } from '../../../kit/display/GlyphTile.tsx'
import { LoadFailure } from '../../../kit/display/LoadFailure.tsx'
import { useSubmit } from '../../../kit/forms/submit.ts'
import { DeviceIcon } from '../../../kit/icons.tsx'
import { ConfirmDialog } from '../../../kit/layers/ConfirmDialog.tsx'
import { attempt } from '../../../kit/layers/toast.ts'
import { ListRow } from '../../../kit/screens/ListRow.tsx'
import { ListSkeleton } from '../../../kit/screens/ListSkeleton.tsx'
import { deviceKind, platformName } from './device-kind.ts'

/** The height of a card with three lines of text. */
const ROW_HEIGHT = 72

/** Every device that is signed in to the account. */
export function DevicesPage() {
  const { t } = useTranslation('account')
  // Data and error can both be set: after a failed refetch the query keeps its earlier list, so
  // the failure appears above the old rows instead of replacing them.
  const devices = useQuery({ queryKey: ['account', 'devices'], queryFn: () => invoke('account.devices') })
  // The device to confirm, and at the same time whether the dialog is open. Clearing it is all
  // that cancelling does.
  const [revoking, setRevoking] = useState<DeviceView>()
  const { submit, isBusy } = useSubmit(revoking !== undefined, () =>
    attempt(async () => {
      // If this request fails, the two lines below are skipped: the dialog stays open with the
      // same device, and the person can try again or cancel.
      if (revoking) await invoke('account.revokeDevice', { deviceId: revoking.id })
      setRevoking(undefined)
      // Not awaited, so the action finishes without waiting for the new list. The revoked device
      // stays visible until the answer is there.
      void devices.refetch()
    }),
  )
  return (
    <>
      <p className="text-muted">{t('devices.hint')}</p>
      {devices.isPending && <ListSkeleton rowHeight={ROW_HEIGHT} />}
      {devices.error && <LoadFailure error={devices.error} onRetry={devices.refetch} />}
      {devices.data?.length === 0 && <EmptyState title={t('devices.emptyTitle')} description={t('devices.empty')} />}
      <ul className="flex flex-col gap-2 empty:hidden">
        {devices.data?.map((device) => (
          <li key={device.id}>
            <DeviceRow device={device} onRevoke={() => setRevoking(device)} />
          </li>
        ))}
      </ul>
      <ConfirmDialog
        open={revoking !== undefined}
        destructive
        title={t('devices.revokeTitle', { name: revoking?.name })}
        description={t('devices.revokeDescription')}
        confirmLabel={t('devices.revoke')}
        busy={isBusy}
        onConfirm={submit}
        onCancel={() => setRevoking(undefined)}
      />
    </>
  )
}

/**
 * Has no revoke button for the current device, which gets a badge and a different tone instead.
 * The button's aria-label includes the device name, because the visible text is the same in each
 * row.
 */
function DeviceRow({ device, onRevoke }: { device: DeviceView; onRevoke: () => void }) {
  const { t } = useTranslation('account')
  const { name, platform, lastSeenAt, current, appVersion } = device
  const kind = deviceKind(device)
  // The device sends it as "velmarch-desktop/1.2.0".
  const number = appVersion?.split('/').at(-1)
  // "velmarch-desktop/1.2.0" gives "1.2.0", and a text without a slash is used whole. Null is
  // shown as an unknown version, whereas an empty text gives an empty part that joined drops.
  const version =
    appVersion === null ? t('devices.versionUnknown') : number && t('devices.version', { version: number })
  // Skips empty parts so that no separator is left dangling. A blank platform has an empty name,
  // for instance, and the subtitle is then just the kind.
  const joined = (...parts: (string | undefined)[]) => parts.filter(Boolean).join(' · ')
  return (
    <ListRow
      title={name}
      badge={current && <Badge>{t('devices.thisDevice')}</Badge>}
      subtitle={joined(t(`devices.kind.${kind}`), platformName(platform))}
      meta={joined(t('devices.lastSeen', { time: formatDate(lastSeenAt, DATE_AND_TIME) }), version)}
      leading={<GlyphTile tone={current ? 'primary' : 'neutral'} glyph={<DeviceIcon kind={kind} />} />}
      trailing={
        !current && (
          <Button size="sm" variant="caution" aria-label={t('devices.revokeNamed', { name })} onClick={onRevoke}>
            {t('devices.revoke')}
          </Button>
        )
      }
    />
  )
}
