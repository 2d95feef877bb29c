import { isTelnetHost } from '#core-model/hosts/route'
import { invoke } from '../bridge.ts'
import { i18n } from '../i18n/i18n.ts'
import { openDialog } from './dialogs.ts'
import { notifyError, notifyPaneLimit } from './notices.ts'
import type { TerminalSpec } from './panes.ts'
import { failPane, paneStatus, patchPane } from './status.ts'
import { tabOps } from './tab-ops.ts'
import { tabs } from './tabs.ts'

interface SavedHost {
  id: string
  label: string
}

/** One tab for each host, all together in a new tab, or beside the focused pane of an existing tab. */
export type HostPlacement = 'tab' | 'newWorkspace' | { addTo: string }

/**
 * Opens the panes synchronously, so that the next key goes to them and not to the previously focused terminal. Never
 * fails: an error shows as a toast, and the panes opened until then stay.
 */
export async function openHosts(hosts: readonly SavedHost[], placement: HostPlacement = 'tab'): Promise<void> {
  if (hosts.length === 0) return
  const starts: Promise<void>[] = []
  try {
    if (placement === 'newWorkspace') {
      const panes = tabOps.terminalPanesOf(tabOps.openWorkspace(hosts.map((host) => hostSpec(host, 'ssh'))))
      starts.push(...panes.map(({ paneId }, at) => chooseProtocol(paneId, hosts[at]!)))
    } else {
      const where = placement === 'tab' ? undefined : { tabId: placement.addTo }
      for (const host of hosts) starts.push(chooseProtocol(tabs.openSession(hostSpec(host, 'ssh'), where), host))
    }
  } catch (error) {
    notifyPaneLimit(error, hosts.length === 1 ? failedTitle(hosts[0]!) : undefined)
  }
  await Promise.all(starts)
}

/** Warns before the first connection to a host. */
export async function openTelnet(host: SavedHost): Promise<void> {
  try {
    const proceed = () => void tabs.openSession(hostSpec(host, 'telnet'))
    if (await invoke('telnet.warned', { hostId: host.id })) proceed()
    else openDialog({ kind: 'telnetWarning', hostId: host.id, label: host.label, proceed })
  } catch (error) {
    notifyPaneLimit(error, failedTitle(host))
  }
}

/**
 * Uses Mosh instead of SSH if the host or one of its groups enables it, and telnet if it has nothing else. The pane is
 * not idle meanwhile, so the runtime does not connect it.
 */
export async function chooseProtocol(paneId: string, host: SavedHost): Promise<void> {
  patchPane(paneId, { state: 'connecting' })
  const isWaiting = () => paneStatus(paneId).state === 'connecting' && tabs.getPane(paneId) !== undefined
  try {
    const resolved = await invoke('hosts.resolve', { hostId: host.id })
    if (isTelnetHost(resolved) && !(await hasUsedSsh(host))) {
      // Asks before the first connection, which may be declined.
      if (isWaiting()) tabs.closePane(paneId)
      return await openTelnet(host)
    }
    if (isWaiting()) patchPane(paneId, { state: 'idle' })
    tabs.setProtocol(paneId, resolved.moshEnabled.value ? 'mosh' : 'ssh')
  } catch (error) {
    if (isWaiting()) failPane(paneId, error)
    notifyError(error, failedTitle(host))
  }
}

/** Only a connection over SSH detects the system. */
async function hasUsedSsh({ id }: SavedHost): Promise<boolean> {
  const host = await invoke('entities.get', { id })
  return host?.type === 'host' && host.osId !== undefined
}

const hostSpec = ({ id: hostId, label }: SavedHost, protocol: 'ssh' | 'telnet'): TerminalSpec => ({
  target: { hostId },
  protocol,
  title: label,
})

const failedTitle = ({ label }: SavedHost): string => i18n.t('hosts:connect.failedTitle', { label })
