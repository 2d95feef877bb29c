/*
 * Runs a passkey sign-in from a mounted component. The effect starts the exchange, which reports
 * the browser address for the waiting dialog and then either a ticket or an error to the parent.
 * The function that the exchange returns is the effect's cleanup, so unmounting cancels the
 * request.
 */
import { useEffect, useEffectEvent, useState } from 'react'
import type { InvokeAnswer } from '#contract/ipc/invoke'
import { invoke } from '../../../bridge.ts'
import { textByCode } from '../error-text.ts'
import { WaitingDialog } from './dialogs.tsx'
import { type ExchangeHandlers, exchangeInBrowser } from './exchange.ts'

interface PasskeyRequestProps extends Omit<ExchangeHandlers<PasskeyTicket>, 'onStarted'> {
  serverUrl: string
  onCancel: () => void
}

/** Asks for a passkey in the browser while mounted. Its parent unmounts it after any outcome. */
export function PasskeyRequest({ serverUrl, onCancel, ...handlers }: PasskeyRequestProps) {
  const [url, setUrl] = useState<string>()
  // The effect leaves the handlers out of its dependencies. Through effect events it still reaches
  // the latest ones, and a parent's render doesn't start a second exchange.
  const onTicket = useEffectEvent(handlers.onTicket)
  const onError = useEffectEvent(handlers.onError)
  useEffect(
    () =>
      startPasskeyExchange(serverUrl, {
        onStarted: setUrl,
        onTicket: (ticket) => onTicket(ticket),
        onError: (error) => onError(error),
      }),
    [serverUrl],
  )
  return <WaitingDialog kind="passkeys" url={url} onCancel={onCancel} />
}

export type PasskeyTicket = InvokeAnswer<'auth.passkey.exchange'>

export const PASSKEY_ERROR_TEXTS = {
  PASSKEY_INVALID: 'account:passkeys.errors.invalid',
  PASSKEY_TIMEOUT: 'account:passkeys.errors.timeout',
  PASSKEY_CANCELLED: 'account:passkeys.errors.cancelled',
} as const

function startPasskeyExchange(serverUrl: string, handlers: ExchangeHandlers<PasskeyTicket>): () => void {
  return exchangeInBrowser(
    {
      // The answer carries the state that the exchange sends back in both requests below, so they
      // refer to this same sign-in.
      start: () => invoke('auth.passkey.start', { serverUrl }),
      exchange: (input) => invoke('auth.passkey.exchange', input),
      cancel: (input) => invoke('auth.passkey.cancel', input),
    },
    ({ ceremonyUrl }) => ceremonyUrl,
    handlers,
  )
}

export const passkeyErrorText = (error: unknown): string => textByCode(error, PASSKEY_ERROR_TEXTS)
