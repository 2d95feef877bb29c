/*
 * Asks the questions of one login step and sends the typed answers back through respond. The
 * payload's kind and flags decide the title, the labels, the badge for who is asking and whether a
 * save box appears. Each question gets one entry in the answers state, in the order of the
 * prompts. A round without questions or an approval is answered at once and shows nothing. An
 * approval link is shown above the fields and opens in the browser, but the dialog still has to be
 * submitted afterwards.
 */
import { useEffect, useId, useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { type WarpgateApproval as Approval, warpgateApproval } from '#core-model/connect/warpgate'
import { invoke } from '../../bridge.ts'
import type { PromptProps } from '../../frame/registry.ts'
import { Badge } from '../../kit/display/Badge.tsx'
import { Button } from '../../kit/controls/Button.tsx'
import { Checkbox } from '../../kit/controls/Checkbox.tsx'
import { ErrorText } from '../../kit/display/ErrorText.tsx'
import { Field } from '../../kit/forms/Field.tsx'
import { Form } from '../../kit/forms/Form.tsx'
import { Input } from '../../kit/controls/Input.tsx'
import { takesKeys } from '../../kit/layers/focus.ts'
import { reportError } from '../../kit/layers/toast.ts'
import { Question } from './Question.tsx'
import { authPromptView, hopName } from './wording.ts'

export function AuthPrompt({ prompt: { payload }, respond }: PromptProps<'auth'>) {
  const { t } = useTranslation('prompts')
  // The submit button is handed to Question apart from the form, so this id ties the two together
  // through the button's form attribute. It also prefixes the ids of the inputs.
  const id = useId()
  const { label, username, prompts, jump, sudo, attemptsLeft } = payload
  // The initializer runs on mount only, so another prompt needs a new mount to get a list of the
  // right length. Two questions start as ['', '']; typing x in the second one gives ['', 'x'].
  const [answers, setAnswers] = useState(() => prompts.map(() => ''))
  const [save, setSave] = useState(false)
  const { password, source, showUser } = authPromptView(payload)
  // Left null for other kinds of login. A value here also keeps a round with no questions open,
  // because the person still has to confirm.
  const approval = payload.kind === 'keyboard-interactive' ? warpgateApproval(payload) : null
  // If the user name is missing, the application asks for it before it connects, in the form of a server's question.
  const isOwnQuestion = source === 'server' && payload.connId === ''
  // Both must hold: the payload permits saving and the question is for a password.
  const canSave = payload.canSave && password

  // A server may send a round without questions, which still needs an answer.
  const isEmptyRound = prompts.length === 0 && !approval
  // The effect runs again whenever respond is a new function, as it is after each render of
  // ConnectPrompt. This ref limits an empty round to one answer.
  const isAnswered = useRef(false)
  useEffect(() => {
    if (!isEmptyRound || isAnswered.current) return
    isAnswered.current = true
    respond({ answers: [] })
  }, [isEmptyRound, respond])
  // Has to stay below the hooks, which must run in the same order on every render.
  if (isEmptyRound) return null

  // The order of the checks matters: sudo wins over a password title, and it uses the plain label
  // without the jump host wording.
  function title(): string {
    if (sudo) return t('auth.sudoTitle', { host: label })
    if (source === 'local') return t('auth.securityKeyTitle')
    if (password) return t('auth.passwordTitle', { host: hopName(label, jump) })
    return label ? t('auth.titleFor', { host: hopName(label, jump) }) : t('auth.title')
  }

  // Text from the server appears only in the last case; the other two use the application's own
  // translated labels.
  function labelOf(question: string) {
    if (source === 'app') return t('auth.passwordLabel')
    if (isOwnQuestion) return t('teamHostChanged.fields.username')
    return <span className="wrap-anywhere select-text">{question}</span>
  }

  function submit(): void {
    // Spreading a false value adds nothing, so save is absent from the response unless the
    // checkbox was offered.
    respond({ answers, ...(canSave && { save }) })
  }

  // With no questions, only an approval can have come this far, and then startsOnCancel is set.
  // Submitting that dialog sends an empty answers list.
  return (
    <Question
      title={title()}
      description={showUser && (sudo ? t('auth.sudoUser', { username }) : t('auth.user', { username }))}
      startsOnCancel={prompts.length === 0}
      onRefuse={() => respond({ cancel: true })}
      buttons={
        <>
          {sudo && payload.canUseSaved && (
            <Button onClick={() => respond({ answers: [], useSaved: true })}>{t('auth.useSaved')}</Button>
          )}
          <Button type="submit" form={id} variant="primary">
            {t('auth.submit')}
          </Button>
        </>
      }
    >
      <Form id={id} onSubmit={submit} className="flex flex-col gap-4">
        {source !== 'app' && !isOwnQuestion && (
          <div>
            <Badge tone={source === 'local' ? 'primary' : 'warning'}>
              {source === 'local' ? t('auth.sourceLocal') : jump ? t('auth.sourceJump') : t('auth.sourceServer')}
            </Badge>
          </div>
        )}
        {password && attemptsLeft && <ErrorText>{t('auth.wrongPassword', { count: attemptsLeft })}</ErrorText>}
        {payload.instruction && !isOwnQuestion && (
          <p className="wrap-anywhere whitespace-pre-wrap select-text">{payload.instruction}</p>
        )}
        {approval && <WarpgateApproval approval={approval} />}
        {prompts.map(({ prompt, echo }, at) => (
          <Field key={at} label={labelOf(prompt)} htmlFor={`${id}-${at}`} help="prompt.password">
            <Input
              id={`${id}-${at}`}
              type={echo ? 'text' : 'password'}
              {...(at === 0 && takesKeys)}
              value={answers[at]}
              onChange={(event) => setAnswers(answers.with(at, event.target.value))}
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

/** Only opens the browser: after approving there, the person continues with the dialog's own button. */
function WarpgateApproval({ approval: { url, securityKey } }: { approval: Approval }) {
  // The button sends no answer to the prompt. If the browser cannot be opened the error is
  // reported, and the address remains on screen as selectable text.
  const { t } = useTranslation('prompts')
  return (
    <section aria-label={t('auth.warpgate.title')} className="flex flex-col items-start gap-2 rounded-lg border p-3">
      <p>{t('auth.warpgate.lead')}</p>
      <p className="font-mono text-sm wrap-anywhere select-text">{url}</p>
      {securityKey && <p className="text-warning">{t('auth.warpgate.key', { key: securityKey })}</p>}
      <Button onClick={() => void invoke('shell.openExternal', { url }).catch(reportError)}>
        {t('auth.warpgate.open')}
      </Button>
      <p className="text-sm text-muted">{t('auth.warpgate.after')}</p>
    </section>
  )
}
