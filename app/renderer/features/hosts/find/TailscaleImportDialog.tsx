/*
 * Imports devices of a tailnet as hosts, in two steps that share one dialog. The first turns the
 * source fields into a request and loads the device list, and the second saves the picked devices
 * that the target vault does not have yet. What will be imported is derived on each render from
 * the loaded list, the picked ids and the saved hosts. Devices leave the selection as they are
 * saved, so a second try after a failure continues with the rest. A shared vault asks for
 * confirmation before the second step.
 */
import { type ReactNode, useId, useMemo, useState } from 'react'
import { useTranslation } from 'react-i18next'
import type { TailscaleDeviceView } from '#contract/ipc/views/data'
import { normalizeControlUrl } from '#core-model/hosts/control-url'
import { resolveOs } from '#core-model/hosts/os-catalogue'
import { isSharedVault } from '#core-model/records/approvals'
import { Button } from '../../../kit/controls/Button.tsx'
import { Checkbox } from '../../../kit/controls/Checkbox.tsx'
import { SegmentedControl } from '../../../kit/controls/SegmentedControl.tsx'
import { Badge } from '../../../kit/display/Badge.tsx'
import { HelpText } from '../../../kit/display/HelpText.tsx'
import { OsIcon } from '../../../kit/display/OsIcon.tsx'
import { useDraft } from '../../../kit/forms/draft.ts'
import { Field } from '../../../kit/forms/Field.tsx'
import { FieldRow } from '../../../kit/forms/FieldRow.tsx'
import { Form } from '../../../kit/forms/Form.tsx'
import { useSubmit } from '../../../kit/forms/submit.ts'
import { TextField } from '../../../kit/forms/TextField.tsx'
import { Dialog } from '../../../kit/layers/Dialog.tsx'
import { toast } from '../../../kit/layers/toast.ts'
import { VirtualList } from '../../../kit/screens/VirtualList.tsx'
import { useHosts, useTags, useVaults } from '../../../state/entities.ts'
import { useCloseOnLock } from '../../../state/lock.ts'
import { currentSettings } from '../../../state/settings.ts'
import { ConfirmSharing } from '../organize/Confirmations.tsx'
import type { HostsDialogProps } from '../screen/dialog-props.ts'
import { DialogFailure } from '../screen/DialogFailure.tsx'
import {
  type ConnectBy,
  type Tailnet,
  type TailnetSource,
  devicesRequest,
  importDevices,
  loadTailnet,
  savedIn,
} from './tailscale.ts'

/**
 * Serves as the size estimate of the virtual list and for its minimum height: 2 devices reserve 2
 * × 44 = 88 pixels, and 10 devices reserve 3 × 44 = 132.
 */
const ROW_HEIGHT = 44
/** In a low window, the list shrinks to this many rows before the dialog scrolls. */
const ROWS_MIN = 3

