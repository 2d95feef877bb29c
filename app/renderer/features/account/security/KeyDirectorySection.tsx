/*
 * Lets a person choose a directory handle and publish a selection of their public keys under it.
 * Both actions need the one password typed here and go through the same runner, which refuses to
 * start a second action, keeps the error text and marks which button is busy. A handle returned by
 * either action replaces the one from the account status on screen. After publishing, the answer
 * is shown as a count with either a command for fetching the keys or a notice that a handle is
 * needed.
 */
import { useId, useState } from 'react'
import { useTranslation } from 'react-i18next'
import type { InvokeAnswer } from '#contract/ipc/invoke'
import { messageOf } from '#core-model/errors'
import { invoke } from '../../../bridge.ts'
import { Button } from '../../../kit/controls/Button.tsx'
import { Checkbox } from '../../../kit/controls/Checkbox.tsx'
import { Input } from '../../../kit/controls/Input.tsx'
import { CodeBlock } from '../../../kit/display/CodeBlock.tsx'
import { ErrorText } from '../../../kit/display/ErrorText.tsx'
import { HelpText } from '../../../kit/display/HelpText.tsx'
import { LoadFailure } from '../../../kit/display/LoadFailure.tsx'
import { Notice } from '../../../kit/display/Notice.tsx'
import { Field } from '../../../kit/forms/Field.tsx'
import { Form } from '../../../kit/forms/Form.tsx'
import { TextField } from '../../../kit/forms/TextField.tsx'
import { helpScope } from '../../../kit/help/help-scope.ts'
import { InfoTip } from '../../../kit/help/InfoTip.tsx'
import { toast } from '../../../kit/layers/toast.ts'
import { sectionTitleClass } from '../../../kit/styles.ts'
import { keyTypeLabel } from '../../../keys/key-facts.ts'
import { useKeysList } from '../../../state/entities.ts'
import { useCloseOnLock } from '../../../state/lock.ts'
import { useAccountStatus } from '../../../state/queries.ts'

/**
 * Allows 3 to 32 characters: one at each end and 1 to 30 between them. Hyphens may stand inside
 * but not at the ends, so "j-doe" passes while "ab" and "-jdoe" fail. Capitals fail too, which is
 * why the input is put in lower case before the test.
 */
const HANDLE_RE = /^[a-z\d][a-z\d-]{1,30}[a-z\d]$/
const SAMPLE_HANDLE = 'jdoe'

