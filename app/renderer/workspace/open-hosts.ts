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

/** A tab each, together in a new one, or beside the focused pane of an open one. */
export type HostPlacement = 'tab' | 'newWorkspace' | { addTo: string }

/**
 * The panes are there at once, since the next key is meant for them and not for the terminal that had the focus. Never
 * fails: what goes wrong ends in a toast, and the sessions placed until then stay.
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

/** The first time for a host, only after a warning. */
export async function openTelnet(host: SavedHost): Promise<void> {
  try {
    const proceed = () => void tabs.openSession(hostSpec(host, 'telnet'))
    if (await invoke('telnet.warned', { hostId: host.id })) proceed()
    else openDialog({ kind: 'telnetWarning', hostId: host.id, label: host.label, proceed })
  } catch (error) {
    notifyPaneLimit(error, failedTitle(host))
  }
}

/** Mosh takes the place of SSH where the host or one of its groups enables it. The runtime connects only idle panes. */
async function chooseProtocol(paneId: string, host: SavedHost): Promise<void> {
  patchPane(paneId, { state: 'connecting' })
  const isWaiting = () => paneStatus(paneId).state === 'connecting' && tabs.getPane(paneId) !== undefined
  try {
    const { moshEnabled } = await invoke('hosts.resolve', { hostId: host.id })
    if (isWaiting()) patchPane(paneId, { state: 'idle' })
    tabs.setProtocol(paneId, moshEnabled.value ? 'mosh' : 'ssh')
  } catch (error) {
    if (isWaiting()) failPane(paneId, error)
    notifyError(error, failedTitle(host))
  }
}

const hostSpec = ({ id: hostId, label }: SavedHost, protocol: 'ssh' | 'telnet'): TerminalSpec => ({
  target: { hostId },
  protocol,
  title: label,
})

const failedTitle = ({ label }: SavedHost): string => i18n.t('hosts:connect.failedTitle', { label })
