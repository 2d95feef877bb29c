/*
 * Shows a connection's questions about host keys, logins and key passphrases, and passes each
 * answer back. ConnectPrompt binds respond to the prompt's id and provides PlaceContext; the
 * prompt components can also be used without it, and a null context then means they stand in a
 * dialog. Each hands its title, buttons and refusal to Question. Refusing sends cancel for a login
 * or passphrase and accept: false for a host key. The helpers at the end settle how a machine is
 * named and whether a login question is for a password, and two exported predicates classify
 * prompts for other code.
 */
import { type ReactNode, use, useEffect, useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { isPasswordPrompt } from '#core-model/connect/password-prompt'
import type { PromptKind, PromptPayload, PromptResponse } from '#core-model/connect/prompts'
import { type WarpgateApproval as Approval, warpgateApproval } from '#core-model/connect/warpgate'
import { readableAddress } from '#core-model/text/shown-name'
import { invoke } from '../../bridge.ts'
import { formatConnectText } from '../../format/connect.ts'
import { labelNamesUser } from '../../format/ssh-text.ts'
import type { PromptProps } from '../../frame/registry.ts'
import { i18n } from '../../i18n/i18n.ts'
import { Button } from '../../kit/controls/Button.tsx'
import { Checkbox } from '../../kit/controls/Checkbox.tsx'
import { Input } from '../../kit/controls/Input.tsx'
import { Badge } from '../../kit/display/Badge.tsx'
import { CodeBlock } from '../../kit/display/CodeBlock.tsx'
import { ErrorText } from '../../kit/display/ErrorText.tsx'
import { OutsideLink, OutsideText } from '../../kit/display/OutsideText.tsx'
import { Notice } from '../../kit/display/Notice.tsx'
import { Field } from '../../kit/forms/Field.tsx'
import { Form } from '../../kit/forms/Form.tsx'
import { reportError } from '../../kit/layers/toast.ts'
import { useKept } from '../../state/kept.ts'
import { type Prompt, usePromptsStore } from '../../state/prompts.ts'
import { type Place, PlaceContext, Question } from './Question.tsx'

const smallPrintClass = 'font-mono text-xs wrap-anywhere text-muted select-text'

/**
 * One shared array, so the starting value is the same reference on each render. It must never be
 * changed in place.
 */
const NOTHING_TYPED: string[] = []

/** Who asks a question. */
const SOURCES = { password: 'app', 'keyboard-interactive': 'server', 'security-key-pin': 'local' } as const

/**
 * A connection's question inside its connect screen. Use a different key for each prompt, so that no typed text carries
 * over.
 */
export function ConnectPrompt({ prompt, ...place }: Place & { prompt: Prompt }) {
  // Looks up the store at the time of the answer, without subscribing to it. Every render makes a
  // new function, which matters to the effect in AuthPrompt.
  const respond = (response: PromptResponse<PromptKind>) =>
    usePromptsStore.getState().respond(prompt.promptId, response)
  return (
    <PlaceContext value={place}>
      {prompt.kind === 'hostkey-new' && <HostkeyNewPrompt prompt={prompt} respond={respond} />}
      {prompt.kind === 'hostkey-changed' && <HostkeyChangedPrompt prompt={prompt} respond={respond} />}
      {prompt.kind === 'auth' && <AuthPrompt prompt={prompt} respond={respond} />}
      {prompt.kind === 'passphrase' && <PassphrasePrompt prompt={prompt} respond={respond} />}
    </PlaceContext>
  )
}

export function AuthPrompt({ prompt: { promptId, payload }, respond }: PromptProps<'auth'>) {
  const { t } = useTranslation(['prompts', 'forms'])
  const { label, username, prompts, jump, sudo, isRetry, attemptsLeft } = payload
  // The typed text is held by prompt id instead of in local state. It starts as an empty list,
  // whatever the number of questions.
  const [typed, setTyped] = useKept<string[]>(promptId, 'answers', NOTHING_TYPED, true)
  // Fills the list up to one entry per question. With two questions and nothing typed this is ['',
  // ''], and typing x in the second stores ['', 'x']. Calling with on the empty list itself would
  // throw a RangeError, because index 1 is out of range.
  const answers = prompts.map((_, at) => typed[at] ?? '')
  const [save, setSave] = useState(false)
  const { password, source, showUser } = authPromptView(payload)
  // Only a keyboard-interactive login can carry an approval. When there is one, a round without
  // questions stays open for the person to confirm.
  const approval = payload.kind === 'keyboard-interactive' ? warpgateApproval(payload) : null
  // The checkbox needs the payload's permission and a password question; otherwise no choice about
  // saving is sent.
  const canSave = payload.canSave && password

  // A server may send a round without questions, which still needs an answer.
  const isEmptyRound = prompts.length === 0 && !approval
  // respond changes identity between renders and restarts the effect below, so this ref makes sure
  // that an empty round is answered once.
  const isAnswered = useRef(false)
  useEffect(() => {
    if (!isEmptyRound || isAnswered.current) return
    isAnswered.current = true
    respond({ answers: [] })
  }, [isEmptyRound, respond])
  // Placed after the hooks, since their order must not differ between renders.
  if (isEmptyRound) return null

  // The first match wins. A sudo question for a password gets the sudo title, with the plain label
  // and no mention of a jump host.
  function title(): string {
    if (sudo) return t('auth.sudoTitle', { host: label })
    if (source === 'local') return t('auth.securityKeyTitle')
    if (password) return t('auth.passwordTitle', { host: hopName(label, jump) })
    return label ? t('auth.titleFor', { host: hopName(label, jump) }) : t('auth.title')
  }

  // A question of kind password gets the application's label instead of the payload's text, and so
  // does a request for the username. Any other question is shown in its own words, with a badge
  // that names the security key, the jump host or the server as its source.
  function labelOf(question: string) {
    if (source === 'app') return t('auth.passwordLabel')
    if (payload.asksForUsername) return t('teamHostChanged.fields.username')
    return (
      <span className="flex flex-wrap items-center gap-x-2 gap-y-1">
        {/* However long it is, who asks stands beside the field. */}
        <span className="max-h-[4lh] overflow-y-auto wrap-anywhere select-text">{question}</span>
        <Badge tone={source === 'local' ? 'primary' : 'warning'}>
          {source === 'local' ? t('auth.sourceLocal') : jump ? t('auth.sourceJump') : t('auth.sourceServer')}
        </Badge>
      </span>
    )
  }

  function submit(): void {
    // The save property is left out altogether when the checkbox was not offered, because
    // spreading a false value adds nothing.
    respond({ answers, ...(canSave && { save }) })
  }

  // The button lies outside the form and submits it through promptId. For a password, isRetry and
  // attemptsLeft choose the error: a retry with 2 attempts left shows the count, and a retry
  // without a count shows the general text. The message about a refused saved password is held
  // back on a retry.
  return (
    <Question
      title={title()}
      description={showUser && (sudo ? t('auth.sudoUser', { username }) : t('auth.user', { username }))}
      jobId={payload.jobId}
      onRefuse={() => respond({ cancel: true })}
      buttons={
        <>
          {sudo && payload.canUseSaved && (
            <Button onClick={() => respond({ answers: [], useSaved: true })}>{t('auth.useSaved')}</Button>
          )}
          <Button type="submit" form={promptId} variant="primary">
            {t('auth.submit')}
          </Button>
        </>
      }
    >
      <Form id={promptId} onSubmit={submit} className="flex flex-col gap-4">
        {password && attemptsLeft && <ErrorText>{t('auth.wrongPassword', { count: attemptsLeft })}</ErrorText>}
        {password && isRetry && !attemptsLeft && <ErrorText>{t('auth.wrongAgain')}</ErrorText>}
        {password && payload.savedRefused && !isRetry && <ErrorText>{t('auth.savedRefused')}</ErrorText>}
        {payload.differ && <ErrorText>{t('forms:errors.passwordMismatch')}</ErrorText>}
        {payload.instruction && !payload.asksForUsername && (
          <OutsideText from={formatConnectText({ key: 'asks.says', params: { host: label } })}>
            {payload.instruction}
          </OutsideText>
        )}
        {approval && <WarpgateApproval approval={approval} />}
        {prompts.map(({ prompt, echo }, at) => (
          <Field key={at} label={labelOf(prompt)} htmlFor={`${promptId}-${at}`} help="prompt.password">
            <Input
              id={`${promptId}-${at}`}
              type={echo ? 'text' : 'password'}
              // Scrolls to its label as well.
              className="scroll-mt-32"
              value={answers[at]}
              onChange={(event) => setTyped(answers.with(at, event.target.value))}
            />
          </Field>
        ))}
        {canSave && (
          <Checkbox label={t('auth.save')} help="prompt.savePassword" checked={save} onCheckedChange={setSave} />
        )}
      </Form>
    </Question>
  )
}

/**
 * Asks for the passphrase of a key. The person can submit one, skip where the payload allows it,
 * or cancel, and these are three different responses: skipping sends an empty passphrase without
 * remember, while refusing sends cancel.
 */
export function PassphrasePrompt({ prompt: { promptId, payload }, respond }: PromptProps<'passphrase'>) {
  const { t } = useTranslation('prompts')
  // A null context means that no ConnectPrompt surrounds this one. It decides the first state of
  // the remember box and whether the attempt number is shown.
  const isDialog = use(PlaceContext) === null
  const [passphrase, setPassphrase] = useKept(promptId, 'passphrase', '', true)
  // The key may open the way to every host of the job. A terminal asks for itself.
  const [remember, setRemember] = useState(isDialog && payload.jobId !== undefined)
  // From the second attempt on, an error says that the passphrase was wrong. Only a dialog adds
  // the number of the attempt as its description.
  const { keyLabel: key, hopLabel, jump, attempt } = payload

  // Uses as much as is known: neither name, the key alone, or the key with its host. A host
  // without a key name still gets the plain title.
  function title(): string {
    if (!key) return t('passphrase.title')
    if (!hopLabel) return t('passphrase.titleKey', { key })
    return t('passphrase.titleKeyHost', { key, host: hopName(hopLabel, jump) })
  }

  function submit(): void {
    respond({ passphrase, remember })
  }

  return (
    <Question
      title={title()}
      description={isDialog && attempt > 1 && t('passphrase.attempt', { attempt })}
      jobId={payload.jobId}
      onRefuse={() => respond({ cancel: true })}
      buttons={
        <>
          {payload.canSkip && <Button onClick={() => respond({ passphrase: '' })}>{t('passphrase.skip')}</Button>}
          <Button type="submit" form={promptId} variant="primary">
            {t('passphrase.submit')}
          </Button>
        </>
      }
    >
      <Form id={promptId} onSubmit={submit} className="flex flex-col gap-4">
        {attempt > 1 && <ErrorText>{t('passphrase.wrong')}</ErrorText>}
        <Field label={t('passphrase.label')} htmlFor={`${promptId}-text`} help="prompt.passphrase">
          <Input
            id={`${promptId}-text`}
            type="password"
            value={passphrase}
            onChange={(event) => setPassphrase(event.target.value)}
          />
        </Field>
        <Checkbox
          label={t('passphrase.remember')}
          help="prompt.rememberPassphrase"
          checked={remember}
          onCheckedChange={setRemember}
        />
      </Form>
    </Question>
  )
}

/**
 * Handles an unknown host key. If knownKey is set, the machine already has a different key on
 * record, so the title, the warning and the danger button change and both fingerprints are shown
 * for comparison.
 */
export function HostkeyNewPrompt({ prompt: { payload }, respond }: PromptProps<'hostkey-new'>) {
  const { t } = useTranslation(['knownhosts', 'connect'])
  // In place, the list with the host and key type is left out and a line about the meaning of the
  // choice is added.
  const isInPlace = use(PlaceContext) !== null
  // In place, canReplace decides between two closing texts and whether accepting once is offered.
  // The button for another machine depends on it everywhere.
  const { keyType: type, knownKey, canReplace, cert } = payload
  const host = hostText(payload)
  // The accepting buttons differ in their flags: once for this time, isOther for a different
  // machine at the same address, and neither for plain acceptance.
  return (
    <Question
      title={knownKey ? t('hostkeyOther.title', { host }) : t('hostkeyNew.title', { host })}
      description={!knownKey && t('hostkeyNew.body', { host: readableAddress(payload.host), port: payload.port })}
      jobId={payload.jobId}
      onRefuse={() => respond({ accept: false })}
      buttons={
        <>
          {isInPlace && canReplace && (
            <Button onClick={() => respond({ accept: true, once: true })}>{t('connect:hostkey.once')}</Button>
          )}
          <OtherMachineButton payload={payload} onSelect={() => respond({ accept: true, isOther: true })} />
          <Button variant={knownKey ? 'danger' : 'primary'} onClick={() => respond({ accept: true })}>
            {t('hostkeyNew.accept')}
          </Button>
        </>
      }
    >
      {knownKey && <KeyWarning payload={payload} warning={t('hostkeyOther.warning', { host })} />}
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
 * Handles a key that differs from the recorded one. Accepting must say how: replace: true puts the
 * new key in place of the old, and isOther: true says that this is another machine. Replacing is
 * disabled unless the payload allows it.
 */
export function HostkeyChangedPrompt({ prompt: { payload }, respond }: PromptProps<'hostkey-changed'>) {
  const { t } = useTranslation('knownhosts')
  const host = hostText(payload)
  return (
    <Question
      title={t('hostkeyChanged.title', { host })}
      jobId={payload.jobId}
      onRefuse={() => respond({ accept: false })}
      buttons={
        <>
          <OtherMachineButton payload={payload} onSelect={() => respond({ accept: true, isOther: true })} />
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
      <KeyWarning payload={payload} warning={t('hostkeyChanged.warning', { host })} />
      <Fingerprint label={t('hostkeyChanged.newKey', { type: payload.keyType })} text={payload.fingerprintSha256} />
      <Fingerprint label={t('hostkeyChanged.oldKey')} text={payload.oldFingerprintSha256}>
        <p className={smallPrintClass}>{`${readableAddress(payload.host)}:${payload.port}`}</p>
      </Fingerprint>
    </Question>
  )
}

/**
 * Covers both kinds of prompt, so the helpers that take it can read only the fields the two
 * payloads share.
 */
type HostKeyPayload = PromptPayload<'hostkey-new' | 'hostkey-changed'>

/** Customers' networks often have the same private addresses. */
function KeyWarning({ payload, warning }: { payload: HostKeyPayload; warning: string }) {
  const { t } = useTranslation('knownhosts')
  const names = { host: hostText(payload), address: readableAddress(payload.host) }
  // This case has its own message, which takes the place of the caller's warning. Any other
  // sameAddress value keeps the warning and adds a paragraph below it.
  if (payload.sameAddress === 'their-key') return <Notice tone="danger">{t('sameAddress.theirKey', names)}</Notice>
  return (
    <>
      <Notice tone="danger">{warning}</Notice>
      {payload.sameAddress && <p>{t('sameAddress.newKey', names)}</p>}
    </>
  )
}

function OtherMachineButton({ payload, onSelect }: { payload: HostKeyPayload; onSelect: () => void }) {
  const { t } = useTranslation('knownhosts')
  // Offered only if the key is new at an address in use elsewhere and the payload permits a
  // change. With their-key the button is missing, even if canReplace is true.
  if (payload.sameAddress !== 'new-key' || !payload.canReplace) return null
  return <Button onClick={onSelect}>{t('sameAddress.isOther')}</Button>
}

/** The host has refused a password. The login may need something else. */
export const isPasswordRefused = ({ kind, payload }: Prompt): boolean =>
  kind === 'auth' && isPasswordPrompt(payload) && (payload.isRetry || payload.savedRefused) === true

/** The machine's host key differs from the known one. */
export const isHostKeyMismatch = ({ kind, payload }: Prompt): boolean =>
  kind === 'hostkey-changed' || (kind === 'hostkey-new' && payload.knownKey !== undefined)

/** Only opens the browser: after approving there, the person continues with the dialog's own button. */
function WarpgateApproval({ approval: { url, securityKey } }: { approval: Approval }) {
  // Opening the address does not answer the prompt. A failure to open it is reported, and the link
  // stays visible. Without questions, the dialog's submit button then sends an empty answers list.
  const { t } = useTranslation('prompts')
  return (
    <section aria-label={t('auth.warpgate.title')} className="flex flex-col items-start gap-2 rounded-lg border p-3">
      <p>{t('auth.warpgate.lead')}</p>
      <OutsideLink url={url} />
      {securityKey && <p className="text-warning">{t('auth.warpgate.key', { key: securityKey })}</p>}
      <Button onClick={() => void invoke('shell.openExternal', { url }).catch(reportError)}>
        {t('auth.warpgate.open')}
      </Button>
      <p className="text-sm text-muted">{t('auth.warpgate.after')}</p>
    </section>
  )
}

/**
 * The children stand outside the inner block, so small print such as the MD5 fingerprint is not
 * part of what the status role announces.
 */
function Fingerprint({ label, text, children }: { label: string; text: string; children?: ReactNode }) {
  // In place there is no dialog to announce the content, so the status role makes a screen reader
  // read the label and the fingerprint.
  const isInPlace = use(PlaceContext) !== null
  return (
    <div className="flex flex-col gap-1.5">
      {/* A dialog is read aloud as a whole. */}
      <div role={isInPlace ? 'status' : undefined} className="flex flex-col gap-1.5">
        <p className="text-sm text-muted">{label}</p>
        <CodeBlock>{text}</CodeBlock>
      </div>
      {children}
    </div>
  )
}

/**
 * Calls i18n directly because it runs outside a component, where the translation hook is not
 * available. Without jump the label comes back unchanged.
 */
const hopName = (label: string, jump?: boolean): string => (jump ? i18n.t('prompts:jumpHost', { label }) : label)

/** Whether the label only repeats the address. */
function isAddressLabel(label: string, host: string, port: number): boolean {
  // Drops a user name in front of the address. The last @ counts, so a user name may contain one
  // itself; without any, lastIndexOf gives -1 and the slice starts at 0, which keeps the whole
  // label.
  const address = label.slice(label.lastIndexOf('@') + 1)
  return ['', host, `${host}:${port}`, `[${host}]`, `[${host}]:${port}`].includes(address)
}

/** The name of the machine in a question about its host key. */
function hostText({ label, host, port, jump }: HostKeyPayload): string {
  // A jump host keeps its label even if that is just an address, so that the jump wording is not
  // lost. Otherwise a label like web-1 is used as it is, and one that repeats the address gives
  // way to the readable address with its port.
  return jump || !isAddressLabel(label, host, port) ? hopName(label, jump) : `${readableAddress(host)}:${port}`
}

/**
 * Works out what the login question needs for display. The source follows from the kind alone,
 * while isPasswordPrompt looks at the whole payload, so the two are independent.
 */
function authPromptView(payload: PromptPayload<'auth'>) {
  const { kind, label, username = '' } = payload
  const password = isPasswordPrompt(payload)
  // The user name is shown only for a password, and only if it is not empty and the label does not
  // already contain it. A missing name counts as empty through the default above.
  return { password, source: SOURCES[kind], showUser: password && username !== '' && !labelNamesUser(label, username) }
}
