import { invoke } from '../bridge.ts'
import { i18n } from '../i18n/i18n.ts'
import { openDialog } from './dialogs.ts'
import { notifyPaneLimit } from './notices.ts'
import type { TerminalSpec } from './panes.ts'
import { tabOps } from './tab-ops.ts'
import { tabs } from './tabs.ts'

interface SavedHost {
  id: string
  label: string
}

/** A tab each, together in a new one, or beside the focused pane of an open one. */
export type HostPlacement = 'tab' | 'newWorkspace' | { addTo: string }

/** Never fails: what goes wrong ends in a toast, and the sessions placed until then stay. */
export async function openHosts(hosts: readonly SavedHost[], placement: HostPlacement = 'tab'): Promise<void> {
  if (hosts.length === 0) return
  try {
    const specs = await Promise.all(hosts.map((host) => hostSessionSpec(host, 'ssh')))
    if (placement === 'newWorkspace') tabOps.openWorkspace(specs)
    else for (const spec of specs) tabs.openSession(spec, placement === 'tab' ? undefined : { tabId: placement.addTo })
  } catch (error) {
    notifyPaneLimit(error, hosts.length === 1 ? failedTitle(hosts[0]!) : undefined)
  }
}

/** The first time for a host, only after a warning. */
export async function openTelnet(host: SavedHost): Promise<void> {
  try {
    const spec = await hostSessionSpec(host, 'telnet')
    const proceed = () => void tabs.openSession(spec)
    if (await invoke('telnet.warned', { hostId: host.id })) proceed()
    else openDialog({ kind: 'telnetWarning', hostId: host.id, label: host.label, proceed })
  } catch (error) {
    notifyPaneLimit(error, failedTitle(host))
  }
}

/** Mosh takes the place of SSH where the host or one of its groups enables it. */
export async function hostSessionSpec(
  { id: hostId, label }: SavedHost,
  chosen: 'ssh' | 'telnet',
): Promise<TerminalSpec> {
  const { moshEnabled } = await invoke('hosts.resolve', { hostId })
  return { target: { hostId }, protocol: chosen === 'ssh' && moshEnabled.value ? 'mosh' : chosen, title: label }
}

const failedTitle = ({ label }: SavedHost): string => i18n.t('hosts:connect.failedTitle', { label })
