import type { ReactNode } from 'react'
import { useTranslation } from 'react-i18next'
import type { PromptProps } from '../../frame/registry.ts'
import { Button } from '../../kit/controls/Button.tsx'
import { CodeBlock } from '../../kit/display/CodeBlock.tsx'
import { Notice } from '../../kit/display/Notice.tsx'
import { PromptDialog } from './PromptDialog.tsx'
import { hostText } from './wording.ts'

// Cancel has the focus in both: an Enter that was meant for something else trusts no key.

const smallPrintClass = 'font-mono text-xs wrap-anywhere text-muted select-text'

export function HostkeyNewPrompt({ prompt: { payload }, respond }: PromptProps<'hostkey-new'>) {
  const { t } = useTranslation(['knownhosts', 'common'])
  const host = hostText(payload)
  return (
    <PromptDialog
      title={t('hostkeyNew.title', { host })}
      description={t('hostkeyNew.body', { host: payload.host, port: payload.port })}
      footer={
        <>
          <Button autoFocus onClick={() => respond({ accept: false })}>
            {t('common:actions.cancel')}
          </Button>
          <Button variant="primary" onClick={() => respond({ accept: true })}>
            {t('hostkeyNew.accept')}
          </Button>
        </>
      }
    >
      <dl className="grid grid-cols-[auto_1fr] gap-x-4 gap-y-1 wrap-anywhere">
        <dt className="text-muted">{t('fields.label')}</dt>
        <dd className="select-text">{host}</dd>
        <dt className="text-muted">{t('fields.keyType')}</dt>
        <dd className="select-text">{payload.keyType}</dd>
      </dl>
      <Fingerprint label={t('hostkeyNew.fingerprint', { type: payload.keyType })} text={payload.fingerprintSha256}>
        <p className={smallPrintClass}>{payload.fingerprintMd5}</p>
      </Fingerprint>
      {payload.cert && (
        <p className="wrap-anywhere">
          {t('fields.certPrincipals', { principals: payload.cert.principals.join(', ') })}
        </p>
      )}
    </PromptDialog>
  )
}

export function HostkeyChangedPrompt({ prompt: { payload }, respond }: PromptProps<'hostkey-changed'>) {
  const { t } = useTranslation(['knownhosts', 'common'])
  const host = hostText(payload)
  return (
    <PromptDialog
      title={t('hostkeyChanged.title', { host })}
      footer={
        <>
          <Button autoFocus onClick={() => respond({ accept: false })}>
            {t('common:actions.cancel')}
          </Button>
          <Button
            variant="danger"
            disabled={!payload.canReplace}
            onClick={() => respond({ accept: true, replace: true })}
          >
            {t('hostkeyChanged.replace')}
          </Button>
        </>
      }
    >
      <Notice tone="danger">{t('hostkeyChanged.warning', { host })}</Notice>
      <Fingerprint label={t('hostkeyChanged.newKey', { type: payload.keyType })} text={payload.fingerprintSha256} />
      <Fingerprint label={t('hostkeyChanged.oldKey')} text={payload.oldFingerprintSha256}>
        <p className={smallPrintClass}>{`${payload.host}:${payload.port}`}</p>
      </Fingerprint>
    </PromptDialog>
  )
}

function Fingerprint({ label, text, children }: { label: string; text: string; children?: ReactNode }) {
  return (
    <div className="flex flex-col gap-1.5">
      <p className="text-muted">{label}</p>
      <CodeBlock>{text}</CodeBlock>
      {children}
    </div>
  )
}
