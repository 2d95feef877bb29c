/*
 * Shows where a connection link leads, over which jump hosts, and which of its parts are not used,
 * then reports the person's answer through two callbacks. It keeps no state, so the caller has to
 * move on to the next link.
 */
import type { MouseEvent } from 'react'
import { useTranslation } from 'react-i18next'
import type { ConnectLink } from '#core-model/connect/connect-input'
import { Button } from '../../kit/controls/Button.tsx'
import { CodeBlock } from '../../kit/display/CodeBlock.tsx'
import { Dialog } from '../../kit/layers/Dialog.tsx'
import { Notice } from '../../kit/display/Notice.tsx'
import { linkPort, linkTargetLabel } from '../../format/ssh-text.ts'

interface LinkDialogProps {
  link: ConnectLink
  /** How many more links are waiting. */
  others: number
  /**
   * Also called when the dialog itself asks to close, so every way out except the Connect button
   * counts as a refusal.
   */
  onCancel: () => void
  onConnect: () => void
}

/**
 * The user and port rows are always present. A missing user name is replaced by a text, and the
 * port comes from `linkPort` instead of straight from the link.
 */
export function LinkDialog({ link, others, onCancel, onConnect }: LinkDialogProps) {
  const { t } = useTranslation(['hosts', 'common'])
  // Hops are labelled as ssh targets whatever the protocol of the link itself.
  const hops = link.jump.map((hop) => linkTargetLabel({ ...hop, protocol: 'ssh' }))
  return (
    <Dialog
      open
      dismissible={false}
      onOpenChange={onCancel}
      title={t(`openLink.title.${link.protocol}`)}
      description={t('openLink.body')}
      footer={
        <>
          {others > 0 && <span className="mr-auto text-sm text-muted">{t('openLink.more', { count: others })}</span>}
          <Button autoFocus onClick={once(onCancel)}>
            {t('common:actions.cancel')}
          </Button>
          <Button variant="primary" onClick={once(onConnect)}>
            {t('quickConnect.connect')}
          </Button>
        </>
      }
    >
      <dl className="grid grid-cols-[auto_1fr] items-baseline gap-x-6 gap-y-1.5">
        <Fact label={t('openLink.host')} value={link.address} />
        <Fact label={t('openLink.user')} value={link.username ?? t('openLink.userAsked')} />
        <Fact label={t('openLink.port')} value={String(linkPort(link))} />
        {hops.length > 0 && <Fact label={t('openLink.jump')} value={hops.join(' → ')} />}
      </dl>
      {link.unsupported.length > 0 && (
        <>
          <Notice tone="warning">{t('openLink.unsupported', { count: link.unsupported.length })}</Notice>
          <CodeBlock>{link.unsupported.join('\n')}</CodeBlock>
        </>
      )}
    </Dialog>
  )
}

/**
 * The fragment keeps both elements direct children of the list, whose two grid columns they fill.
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
