/*
 * Connects the general browser exchange to the passkey requests of the main process, and turns
 * their error codes into texts.
 */
import type { InvokeAnswer } from '#contract/ipc/invoke'
import { invoke } from '../../../bridge.ts'
import { textByCode } from '../error-text.ts'
import { type ExchangeHandlers, exchangeInBrowser } from './exchange.ts'

export type PasskeyTicket = InvokeAnswer<'auth.passkey.exchange'>

/**
 * Codes that aren't listed here fall back to the error's own message in textByCode.
 */
export const PASSKEY_ERROR_TEXTS = {
  PASSKEY_INVALID: 'account:passkeys.errors.invalid',
  PASSKEY_TIMEOUT: 'account:passkeys.errors.timeout',
  PASSKEY_CANCELLED: 'account:passkeys.errors.cancelled',
} as const

export function startPasskeyExchange(serverUrl: string, handlers: ExchangeHandlers<PasskeyTicket>): () => void {
  return exchangeInBrowser(
    {
      // There is no open step, so onStarted gets the ceremonyUrl as soon as this request answers,
      // unless the exchange was cancelled meanwhile.
      start: () => invoke('auth.passkey.start', { serverUrl }),
      exchange: (input) => invoke('auth.passkey.exchange', input),
      cancel: (input) => invoke('auth.passkey.cancel', input),
    },
    ({ ceremonyUrl }) => ceremonyUrl,
    handlers,
  )
}

export const passkeyErrorText = (error: unknown): string => textByCode(error, PASSKEY_ERROR_TEXTS)
