/*
 * Shows a prompt as a modal card and passes the person's reply to `respond`, in a shape that
 * depends on the prompt's kind. `Question` picks the title, fields and reply for each kind, while
 * `Card` supplies the form, the buttons and the Escape key. Field values are not held in React
 * state: `Card` reads them from the DOM on submit and hands them over as an array in field order.
 */
import type { FormEvent, ReactNode } from 'react'
import type { PromptProps } from '../frame/registry.ts'
import { texts } from './texts.ts'

/** What a connection asks on its way: whether a host key is right, and the secrets to sign in with. */
export function Question({ prompt, respond }: PromptProps<'hostkey-new' | 'hostkey-changed' | 'auth' | 'passphrase'>) {
  const { kind, payload } = prompt
  if (kind === 'hostkey-new' || kind === 'hostkey-changed') {
    // A changed key gets the danger look, shows the old fingerprint too, and leaves the accept
    // button without initial focus, so that Enter does not accept it straight away.
    const isChanged = kind === 'hostkey-changed'
    const answer = (accept: boolean) => respond({ accept })
    return (
      <Card
        title={isChanged ? texts.hostKeyChanged(payload.host) : texts.hostKeyNew(payload.host)}
        isDanger={isChanged}
        hasFocus={!isChanged}
        action={texts.trust}
        onSubmit={() => answer(true)}
        onCancel={() => answer(false)}
      >
        <p className="font-mono text-text select-text">
          {payload.keyType}
          <br />
          {payload.fingerprintSha256}
        </p>
        {isChanged && (
          <p className="font-mono text-muted select-text">
            {texts.oldKey}: {payload.oldFingerprintSha256}
          </p>
        )}
      </Card>
    )
  }
  // Answers go back in the order of the prompts, so two prompts give an array of two strings, with
  // an empty string for a field left blank. Fields are keyed by position because two prompts may
  // have the same text.
  if (kind === 'auth') {
    return (
      <Card
        title={texts.signInTo(payload.label)}
        action={texts.signIn}
        onSubmit={(answers) => respond({ answers })}
        onCancel={() => respond({ cancel: true })}
      >
        {payload.instruction && <p className="text-muted select-text">{payload.instruction}</p>}
        {payload.prompts.map(({ prompt, echo }, at) => (
          <Field key={at} label={prompt} isSecret={!echo} hasFocus={at === 0} />
        ))}
      </Card>
    )
  }
  // The card has a single field, so the passphrase is the first entry of the array. The title
  // falls back to `keyRef` when the key has no label.
  if (kind === 'passphrase') {
    return (
      <Card
        title={texts.passphraseOf(payload.keyLabel ?? payload.keyRef)}
        action={texts.signIn}
        onSubmit={([passphrase = '']) => respond({ passphrase })}
        onCancel={() => respond({ cancel: true })}
      >
        <Field label={texts.passphraseOf(payload.keyLabel ?? payload.keyRef)} isSecret hasFocus />
      </Card>
    )
  }
  // The branches above cover the four kinds that the props allow, so this is reached only by a
  // value outside the type.
  return null
}

interface CardProps {
  title: string
  isDanger?: boolean
  /** The action has the focus, so that Enter takes it. */
  hasFocus?: boolean
  action: string
  children: ReactNode
  onSubmit: (answers: string[]) => void
  onCancel: () => void
}

/**
 * The action button has no `type` and therefore submits the form, as Enter in a field does. Cancel
 * needs `type="button"` so that it does not submit as well.
 */
function Card({ title, isDanger = false, hasFocus = false, action, children, onSubmit, onCancel }: CardProps) {
  function submit(event: FormEvent<HTMLFormElement>): void {
    // Without this the browser would submit the form itself and reload the page.
    event.preventDefault()
    // `querySelectorAll` returns document order, which ties each answer to its prompt. A card
    // without inputs submits an empty array.
    onSubmit([...event.currentTarget.querySelectorAll('input')].map((input) => input.value))
  }
  return (
    <div className="fixed inset-x-0 top-titlebar bottom-0 z-dialog flex items-start justify-center bg-overlay pt-16">
      <form
        role="dialog"
        aria-label={title}
        onSubmit={submit}
        onKeyDown={(event) => event.key === 'Escape' && onCancel()}
        className="flex max-w-xl min-w-96 flex-col gap-3 rounded-lg bg-surface p-5 shadow-xl"
      >
        <h1 className={isDanger ? 'font-semibold text-danger' : 'font-semibold'}>{title}</h1>
        {children}
        <div className="flex justify-end gap-2 pt-1">
          <button type="button" onClick={onCancel} className="h-7 rounded px-3 text-muted hover:bg-surface-alt">
            {texts.cancel}
          </button>
          <button
            autoFocus={hasFocus}
            className={`h-7 rounded px-3 font-medium ${isDanger ? 'bg-danger-surface text-danger' : 'bg-primary text-on-primary'}`}
          >
            {action}
          </button>
        </div>
      </form>
    </div>
  )
}

function Field({ label, isSecret, hasFocus = false }: { label: string; isSecret: boolean; hasFocus?: boolean }) {
  return (
    <label className="flex flex-col gap-1 text-muted">
      {label}
      <input
        type={isSecret ? 'password' : 'text'}
        autoFocus={hasFocus}
        autoComplete="off"
        className="h-7 rounded border border-border bg-background px-2 text-text"
      />
    </label>
  )
}
