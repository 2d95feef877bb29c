import type { InvokeAnswer, InvokePayload } from '#contract/ipc/invoke'
import type { TailscaleDeviceView } from '#contract/ipc/views/data'
import { newRecord } from '#core-model/ids'
import { isVelmarchError, messageOf } from '#core-model/errors'
import { normalizeControlUrl } from '#core-model/hosts/control-url'
import type { Host, Tag } from '#core-model/hosts/hosts'
import { invoke } from '../../../bridge.ts'
import { i18n } from '../../../i18n/i18n.ts'
import { currentSettings, patchSettings } from '../../../state/settings.ts'
import type { Place } from '../model/placement.ts'

export type Tailnet = InvokeAnswer<'tailscale.devices'>
export type ConnectBy = 'dns' | 'ip'

/** Where to read the devices from, as typed. */
export interface TailnetSource {
  source: 'cli' | 'api'
  controlUrl: string
  tailnet: string
  apiKey: string
}

const SSH_TAG = 'Tailscale SSH'
const FAILURES: Partial<Record<string, 'notFound' | 'authFailed' | 'unreachable'>> = {
  TAILSCALE_NOT_FOUND: 'notFound',
  TAILSCALE_AUTH_FAILED: 'authFailed',
  TAILSCALE_UNREACHABLE: 'unreachable',
}

/** Undefined while something is missing or invalid. */
export function devicesRequest({ source, ...typed }: TailnetSource): InvokePayload<'tailscale.devices'> | undefined {
  if (source === 'cli') return { source }
  const control = normalizeControlUrl(typed.controlUrl)
  if (!control.ok || typed.apiKey.trim() === '' || (!control.url && typed.tailnet.trim() === '')) return undefined
  return {
    source,
    tailnet: control.url ? '' : typed.tailnet,
    apiKey: typed.apiKey,
    controlUrl: typed.controlUrl.trim(),
  }
}

/** Remembers a control server that has answered for the next time. Errors have a message for the person. */
export async function loadTailnet(request: InvokePayload<'tailscale.devices'>): Promise<Tailnet> {
  const tailnet = await invoke('tailscale.devices', request).catch((error: unknown) => {
    throw new Error(failureText(error), { cause: error })
  })
  // If this fails, the person has to type it again.
  if (request.source === 'api' && request.controlUrl !== currentSettings()['tailscale.controlUrl'])
    patchSettings({ 'tailscale.controlUrl': request.controlUrl }).catch(() => {})
  return tailnet
}

/** Returns a test for whether a device has the address of a host in the vault. */
export function savedIn(vaultId: string, hosts: readonly Host[]): (device: TailscaleDeviceView) => boolean {
  const saved = new Set(hosts.filter((host) => host.vaultId === vaultId).map(({ address }) => address.toLowerCase()))
  return ({ dnsName, ipv4, ipv6 }) =>
    [dnsName, ipv4, ipv6].some((address) => address && saved.has(address.toLowerCase()))
}

interface ImportOptions {
  place: Place
  connectBy: ConnectBy
  /** Marks the hosts as Tailscale SSH with the login `loginName`. */
  ssh?: { loginName: string; tags: readonly Tag[] }
  onSaved: (device: TailscaleDeviceView) => void
}

/** Returns how many hosts it saved. After an error, those saved before it stay. */
export async function importDevices(devices: readonly TailscaleDeviceView[], options: ImportOptions): Promise<number> {
  const { place, connectBy, ssh, onSaved } = options
  const tagIds = ssh ? [await sshTagId(place.vaultId, ssh.tags)] : []
  const config = ssh ? { username: ssh.loginName } : {}
  let count = 0
  for (const device of devices) {
    const { hostName: label, osId } = device
    const address = addressOf(device, connectBy)
    if (!address) continue
    const host = { label, address, tagIds, notes: '', config, ...(osId && { osId }) }
    await invoke('entities.save', {
      entity: { ...newRecord(place.vaultId, Date.now()), parentGroupId: place.parentGroupId, type: 'host', ...host },
    })
    onSaved(device)
    count++
  }
  return count
}

function addressOf({ dnsName, ipv4, ipv6 }: TailscaleDeviceView, by: ConnectBy): string | null {
  return by === 'dns' ? (dnsName ?? ipv4 ?? ipv6) : (ipv4 ?? ipv6 ?? dnsName)
}

async function sshTagId(vaultId: string, tags: readonly Tag[]): Promise<string> {
  const tag =
    tags.find((known) => known.vaultId === vaultId && known.name.toLowerCase() === SSH_TAG.toLowerCase()) ??
    (await invoke('entities.save', { entity: { ...newRecord(vaultId, Date.now()), type: 'tag', name: SSH_TAG } }))
  return tag.id
}

function failureText(error: unknown): string {
  const known = isVelmarchError(error) && FAILURES[error.code]
  return known ? i18n.t(`hosts:tailscale.${known}`) : i18n.t('hosts:tailscale.failed', { message: messageOf(error) })
}
