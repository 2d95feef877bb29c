/*
 * Covers the window while the shared lock state says that it is locked, with one of two forms: the
 * first creates a passphrase where none is set, the second asks for the existing code. Both send
 * their input through invoke and hand the answer to applyLockState. The forms do not close
 * themselves: the screen goes away when that state changes, which another window can also cause.
 * Keys typed during an unlock request are held until its outcome is known.
 */
import { useEffect, useEffectEvent, useLayoutEffect, useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'
import type { LockState } from '#core-model/settings/lock-state'
import { MIN_PASSPHRASE_LEN, isValidNewPassphrase } from '#core-model/settings/passphrase'
import { invoke } from '../../bridge.ts'
import { joinSentences } from '../../format/sentences.ts'
import { Button } from '../../kit/controls/Button.tsx'
import { ErrorText } from '../../kit/display/ErrorText.tsx'
import { HelpText } from '../../kit/display/HelpText.tsx'
import { Field } from '../../kit/forms/Field.tsx'
import { Form } from '../../kit/forms/Form.tsx'
import { useFormValidation } from '../../kit/forms/form-validation.ts'
import { useSubmit } from '../../kit/forms/submit.ts'
import { Input } from '../../kit/controls/Input.tsx'
import { Notice } from '../../kit/display/Notice.tsx'
import { LockIcon } from '../../kit/icons.tsx'
import { holdKeys } from '../../kit/layers/hold-keys.ts'
import { hasChosen, loseTyping } from '../../kit/layers/keyboard.ts'
import {
  applyLockState,
  isProfileOverlayOpen,
  useLockState,
  useProfileState,
  useSecondsToWait,
} from '../../state/lock.ts'
import { useIsAnyConnected } from '../../workspace/status.ts'
import { ProfileSwitch } from '../profile/ProfileSwitch.tsx'
import { Cover } from './Cover.tsx'

export function LockOverlay() {
  const { t } = useTranslation('lock')
  const status = useLockState((state) => state.status)
  const hasSessions = useIsAnyConnected()
  // The profile overlay has precedence, and a form below it would still receive keys.
  const isCovered = useProfileState(isProfileOverlayOpen)
  // Without a status nothing is drawn, just as for an unlocked window. Returning null also
  // unmounts the form, so a later lock starts with an empty field.
  if (!status?.locked || isCovered) return null
  const title = t(status.hasPin ? 'title' : 'createTitle')

  return (
    // The bottom padding puts the form at the optical centre.
    <Cover label={title} state="locked" className="max-w-80 pb-titlebar">
      <header className="mb-1 flex flex-col items-center gap-1.5 text-center">
        <span className="mb-2 rounded-full bg-primary-surface p-3 text-primary">
          <LockIcon className="size-6" />
        </span>
        <h1 className="text-xl font-semibold">{title}</h1>
        <p className="text-balance text-muted">
          {status.hasPin ? joinSentences(t('body'), hasSessions && t('sessionsRun')) : t('createBody')}
        </p>
      </header>
      {status.hasPin ? <UnlockForm status={status} /> : <CreatePassphraseForm />}
      <ProfileSwitch />
    </Cover>
  )
}

/**
 * Creates the first passphrase. The errors are worked out in every render, but a request is made
 * only if validation.submit accepts them.
 */
function CreatePassphraseForm() {
  const { t } = useTranslation('lock')
  const [passphrase, setPassphrase] = useState('')
  const [confirmation, setConfirmation] = useState('')
  const validation = useFormValidation()
  // An entry is false where its field is fine. "1234567x" with "1234567y" gives false for the
  // passphrase and a message for the confirmation.
  const errors = {
    passphrase: !isValidNewPassphrase(passphrase) && t('passphraseRequirements', { min: MIN_PASSPHRASE_LEN }),
    confirmation: confirmation !== passphrase && t('passphraseMismatch'),
  }
  // The condition is constant, so the button is not disabled by bad input: submitting is what
  // brings up the errors of the fields.
  const { submit, isBusy, error } = useSubmit(true, async () => {
    applyLockState(await invoke('lock.setPin', { pin: passphrase }))
  })

  return (
    <Form
      onSubmit={() => validation.submit(errors, ['passphrase', 'confirmation']) && submit()}
      className="flex flex-col gap-4"
    >
      <Field
        label={t('passphraseCreateLabel')}
        htmlFor="lock-passphrase"
        help="lock.createPassphrase"
        {...validation.field('passphrase', errors.passphrase)}
      >
        <Input
          id="lock-passphrase"
          type="password"
          autoFocus
          value={passphrase}
          onChange={(event) => setPassphrase(event.target.value)}
        />
      </Field>
      <Field
        label={t('passphraseConfirmLabel')}
        htmlFor="lock-confirmation"
        help="lock.confirmPassphrase"
        {...validation.field('confirmation', errors.confirmation)}
      >
        <Input
          id="lock-confirmation"
          type="password"
          value={confirmation}
          onChange={(event) => setConfirmation(event.target.value)}
        />
      </Field>
      <Notice tone="warning">{t('createWarning')}</Notice>
      {error && <ErrorText>{error}</ErrorText>}
      <Button type="submit" variant="primary" busy={isBusy}>
        {t('createSubmit')}
      </Button>
    </Form>
  )
}

/**
 * Asks for the code and submits it, except when the field is empty or a delay after wrong attempts
 * is running. The current text is in state and the last submitted text in a ref; comparing the two
 * at unmount tells whether somebody was still typing.
 */
function UnlockForm({ status }: { status: LockState }) {
  const { t } = useTranslation('lock')
  const input = useRef<HTMLInputElement>(null)
  // A ref, because it is needed at unmount and a change of it has nothing to redraw.
  const sent = useRef('')
  const [code, setCode] = useState('')
  const dir = useProfileState((profile) => profile.status?.dir)
  const seconds = useSecondsToWait()
  const isBackingOff = seconds > 0
  const isPassphrase = status.mode === 'passphrase'
  const { submit, canSubmit, isBusy, error } = useSubmit(code !== '' && !isBackingOff, async () => {
    // Selected, so that the next attempt replaces it.
    input.current?.select()
    // Set ahead of the length check, so a passphrase refused as too short also counts as submitted
    // until the field is edited.
    sent.current = code
    // Costs no attempt.
    if (isPassphrase && code.length < MIN_PASSPHRASE_LEN)
      throw new Error(t('passphraseTooShort', { min: MIN_PASSPHRASE_LEN }))
    // Comes after the length check, whose throw would otherwise leave the keys held; from here on,
    // the finally block lets go of them however the request ends. If the window is still locked,
    // they are typed in any case. Once it is unlocked, they are dropped if they start like the
    // code: with "1234", a held "1234" shares "123" and is dropped, while "ls" is too short to
    // compare and passes.
    const typeHeldKeys = holdKeys()
    try {
      // A wrong code comes back as an answer that is still locked, not as a rejection. The answer
      // is applied first, so that the count of failures and the delay take effect, and is then
      // turned into an error for the field.
      const answer = await invoke('lock.unlock', { pin: code })
      applyLockState(answer)
      if (answer.locked) throw new Error(t(isPassphrase ? 'wrongPassphrase' : 'wrongCode'))
    } finally {
      // Whoever has doubts types the passphrase again, which no shell may get.
      void typeHeldKeys((typed) => useLockState.getState().locked || !isSameStart(typed, code))
    }
  })
  // The window may be unlocked from another one. What was typed of the passphrase is in this field, and no shell gets its
  // end. Not so what is typed while this one unlocks, of which the browser writes composed letters here all the same.
  const loseRest = useEffectEvent(() => code !== sent.current && loseTyping({ isMidLine: !hasChosen() }))
  // The empty list limits the cleanup to the unmount, and the effect event lets it see the latest
  // code instead of the first one. Being a layout effect, it runs before Cover gives the focus
  // back in a passive effect.
  useLayoutEffect(() => () => void loseRest(), [])
  // A field loses the focus while it is disabled.
  useEffect(() => input.current?.focus(), [isBackingOff])

  return (
    <Form onSubmit={submit} className="flex flex-col gap-4">
      <Field
        label={isPassphrase ? t('passphraseLabel') : t('pinLabel')}
        htmlFor="lock-code"
        help="lock.code"
        error={isBackingOff ? undefined : error}
      >
        <Input
          ref={input}
          id="lock-code"
          type="password"
          disabled={isBackingOff}
          value={code}
          onChange={(event) => setCode(event.target.value)}
        />
      </Field>
      {isBackingOff && <Notice tone="danger">{t('backoff', { seconds })}</Notice>}
      <Button type="submit" variant="primary" busy={isBusy} disabled={!canSubmit}>
        {t('unlock')}
      </Button>
      {isPassphrase && status.failedAttempts > 1 && dir && <HelpText>{t('forgotten', { dir })}</HelpText>}
    </Form>
  )
}

/** Two letters may also begin a command. */
const isSameStart = (typed: string, code: string): boolean => typed.length > 2 && typed.slice(0, 3) === code.slice(0, 3)
