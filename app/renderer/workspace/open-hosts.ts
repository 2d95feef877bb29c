import { isSame } from '#core-model/canonical-json'
import { isTelnetHost } from '#core-model/hosts/route'
import { invoke } from '../bridge.ts'
import { i18n } from '../i18n/i18n.ts'
import { holdKeys } from '../kit/layers/hold-keys.ts'
import { hostName } from '../state/host-names.ts'
import { openDialog } from './dialogs.ts'
import { notifyError, notifyPaneLimit } from './notices.ts'
import type { TerminalSpec } from './panes.ts'
import { connect } from './runtime/connection.ts'
import { useWorkspaceStatus } from './status.ts'
import { tabOps } from './tab-ops.ts'
import { tabs } from './tabs.ts'

interface SavedHost {
  id: string
  label: string
}

/** One tab for each host, all together in a new tab, or beside the focused pane of an existing tab. */
export type HostPlacement = 'tab' | 'newWorkspace' | { addTo: string }

/**
 * Opens nothing before it is known how each host is reached: a pane that closed again would leave whoever types on in
 * another machine's terminal. Never fails: an error shows as a toast.
 */
export async function openHosts(
  hosts: readonly SavedHost[],
  placement: HostPlacement = 'tab',
  findSpec = hostSpecOf,
): Promise<void> {
  if (hosts.length === 0) return
  const typeHeldKeys = holdKeys()
  const found = hosts.map((host) =>
    findSpec(host).catch((error: unknown) => {
      notifyError(error, failedTitle(host))
      return undefined
    }),
  )
  const specs = (await Promise.all(found)).filter((spec) => spec !== undefined)
  await typeHeldKeys(() => {
    try {
      const where = typeof placement === 'object' ? { tabId: placement.addTo } : undefined
      if (placement !== 'newWorkspace') for (const spec of specs) openOrResume(spec, where)
      else if (specs.length > 0) tabOps.openWorkspace(specs)
      return specs.length > 0
    } catch (error) {
      notifyPaneLimit(error, hosts.length === 1 ? failedTitle(hosts[0]!) : undefined)
      return false
    }
  })
}

/** A terminal of the last session that still waits for the host is connected, instead of opening one beside it. */
function openOrResume(spec: TerminalSpec, where?: { tabId: string }): void {
  const waiting = Object.keys(useWorkspaceStatus.getState().pendingConnect).find((paneId) => {
    const pane = tabs.getPane(paneId)
    return pane?.kind === 'terminal' && pane.spec.protocol === spec.protocol && isSame(pane.spec.target, spec.target)
  })
  if (where || !waiting) return void tabs.openSession(spec, where)
  tabs.focusPane(waiting)
  void connect(waiting)
}

export const openTelnet = (host: SavedHost): Promise<void> => openHosts([host], 'tab', telnetSpecOf)

/**
 * Uses Mosh instead of SSH if the host or one of its groups enables it, and telnet if it has nothing else. Undefined if
 * the host cannot be opened without a question.
 */
export async function hostSpecOf(host: SavedHost): Promise<TerminalSpec | undefined> {
  const resolved = await invoke('hosts.resolve', { hostId: host.id })
  if (isTelnetHost(resolved) && !(await hasUsedSsh(host))) return telnetSpecOf(host)
  return specOf(host, resolved.moshEnabled.value ? 'mosh' : 'ssh')
}

/** Warns before the first connection to a host, which may be declined. */
async function telnetSpecOf(host: SavedHost): Promise<TerminalSpec | undefined> {
  const spec = specOf(host, 'telnet')
  if (await invoke('telnet.warned', { hostId: host.id })) return spec
  openDialog({
    kind: 'telnetWarning',
    hostId: host.id,
    label: hostName(host),
    proceed: () => void tabs.openSession(spec),
  })
  return undefined
}

/** Only a connection over SSH detects the system. */
async function hasUsedSsh({ id }: SavedHost): Promise<boolean> {
  const host = await invoke('entities.get', { id })
  return host?.type === 'host' && host.osId !== undefined
}

const specOf = ({ id: hostId, label }: SavedHost, protocol: TerminalSpec['protocol']): TerminalSpec => ({
  target: { hostId },
  protocol,
  title: label,
})

const failedTitle = (host: SavedHost): string => i18n.t('hosts:connect.failedTitle', { label: hostName(host) })
