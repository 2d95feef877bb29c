/*
 * Ties one browser exchange to the life of a component: mounting starts it and unmounting cancels
 * it. The address that the exchange reports is kept in state and gives the waiting dialog its
 * link.
 */
import { useEffect, useEffectEvent, useState } from 'react'
import type { ExchangeHandlers } from './exchange.ts'
import { type PasskeyTicket, startPasskeyExchange } from './passkey.ts'
import { WaitingDialog } from './WaitingDialog.tsx'

interface PasskeyRequestProps extends Omit<ExchangeHandlers<PasskeyTicket>, 'onStarted'> {
  serverUrl: string
  onCancel: () => void
}

/** Asks for a passkey in the browser while mounted. Its parent unmounts it after any outcome. */
export function PasskeyRequest({ serverUrl, onCancel, ...handlers }: PasskeyRequestProps) {
  const [url, setUrl] = useState<string>()
  // Effect events call the handlers of the latest render, so a parent that passes new functions
  // doesn't restart the exchange, while a new serverUrl does.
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
