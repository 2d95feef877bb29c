import { useEffect, useEffectEvent, useState } from 'react'
import type { ConnectLink } from '#core-model/connect/connect-input'
import { invoke, on } from '../../bridge.ts'
import { getTabRenderer, useRegistered } from '../../frame/registry.ts'
import { i18n } from '../../i18n/i18n.ts'
import { linkTargetLabel } from '../../format/ssh-text.ts'
import { ignoreFailure } from '../../state/subscriptions.ts'
import { useIsAppBlocked } from '../../state/lock.ts'
import { notifyError } from '../../workspace/notices.ts'
import { openHosts } from '../../workspace/open-hosts.ts'
import { openConnectLink } from '../../workspace/open-link.ts'
import { LinkDialog } from './LinkDialog.tsx'

/** Opens saved hosts at the request of the command line. */
export function CliOpenHosts() {
  useTake('cli.pending', async () => openHosts(await invoke('cli.take')))
  return null
}

/** Any program or page can open a link, so each one needs the person's consent. */
export function OpenLinkHost() {
  const [{ links, answered }, setQueue] = useState({ links: [] as ConnectLink[], answered: 0 })
  useTake('link.pending', async () => {
    const taken = await invoke('links.take')
    if (taken.length > 0) setQueue((queue) => ({ ...queue, links: [...queue.links, ...taken] }))
  })
  const [link] = links
  if (useIsAppBlocked() || !link) return null

  const drop = () => setQueue((queue) => ({ links: queue.links.slice(1), answered: queue.answered + 1 }))
  // The dialog closes first, because the connection may ask questions in the pane behind it.
  const connect = () => {
    drop()
    void connectTo(link)
  }
  return <LinkDialog key={answered} link={link} others={links.length - 1} onCancel={drop} onConnect={connect} />
}

async function connectTo(link: ConnectLink): Promise<void> {
  const result = await openConnectLink(link)
  if (!result.ok && result.message)
    notifyError(result.message, i18n.t('hosts:quickConnect.failedTitle', { target: linkTargetLabel(link) }))
}

/** The first window to ask gets all pending requests, so a window asks only while it can open terminals. */
function useTake(event: 'cli.pending' | 'link.pending', take: () => Promise<void>): void {
  const hasTerminals = useRegistered(getTabRenderer) !== undefined
  const canOpen = !useIsAppBlocked() && hasTerminals
  const takeNow = useEffectEvent(() => ignoreFailure(take()))
  useEffect(() => {
    if (!canOpen) return undefined
    takeNow()
    return on(event, () => takeNow())
  }, [event, canOpen])
}
