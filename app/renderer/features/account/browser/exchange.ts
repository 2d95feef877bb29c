import { ignoreFailure } from '../../../state/subscriptions.ts'

/** How long a person may take in the browser, unless the server ends the sign-in earlier. */
const TIMEOUT_MS = 300_000

interface Requests<Started, Ticket> {
  start: () => Promise<Started>
  /** Runs before the browser shows anything. */
  open?: (started: Started) => Promise<unknown>
  exchange: (input: { state: string; timeoutMs: number }) => Promise<Ticket>
  cancel: (input: { state: string }) => Promise<unknown>
}

export interface ExchangeHandlers<Ticket> {
  /** Called when the browser has opened this address. */
  onStarted: (url: string) => void
  onTicket: (ticket: Ticket) => void
  onError: (error: unknown) => void
}

/**
 * One sign-in through the browser, which results in a ticket. Returns the function that cancels it: after that no
 * handler is called, and the main process stops waiting for the browser, even if its answer to the start is still on
 * the way.
 */
export function exchangeInBrowser<Started extends { state: string }, Ticket>(
  requests: Requests<Started, Ticket>,
  urlOf: (started: Started) => string,
  { onStarted, onTicket, onError }: ExchangeHandlers<Ticket>,
): () => void {
  let isCancelled = false
  let pending: string | undefined

  async function run() {
    const started = await requests.start()
    pending = started.state
    if (isCancelled) return cancelPending()
    await requests.open?.(started)
    if (isCancelled) return
    onStarted(urlOf(started))
    const ticket = await requests.exchange({ state: started.state, timeoutMs: TIMEOUT_MS })
    pending = undefined
    if (!isCancelled) onTicket(ticket)
  }

  function cancelPending() {
    if (pending !== undefined) ignoreFailure(requests.cancel({ state: pending }))
    pending = undefined
  }

  run().catch((error: unknown) => !isCancelled && onError(error))
  return () => {
    isCancelled = true
    cancelPending()
  }
}
