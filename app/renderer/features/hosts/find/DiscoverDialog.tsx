/*
 * Shows a dialog with the devices found on the local network, and offers to connect to one or to
 * save it as a host. A hook owns the search: it starts on mount, takes each new state from the
 * main process and stops on unmount. The dialog renders that state, and its rows hand a chosen
 * device back to be opened as an SSH link or passed on as a prefilled host.
 */
import { useEffect, useState } from 'react'
import { useTranslation } from 'react-i18next'
import type { DiscoveredDeviceView, DiscoveryState } from '#contract/ipc/views/network'
import { messageOf } from '#core-model/errors'
import { invoke, on, platform } from '../../../bridge.ts'
import { errorText } from '../../../format/connect.ts'
import { Button } from '../../../kit/controls/Button.tsx'
import { Badge } from '../../../kit/display/Badge.tsx'
import { Notice } from '../../../kit/display/Notice.tsx'
import { Spinner } from '../../../kit/icons.tsx'
import { Dialog } from '../../../kit/layers/Dialog.tsx'
import { ListSkeleton } from '../../../kit/screens/ListSkeleton.tsx'
import { openConnectLink } from '../../../workspace/open-link.ts'
import type { HostsDialogProps } from '../screen/dialog-props.ts'

/**
 * Shown until the first reply, and the base for the state built when the start request itself
 * fails.
 */
const IDLE: DiscoveryState = { state: 'idle', devices: [], error: null }
const SSH_PORT = 22
const ROW_HEIGHT = 52

/** Lists devices that announce themselves on the local network. The search ends with the dialog. */
export function DiscoverDialog({ onSave, onClose }: HostsDialogProps<'discover'>) {
  const { t } = useTranslation(['hosts', 'common'])
  const { state, devices, error, start, stop } = useDiscovery()
  const isScanning = state === 'scanning'

  // The dialog closes first, which also ends the search. The user name is null because a
  // discovered device does not carry one.
  function connect({ address, port }: DiscoveredDeviceView): void {
    onClose()
    void openConnectLink({ protocol: 'ssh', username: null, address, port, jump: [], keyFiles: [], unsupported: [] })
  }
  // The port is stored only if it differs from the default: 2222 gives { sshPort: 2222 }, while 22
  // gives an empty config, so the host has no port setting of its own.
  function save({ name, address, port }: DiscoveredDeviceView): void {
    onSave({ label: name, address, config: port === SSH_PORT ? {} : { sshPort: port }, jump: [] })
  }

  const footer = (
    <>
      <p role="status" className="mr-auto flex items-center gap-2 text-muted">
        {isScanning && <Spinner className="size-3.5" />}
        {t(`discover.state.${state}`, { count: devices.length })}
      </p>
      <Button onClick={isScanning ? stop : start}>{t(isScanning ? 'discover.stop' : 'discover.again')}</Button>
      <Button variant="primary" onClick={onClose}>
        {t('common:actions.close')}
      </Button>
    </>
  )
  // Devices found so far stay listed even after a failure, below the warning. Without devices,
  // 'done' shows the empty text, 'failed' leaves the box blank, and both 'idle' and 'scanning'
  // show the skeleton, so the moment before the first reply already looks like a search.
  return (
    <Dialog
      open
      onOpenChange={onClose}
      size="lg"
      title={t('discover.title')}
      description={t('discover.body')}
      footer={footer}
    >
      {platform() === 'win32' && <Notice>{t('discover.windowsNote')}</Notice>}
      {state === 'failed' && (
        <Notice tone="warning">
          {error?.kind === 'NETWORK_UNREACHABLE'
            ? t('discover.noNetwork')
            : t('discover.failed', { message: error ? errorText(error) : '' })}
        </Notice>
      )}
      {/* Fixed height, so that the buttons do not move while devices appear. */}
      <div className="h-72 overflow-y-auto rounded-lg border">
        {devices.length > 0 ? (
          <ul className="divide-y">
            {devices.map((device) => (
              <DeviceRow
                key={device.host}
                device={device}
                onConnect={() => connect(device)}
                onSave={() => save(device)}
              />
            ))}
          </ul>
        ) : state === 'done' ? (
          <p className="grid h-full place-content-center px-16 text-center text-balance text-muted">
            {t('discover.none')}
          </p>
        ) : (
          state !== 'failed' && (
            <div className="h-full overflow-hidden">
              <ListSkeleton rowHeight={ROW_HEIGHT} />
            </div>
          )
        )}
      </div>
    </Dialog>
  )
}

interface DeviceRowProps {
  device: DiscoveredDeviceView
  onConnect: () => void
  onSave: () => void
}

function DeviceRow({ device, onConnect, onSave }: DeviceRowProps) {
  const { t } = useTranslation('hosts')
  const { name, host, address, port, model } = device
  const target = `${address}:${port}`
  return (
    <li aria-label={name} className="flex items-center gap-2 px-3 py-2">
      <div className="flex min-w-0 flex-1 flex-col">
        <div className="flex items-center gap-1.5">
          <span title={name} className="truncate font-semibold">
            {name}
          </span>
          {device.ssh && <Badge>{t('discover.ssh')}</Badge>}
          {device.sftp && <Badge>{t('discover.sftp')}</Badge>}
          {device.guessed && <Badge tone="warning">{t('discover.guessed')}</Badge>}
        </div>
        <span title={target} className="truncate font-mono text-sm text-muted">
          {[target, address !== host && host, model].filter(Boolean).join(' · ')}
        </span>
      </div>
      <Button size="sm" onClick={onSave}>
        {t('discover.save')}
      </Button>
      <Button size="sm" variant="primary" onClick={onConnect}>
        {t('quickConnect.connect')}
      </Button>
    </li>
  )
}

/**
 * Pushed events and the replies to start and stop each replace the whole state, so the latest to
 * arrive wins.
 */
function useDiscovery() {
  const [discovery, setDiscovery] = useState(IDLE)
  useEffect(() => {
    // Subscribed before the search starts, so that no early event is missed.
    const unsubscribe = on('discovery.state', setDiscovery)
    // A rejected request is turned into a 'failed' state of kind INTERNAL, which the dialog shows
    // with its general message, not the one for a missing network.
    invoke('discovery.start').then(setDiscovery, (error: unknown) =>
      setDiscovery({ ...IDLE, state: 'failed', error: { kind: 'INTERNAL', message: messageOf(error) } }),
    )
    // Unsubscribing first keeps events caused by the stop from reaching a dialog that is gone.
    return () => {
      unsubscribe()
      // If this fails, the search ends by itself.
      invoke('discovery.stop').catch(() => {})
    }
  }, [])
  // On an error nothing changes, and the button can be pressed again.
  const ask = (channel: 'discovery.start' | 'discovery.stop') => () => void invoke(channel).then(setDiscovery, () => {})
  return { ...discovery, start: ask('discovery.start'), stop: ask('discovery.stop') }
}
