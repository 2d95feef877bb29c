/*
 * Puts a machine's host key before the user and sends back whether to accept it. One prompt
 * handles a key that was not known, including the case where a different known key comes along,
 * and the other handles a key that replaces an old one. Both hand their text and buttons to
 * `Question`, which shows them inside a connect screen or as a dialog. Refusing sends `accept:
 * false`; the accepting buttons add `once` or `replace` where the answer needs it.
 */
import { type ReactNode, use } from 'react'
import { useTranslation } from 'react-i18next'
import type { PromptProps } from '../../frame/registry.ts'
import { Button } from '../../kit/controls/Button.tsx'
import { CodeBlock } from '../../kit/display/CodeBlock.tsx'
import { Notice } from '../../kit/display/Notice.tsx'
import { PlaceContext, Question } from './Question.tsx'
import { hostText } from './wording.ts'

const smallPrintClass = 'font-mono text-xs wrap-anywhere text-muted select-text'

/**
 * A `knownKey` in the payload turns this into the sterner variant: other title, danger notice,
 * danger button and a second fingerprint to compare with. Without it, the description names the
 * address instead.
 */
export function HostkeyNewPrompt({ prompt: { payload }, respond }: PromptProps<'hostkey-new'>) {
  const { t } = useTranslation(['knownhosts', 'connect'])
  // The label and key type list appears only in the dialog. In a connect screen the "once" button
  // takes `canReplace` too, and the closing text explains which case applies.
  const isInPlace = use(PlaceContext) !== null
  const { keyType: type, knownKey, canReplace, cert } = payload
  // With label "ada@web", host "web" and port 22 this gives "web:22"; the label "Shop" stays
  // "Shop". The description takes host and port straight from the payload, so a label never hides
  // the address there.
  const host = hostText(payload)
  return (
    <Question
      startsOnCancel
      title={knownKey ? t('hostkeyOther.title', { host }) : t('hostkeyNew.title', { host })}
      description={!knownKey && t('hostkeyNew.body', { host: payload.host, port: payload.port })}
      onRefuse={() => respond({ accept: false })}
      buttons={
        <>
          {isInPlace && canReplace && (
            <Button onClick={() => respond({ accept: true, once: true })}>{t('connect:hostkey.once')}</Button>
          )}
          <Button variant={knownKey ? 'danger' : 'primary'} onClick={() => respond({ accept: true })}>
            {t('hostkeyNew.accept')}
          </Button>
        </>
      }
    >
      {knownKey && <Notice tone="danger">{t('hostkeyOther.warning', { host })}</Notice>}
      {!isInPlace && (
        <dl className="grid grid-cols-[auto_1fr] gap-x-4 gap-y-1 wrap-anywhere">
          <dt className="text-muted">{t('fields.label')}</dt>
          <dd className="select-text">{host}</dd>
          <dt className="text-muted">{t('fields.keyType')}</dt>
          <dd className="select-text">{type}</dd>
        </dl>
      )}
      <Fingerprint
        label={knownKey ? t('hostkeyChanged.newKey', { type }) : t('hostkeyNew.fingerprint', { type })}
        text={payload.fingerprintSha256}
      >
        <p className={smallPrintClass}>{payload.fingerprintMd5}</p>
      </Fingerprint>
      {knownKey && (
        <Fingerprint label={t('hostkeyOther.knownKey', { type: knownKey.keyType })} text={knownKey.fingerprintSha256} />
      )}
      {cert && (
        <p className="wrap-anywhere">{t('fields.certPrincipals', { principals: cert.principals.join(', ') })}</p>
      )}
      {isInPlace && (
        <p className="text-sm text-muted">{t(canReplace ? 'connect:hostkey.meaning' : 'connect:hostkey.viewOnly')}</p>
      )}
    </Question>
  )
}

/**
 * Accepting here means replacing the old key. When `canReplace` is false that button is disabled,
 * which leaves refusal as the one possible answer.
 */
export function HostkeyChangedPrompt({ prompt: { payload }, respond }: PromptProps<'hostkey-changed'>) {
  const { t } = useTranslation('knownhosts')
  const host = hostText(payload)
  return (
    <Question
      startsOnCancel
      title={t('hostkeyChanged.title', { host })}
      onRefuse={() => respond({ accept: false })}
      buttons={
        <Button
          variant="danger"
          disabled={!payload.canReplace}
          onClick={() => respond({ accept: true, replace: true })}
        >
          {t('hostkeyChanged.replace')}
        </Button>
      }
    >
      <Notice tone="danger">{t('hostkeyChanged.warning', { host })}</Notice>
      <Fingerprint label={t('hostkeyChanged.newKey', { type: payload.keyType })} text={payload.fingerprintSha256} />
      <Fingerprint label={t('hostkeyChanged.oldKey')} text={payload.oldFingerprintSha256}>
        <p className={smallPrintClass}>{`${payload.host}:${payload.port}`}</p>
      </Fingerprint>
    </Question>
  )
}

/**
 * Children go below the code block as further detail, such as the MD5 fingerprint or the address.
 */
function Fingerprint({ label, text, children }: { label: string; text: string; children?: ReactNode }) {
  return (
    <div className="flex flex-col gap-1.5">
      <p className="text-sm text-muted">{label}</p>
      <CodeBlock>{text}</CodeBlock>
      {children}
    </div>
  )
}
