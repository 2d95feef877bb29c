/*
 * Takes requests that come from outside the window, hosts from the command line or connection
 * links, and turns them into connections. Both kinds are fetched through one hook, which asks when
 * the window becomes able to open terminals and again on each pending event. Hosts are handed on
 * as one offer, while links wait in a queue whose first item is shown in a dialog until the person
 * answers.
 */
import { useEffect, useEffectEvent, useState, type MouseEvent } from 'react'
import { useTranslation } from 'react-i18next'
import type { ConnectLink } from '#core-model/connect/connect-input'
import { readableAddress } from '#core-model/text/shown-name'
import { invoke, on } from '../../bridge.ts'
import { linkTargetLabel } from '../../format/ssh-text.ts'
import { getTabRenderer, useRegistered } from '../../frame/registry.ts'
import { i18n } from '../../i18n/i18n.ts'
import { Button } from '../../kit/controls/Button.tsx'
import { CodeBlock } from '../../kit/display/CodeBlock.tsx'
import { Notice } from '../../kit/display/Notice.tsx'
import { takesKeys } from '../../kit/layers/focus.ts'
import { UnaskedDialog } from '../../kit/layers/UnaskedDialog.tsx'
import { acceptUnlessBusy } from '../../kit/layers/offers.ts'
import { leaveDialogs } from '../../kit/layers/leave-dialogs.ts'
import { hostName } from '../../state/host-names.ts'
import { useIsAppBlocked } from '../../state/lock.ts'
import { ignoreFailure } from '../../state/subscriptions.ts'
import { notifyError } from '../../workspace/notices.ts'
import { openHosts } from '../../workspace/open-hosts.ts'
import { openConnectLink } from '../../workspace/open-link.ts'

/** Opens saved hosts at the request of the command line. */
export function CliOpenHosts() {
  const { t } = useTranslation('hosts')
  useTake('cli.pending', async () => {
    const hosts = await invoke('cli.take')
    // The hook also asks when nothing has been announced, and another window may have been faster,
    // so an empty answer is normal.
    if (hosts.length === 0) return
    const title = t('cliOpen.title', { hosts: hosts.map(hostName).join(', ') })
    acceptUnlessBusy({ title, label: t('quickConnect.connect'), accept: () => void openHosts(hosts) })
  })
  return null
}

/** Any program or page can open a link, so each one needs the person's consent. */
export function OpenLinkHost() {
  // `answered` counts the links that have left the queue. It serves as the dialog's key, so the
  // next link gets a new dialog even if it is identical to the last.
  const [{ links, answered }, setQueue] = useState({ links: [] as ConnectLink[], answered: 0 })
  useTake('link.pending', async () => {
    const taken = await invoke('links.take')
    // Taken links are appended, since earlier ones may still be waiting for an answer.
    if (taken.length > 0) setQueue((queue) => ({ ...queue, links: [...queue.links, ...taken] }))
  })
  const [link] = links
  // A blocked app hides the dialog but keeps the queue, so the same link returns afterwards. The
  // hook stands before `||` because React needs it called on every render.
  if (useIsAppBlocked() || !link) return null

  const drop = () => setQueue((queue) => ({ links: queue.links.slice(1), answered: queue.answered + 1 }))
  // All dialogs close first, because the connection may ask questions in the pane behind them.
  const connect = () =>
    leaveDialogs(() => {
      // The link leaves the queue before the connection starts, so a failure does not bring its
      // dialog back.
      drop()
      void connectTo(link)
    })
  return <LinkDialog key={answered} link={link} others={links.length - 1} onCancel={drop} onConnect={connect} />
}

async function connectTo(link: ConnectLink): Promise<void> {
  const result = await openConnectLink(link)
  // A failure without a message ends here without a notification.
  if (!result.ok && result.message)
    notifyError(result.message, i18n.t('hosts:quickConnect.failedTitle', { target: linkTargetLabel(link) }))
}

/** The first window to ask gets all pending requests, so a window asks only while it can open terminals. */
function useTake(event: 'cli.pending' | 'link.pending', take: () => Promise<void>): void {
  // Undefined until a tab renderer is registered. Requests taken before that would have nowhere to
  // open.
  const hasTerminals = useRegistered(getTabRenderer) !== undefined
  const canOpen = !useIsAppBlocked() && hasTerminals
  // Calls the `take` of the latest render, although it is a new function each time, without making
  // the effect subscribe again.
  const takeNow = useEffectEvent(() => ignoreFailure(take()))
  useEffect(() => {
    if (!canOpen) return undefined
    // Requests may have arrived before the subscription below, and their event would have been
    // missed.
    takeNow()
    return on(event, () => takeNow())
  }, [event, canOpen])
}

interface LinkDialogProps {
  link: ConnectLink
  /** How many more links are waiting. */
  others: number
  onCancel: () => void
  onConnect: () => void
}

/**
 * Both buttons answer through `once`. A key press has a click count of 0 and a first click 1, so
 * both pass, while the second click of a double click has 2 and is ignored.
 */
function LinkDialog({ link, others, onCancel, onConnect }: LinkDialogProps) {
  const { t } = useTranslation(['hosts', 'common'])
  // The label needs a protocol, which is always ssh for a hop. A jump to gate on port 2200 reads
  // gate:2200.
  const hops = link.jump.map((hop) => linkTargetLabel({ ...hop, protocol: 'ssh' }))
  return (
    <UnaskedDialog
      title={t(`openLink.title.${link.protocol}`)}
      description={t('openLink.body')}
      footer={
        <>
          {others > 0 && <span className="mr-auto text-sm text-muted">{t('openLink.more', { count: others })}</span>}
          <Button {...takesKeys} onClick={once(onCancel)}>
            {t('common:actions.cancel')}
          </Button>
          <Button variant="primary" onClick={once(onConnect)}>
            {t('quickConnect.connect')}
          </Button>
        </>
      }
    >
      <dl className="grid grid-cols-[auto_1fr] items-baseline gap-x-6 gap-y-1.5">
        <Fact label={t('openLink.host')} value={readableAddress(link.address)} />
        {/* What the link does not say may be saved for this host. */}
        {link.username !== null && <Fact label={t('openLink.user')} value={link.username} />}
        {link.port !== null && <Fact label={t('openLink.port')} value={String(link.port)} />}
        {hops.length > 0 && <Fact label={t('openLink.jump')} value={hops.join(' → ')} />}
      </dl>
      {link.unsupported.length > 0 && (
        <>
          <Notice tone="warning">{t('openLink.unsupported', { count: link.unsupported.length })}</Notice>
          <CodeBlock>{link.unsupported.join('\n')}</CodeBlock>
        </>
      )}
    </UnaskedDialog>
  )
}

/**
 * The value wraps at any character, so a long address breaks into lines instead of running out of
 * its column.
 */
function Fact({ label, value }: { label: string; value: string }) {
  return (
    <>
      <dt className="text-muted">{label}</dt>
      <dd className="font-mono wrap-anywhere select-text">{value}</dd>
    </>
  )
}

/** The next link's dialog opens under the pointer, where the second click of a double click must not answer it. */
const once = (answer: () => void) => (event: MouseEvent) => event.detail <= 1 && answer()