export function TailscaleImportDialog({ place, onClose }: HostsDialogProps<'tailscale'>) {
  const { t } = useTranslation(['hosts', 'common'])
  const id = useId()
  // From all vaults, because new hosts may go to another vault than the one shown.
  const { data: hosts } = useHosts()
  const { data: tags = [] } = useTags()
  // Rebuilt only if the vault or the hosts change, because it is asked for each device on each
  // render. Until the hosts have loaded, no device counts as saved.
  const isSaved = useMemo(() => savedIn(place.vaultId, hosts ?? []), [place.vaultId, hosts])
  // Only the control server is taken from the settings. The tailnet and the key start empty each
  // time the dialog opens.
  const draft = useDraft<TailnetSource>({
    source: 'cli',
    controlUrl: currentSettings()['tailscale.controlUrl'],
    tailnet: '',
    apiKey: '',
  })
  // Locking removes the key from memory held by the form, while the other fields keep their
  // values.
  useCloseOnLock(() => draft.change({ apiKey: '' }))
  const [found, setFound] = useState<Tailnet>()
  const [picked, setPicked] = useState<ReadonlySet<string>>(new Set())
  const [connectBy, setConnectBy] = useState<ConnectBy>('dns')
  // Undefined means that the person has not touched the checkbox, and its value is then derived
  // from the chosen devices.
  const [sshChoice, setSshChoice] = useState<boolean>()
  // Each step keeps its own error. This selects the one to show, so an old load error does not
  // hide the result of an import.
  const [lastStep, setLastStep] = useState<'load' | 'import'>('load')
  const vault = useVaults().data?.find((candidate) => candidate.id === place.vaultId)
  const [isAsking, setAsking] = useState(false)

  const request = devicesRequest(draft.values)
  // A picked device that turns out to be saved drops out here, so the count on the button matches
  // what is imported.
  const chosen = found?.devices.filter((device) => picked.has(device.id) && !isSaved(device)) ?? []
  // An explicit choice wins, even false. Otherwise the mark is on when the chosen devices all
  // report Tailscale SSH. The length check is needed because every() is true for an empty list.
  const marksSsh = sshChoice ?? (chosen.length > 0 && chosen.every(({ tailscaleSsh }) => tailscaleSsh))

  // Works on the latest set, not the rendered one, because an import calls it for one device after
  // another. Both branches build a new set, as React ignores an update that returns the same
  // object.
  function pick(deviceId: string, isPicked: boolean): void {
    setPicked((before) => (isPicked ? new Set(before).add(deviceId) : before.difference(new Set([deviceId]))))
  }

  const loading = useSubmit(request !== undefined, async () => {
    if (!request) return
    setLastStep('load')
    try {
      const tailnet = await loadTailnet(request)
      setFound(tailnet)
      // This machine starts unpicked. Saved devices do enter the set, but the filter for chosen
      // leaves them out.
      setPicked(new Set(tailnet.devices.filter(({ self }) => !self).map((device) => device.id)))
      // A new list may hold other devices, so the earlier choice gives way to the derived value.
      setSshChoice(undefined)
    } catch (error) {
      // Drops the old list, so that devices from an earlier source cannot be imported under the
      // new fields. The error is thrown on for useSubmit to report.
      setFound(undefined)
      throw error
    }
  })

  const importing = useSubmit(chosen.length > 0, async () => {
    setLastStep('import')
    // Fixed before the selection shrinks, so that a second try marks the remaining hosts in the same way.
    setSshChoice(marksSsh)
    const ssh = marksSsh && found ? { loginName: found.loginName, tags } : undefined
    // Each saved device is unpicked at once. If the second of four fails, the first is already out
    // and three remain for the next try. The running import keeps its own array, which does not
    // shrink.
    const count = await importDevices(chosen, { place, connectBy, ssh, onSaved: (device) => pick(device.id, false) })
    toast({ title: t('tailscale.imported', { count }), variant: 'success' })
    onClose()
  })

  // A submit button, so Enter in a source field loads the devices. It is disabled during an
  // import, which keeps the list from being replaced under it.
  const loadButton = (
    <Button type="submit" busy={loading.isBusy} disabled={!loading.canSubmit || importing.isBusy}>
      {t(found ? 'tailscale.reload' : 'tailscale.load')}
    </Button>
  )
  // The import button stands outside the form, so Enter in a field cannot start an import. For a
  // shared vault it only opens the question, whose confirmation then submits.
  const footer = (
    <>
      <Button onClick={onClose}>{t('common:actions.cancel')}</Button>
      <Button
        variant="primary"
        busy={importing.isBusy}
        disabled={!importing.canSubmit}
        onClick={() => (isSharedVault(vault) ? setAsking(true) : importing.submit())}
      >
        {t('tailscale.import', { count: chosen.length })}
      </Button>
    </>
  )
  const title = t('tailscale.title')
  return (
    <Dialog open onOpenChange={onClose} size="lg" title={title} description={t('tailscale.body')} footer={footer}>
      <Form className="flex flex-col gap-4" onSubmit={loading.submit}>
        <TailnetSourceFields draft={draft} loadButton={loadButton} />
      </Form>
      {isAsking && vault && (
        <ConfirmSharing
          count={chosen.length}
          hosts={[]}
          vaultName={vault.name}
          onConfirm={importing.submit}
          onClose={() => setAsking(false)}
        />
      )}
      <DialogFailure message={lastStep === 'load' ? loading.error : importing.error} />
      {found?.devices.length === 0 && <p className="text-muted">{t('tailscale.none')}</p>}
      {found && found.devices.length > 0 && (
        <>
          <VirtualList
            role="group"
            aria-label={title}
            className="box-content h-auto max-h-80 rounded-lg border"
            style={{ minHeight: Math.min(found.devices.length, ROWS_MIN) * ROW_HEIGHT }}
            items={found.devices}
            estimateSize={ROW_HEIGHT}
            renderItem={(device) => (
              <TailnetDeviceRow
                device={device}
                isSaved={isSaved(device)}
                isPicked={picked.has(device.id)}
                onPick={(isPicked) => pick(device.id, isPicked)}
              />
            )}
          />
          <FieldRow>
            <Field label={t('tailscale.address')} htmlFor={id} help="tailscale.address">
              <SegmentedControl
                aria-label={t('tailscale.address')}
                value={connectBy}
                options={[
                  { value: 'dns', label: t('tailscale.addressDns') },
                  { value: 'ip', label: t('tailscale.addressIp') },
                ]}
                onChange={setConnectBy}
              />
            </Field>
            <div className="flex flex-col gap-1">
              <Checkbox
                label={t('tailscale.markSsh')}
                help="tailscale.ssh"
                aria-describedby={`${id}-ssh`}
                checked={marksSsh}
                onCheckedChange={setSshChoice}
              />
              <HelpText id={`${id}-ssh`}>{t('tailscale.markSshHint', { user: found.loginName })}</HelpText>
            </div>
          </FieldRow>
        </>
      )}
    </Dialog>
  )
}

