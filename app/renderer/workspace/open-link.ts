import type { ConnectLink, QuickAddress } from '#core-model/connect/connect-input'
import type { QuickTarget, SessionTarget } from '#core-model/connect/session-request'
import { invoke } from '../bridge.ts'
import { getPane } from '../frame/registry.ts'
import { i18n } from '../i18n/i18n.ts'
import { holdKeys } from '../kit/layers/hold-keys.ts'
import { toast } from '../kit/layers/toast.ts'
import { linkPort, linkTargetLabel } from '../format/ssh-text.ts'
import { notifyError } from './notices.ts'
import { hostSpecOf } from './open-hosts.ts'
import { sftpTitle } from './open-sftp.ts'
import { readySession } from './runtime/connection.ts'
import type { TerminalSpec } from './panes.ts'
import { paneStatus } from './status.ts'
import { tabs } from './tabs.ts'

export type LinkResult = { ok: true; paneId: string } | { ok: false; paneId: string; message: string | null }

/**
 * Opens a terminal, and settles when the attempt has ended. If it is not clear which machine is meant, nothing opens, and
 * the pane's id is empty. For an sftp link it opens a file pane, which shows its own errors: the account may have no
 * shell. `onTarget` gets the machine that was meant, before it is reached.
 */
export async function openConnectLink(
  link: ConnectLink,
  onTarget?: (target: SessionTarget, paneId: string) => void,
): Promise<LinkResult> {
  if (link.protocol === 'sftp' && getPane('sftp')) {
    try {
      const { target, label = linkTargetLabel(link) } = await invoke('session.target', link)
      const machine = 'hostId' in target ? target : { origin: { target, protocol: 'ssh' as const } }
      return { ok: true, paneId: tabs.openSftp({ title: sftpTitle(label), ...machine }) }
    } catch (error) {
      notifyError(error, failedTitle(link))
      return { ok: false, paneId: '', message: null }
    }
  }
  const typeHeldKeys = holdKeys()
  const spec = await specOf(link)
  let paneId = ''
  await typeHeldKeys(() => {
    if (spec) paneId = tabs.openSession(spec)
    return spec !== undefined
  })
  if (!spec) return { ok: false, paneId, message: null }
  onTarget?.(spec.target, paneId)
  const sessionId = await readySession(paneId)
  if (!sessionId) return { ok: false, paneId, message: paneStatus(paneId).error?.message ?? null }
  return { ok: true, paneId }
}

/** A typed name may be that of a saved host, or stand for a whole way in the person's ssh config. */
async function specOf(link: ConnectLink): Promise<TerminalSpec | undefined> {
  if (link.protocol === 'telnet') return { target: linkTarget(link), protocol: 'telnet' }
  try {
    const { target, label = '' } = await invoke('session.target', link)
    const found = 'quick' in target ? (target.quick.keyFiles?.length ?? 0) : 0
    if (found < link.keyFiles.length)
      toast({ title: i18n.t('hosts:quickConnect.keyMissing', { files: link.keyFiles.join(', ') }), variant: 'warning' })
    if ('hostId' in target) return await hostSpecOf({ id: target.hostId, label })
    // The name in the ssh config says more than the address that it stands for.
    const isAlias = 'quick' in target && target.quick.address !== link.address
    return { target, protocol: 'ssh', ...(isAlias && { title: link.address }) }
  } catch (error) {
    notifyError(error, failedTitle(link))
    return undefined
  }
}

const failedTitle = (link: ConnectLink): string =>
  i18n.t('hosts:quickConnect.failedTitle', { target: linkTargetLabel(link) })

/** An empty user name is asked for while connecting. */
function linkTarget(link: ConnectLink): { quick: QuickTarget } {
  const hop = ({ username, address, port }: QuickAddress) => ({ username: username ?? '', address, port: port ?? 22 })
  return { quick: { ...hop(link), port: linkPort(link), ...(link.jump.length > 0 && { jump: link.jump.map(hop) }) } }
}

export function noteUnsupported({ unsupported }: ConnectLink): void {
  if (unsupported.length === 0) return
  const title = i18n.t('hosts:quickConnect.unsupportedTitle', { count: unsupported.length })
  toast({ title, description: unsupported.join(' · ') })
}