export function KeyDirectorySection() {
  const { t } = useTranslation('account')
  const { data: status } = useAccountStatus()
  const { data: allKeys, error: loadError, refetch } = useKeysList()
  // The handle from the latest answer. It lets the page show a change without waiting for the
  // account status to be fetched again.
  const [savedHandle, setSavedHandle] = useState<string>()
  const [typed, setTyped] = useState('')
  const [password, setPassword] = useState('')
  // The page may stay mounted while the application locks, so the typed password is dropped
  // explicitly.
  useCloseOnLock(() => setPassword(''))
  // Ids as they were ticked. They may outlive their keys, so requests and counts use `chosen`
  // instead.
  const [ticked, setTicked] = useState<readonly string[]>([])
  // Names the running action, so one button shows as busy while both are blocked.
  const [running, setRunning] = useState<'handle' | 'keys'>()
  const [error, setError] = useState<string>()
  const [result, setResult] = useState<InvokeAnswer<'keys.publish'>>()
  const handleId = useId()

  // A handle saved here wins over the status, which may still be old. The last step turns null
  // into undefined.
  const handle = savedHandle ?? status?.user?.handle ?? undefined
  // The key of a security key works only with the device itself.
  const keys = allKeys?.filter(({ publicKey, keyType }) => publicKey?.trim() && keyType !== 'hardware')
  // A selected key may have been deleted since.
  const chosen = ticked.filter((id) => keys?.some((key) => key.id === id))

  // Runs one action at a time. The caller passes only the work itself, and this takes care of the
  // password check, the error and the busy mark.
  async function run(kind: 'handle' | 'keys', act: () => Promise<void>) {
    if (running) return
    // An empty password is reported here and never sent.
    if (password === '') return setError(t('keyDirectory.passwordRequired'))
    setError(undefined)
    setRunning(kind)
    // The failure is turned into text here, so the promise doesn't reject and the line below runs
    // in either case.
    await act().catch((failure: unknown) => setError(messageOf(failure)))
    setRunning(undefined)
  }

  function saveHandle() {
    // Typing " JDoe " asks for "jdoe".
    const wanted = typed.trim().toLowerCase()
    // Checked before `run`, so a malformed handle is reported even if the password is missing too.
    if (!HANDLE_RE.test(wanted)) return setError(t('keyDirectory.handleInvalid'))
    void run('handle', async () => {
      // The answer's spelling of the handle is preferred, with the requested one as the fallback.
      const saved = (await invoke('account.update', { handle: wanted, password })).handle ?? wanted
      setSavedHandle(saved)
      // Whoever has typed on meanwhile keeps that.
      setTyped((now) => (now === typed ? '' : now))
      toast({ title: t('keyDirectory.handleSaved', { handle: saved }), variant: 'success' })
    })
  }

  const publish = () =>
    run('keys', async () => {
      // With nothing chosen this sends an empty list on purpose: the button then reads as
      // unpublishing all keys.
      const answer = await invoke('keys.publish', { keyIds: chosen, password })
      // An answer without a handle leaves the known one in place. The notice about a missing
      // handle depends on the answer's `url`, not on this.
      if (answer.handle) setSavedHandle(answer.handle)
      setResult(answer)
    })

  // A failed refetch doesn't replace the page as long as an earlier list of keys is there.
  if (loadError && !keys) return <LoadFailure error={loadError} onRetry={refetch} />
  return (
    <>
      <p className="text-muted">{t('keyDirectory.hint')}</p>
      <Form className="max-w-md" onSubmit={saveHandle}>
        <Field
          htmlFor={handleId}
          label={t('keyDirectory.handle')}
          help="keyDirectory.handle"
          hint={handle ? t('keyDirectory.currentHandle', { handle }) : t('keyDirectory.handleHint')}
        >
          <div className="flex gap-2">
            <Input
              id={handleId}
              autoComplete="off"
              placeholder={handle ?? SAMPLE_HANDLE}
              value={typed}
              onChange={({ target }) => setTyped(target.value)}
            />
            <Button type="submit" busy={running === 'handle'} disabled={typed.trim() === ''}>
              {t('keyDirectory.saveHandle')}
            </Button>
          </div>
        </Field>
      </Form>
      <div className="flex max-w-md flex-col gap-5">
        <TextField
          type="password"
          autoComplete="current-password"
          label={t('keyDirectory.password')}
          help="keyDirectory.password"
          value={password}
          onValueChange={setPassword}
        />
        <fieldset {...helpScope} className="flex flex-col gap-2">
          <legend className={`${sectionTitleClass} mb-2`}>
            <span className="flex items-center gap-1.5">
              {t('keyDirectory.keys')}
              <InfoTip help="keyDirectory.keys" />
            </span>
          </legend>
          {keys?.length === 0 && <HelpText>{t('keyDirectory.noKeys')}</HelpText>}
          {keys?.map(({ id, label, keyType, bits }) => (
            <Checkbox
              key={id}
              label={
                <span className="wrap-anywhere">
                  {label} <span className="text-muted">{keyTypeLabel({ keyType, bits })}</span>
                </span>
              }
              checked={ticked.includes(id)}
              onCheckedChange={(isTicked) => setTicked(isTicked ? [...ticked, id] : ticked.filter((one) => one !== id))}
            />
          ))}
        </fieldset>
        <Button
          variant={chosen.length === 0 ? 'secondary' : 'primary'}
          className="self-start"
          busy={running === 'keys'}
          disabled={!keys}
          onClick={() => void publish()}
        >
          {chosen.length === 0 ? t('keyDirectory.unpublishAll') : t('keyDirectory.publish', { count: chosen.length })}
        </Button>
      </div>
      {error && <ErrorText>{error}</ErrorText>}
      {result && (
        <div role="status" className="flex flex-col gap-2">
          <p>{t('keyDirectory.published', { count: result.published })}</p>
          {result.url ? (
            <CodeBlock>{directoryCommand(result.url)}</CodeBlock>
          ) : (
            <Notice tone="warning">{t('keyDirectory.needHandle')}</Notice>
          )}
        </div>
      )}
    </>
  )
}

/**
 * With these flags curl fails on an HTTP error instead of printing the error page, hides the
 * progress display but not errors, and follows redirects.
 */
const directoryCommand = (url: string): string => `curl -fsSL ${url}`