/**
 * The dialog keeps the draft, because it also builds the request from it and clears the key on
 * lock.
 */
interface TailnetSourceFieldsProps {
  draft: ReturnType<typeof useDraft<TailnetSource>>
  /** Rendered beside the last field. */
  loadButton: ReactNode
}

/**
 * Shows the fields that the chosen source needs. With 'cli' there is nothing to fill in, so the
 * button sits beside the source itself.
 */
function TailnetSourceFields({ draft: { values, change, bind }, loadButton }: TailnetSourceFieldsProps) {
  const { t } = useTranslation('hosts')
  const id = useId()
  const control = normalizeControlUrl(values.controlUrl)
  const isApi = values.source === 'api'
  // True only for a valid address of an own control server, which needs no tailnet name. While the
  // address is invalid, the tailnet field stays visible.
  const isHeadscale = control.ok && control.url !== null
  return (
    <>
      <div className="flex items-end justify-between gap-3">
        <Field label={t('tailscale.source')} htmlFor={id} help="tailscale.source">
          <SegmentedControl
            aria-label={t('tailscale.source')}
            value={values.source}
            options={[
              { value: 'cli', label: t('tailscale.sourceCli') },
              { value: 'api', label: t('tailscale.sourceApi') },
            ]}
            onChange={(source) => change({ source })}
          />
        </Field>
        {!isApi && loadButton}
      </div>
      {isApi && (
        <>
          <TextField
            label={t('tailscale.controlUrl')}
            help="tailscale.controlUrl"
            hint={t('tailscale.controlUrlHint')}
            error={!control.ok && t(`tailscale.controlUrlInvalid.${control.problem}`)}
            placeholder="https://headscale.example.com"
            spellCheck={false}
            {...bind('controlUrl')}
          />
          <div className="flex items-end gap-3 *:not-last:flex-1">
            {!isHeadscale && (
              <TextField
                label={t('tailscale.tailnet')}
                help="tailscale.tailnet"
                required
                placeholder="example.com"
                spellCheck={false}
                {...bind('tailnet')}
              />
            )}
            <TextField
              label={t('tailscale.apiKey')}
              help="tailscale.apiKey"
              required
              type="password"
              placeholder="tskey-api-…"
              {...bind('apiKey')}
            />
            {loadButton}
          </div>
        </>
      )}
    </>
  )
}

/**
 * Both flags come from the dialog, and a row reports a click through onPick without keeping state.
 */
interface TailnetDeviceRowProps {
  device: TailscaleDeviceView
  isSaved: boolean
  isPicked: boolean
  onPick: (isPicked: boolean) => void
}

/**
 * Being saved overrides being picked: the checkbox is then disabled and unchecked, and a badge
 * gives the reason.
 */
function TailnetDeviceRow({ device, isSaved, isPicked, onPick }: TailnetDeviceRowProps) {
  const { t } = useTranslation('hosts')
  const { hostName: name, osId, dnsName, ipv4 } = device
  // An unknown system yields no entry, so the icon and label below have fallbacks.
  const os = resolveOs({ osId: osId ?? undefined })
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
