import { skipToken, useQuery } from '@tanstack/react-query'
import { useEffect, useState } from 'react'
import type { InvokeAnswer } from '#contract/ipc/invoke'
import { validateServerUrl } from '#core-model/account/server-url'
import { invoke } from '../../../bridge.ts'
import { memberOf } from '../../../format/error-detail.ts'
import { textByCode } from '../error-text.ts'
import { type ExchangeHandlers, exchangeInBrowser } from './exchange.ts'

export type SsoTicket = InvokeAnswer<'auth.sso.exchange'>

/** A team's own identity provider. Its name proves nothing, since anybody could have registered it. */
export interface TeamProvider {
  teamName: string
  idpHost: string
}

interface SsoHandlers extends ExchangeHandlers<SsoTicket> {
  /** Only called for a team's provider: the browser opens after the person agrees. */
  onConfirm: (provider: TeamProvider, agree: () => void) => void
}

/** Waits until the person has finished typing the address. */
const SETTLE_MS = 400
const CONFIG_STALE_MS = 60_000

const ERROR_TEXTS = {
  SSO_NOT_CONFIGURED: 'account:sso.errors.notConfigured',
  SSO_REQUIRED: 'account:sso.errors.teamRequired',
  SSO_INVALID: 'account:sso.errors.invalid',
  SSO_PROVIDER_ERROR: 'account:sso.errors.provider',
  SSO_TIMEOUT: 'account:sso.errors.timeout',
} as const

/** Whether a server offers or requires single sign-on; "off" while that is unknown. */
export function useSsoMode(typedUrl: string): InvokeAnswer<'auth.sso.config'>['mode'] {
  const serverUrl = typedUrl.trim()
  const [settled, setSettled] = useState('')
  useEffect(() => {
    const timer = setTimeout(() => setSettled(serverUrl), SETTLE_MS)
    return () => clearTimeout(timer)
  }, [serverUrl])
  const { data } = useQuery({
    queryKey: ['auth', 'sso', 'config', settled],
    queryFn: validateServerUrl(settled) ? skipToken : () => invoke('auth.sso.config', { serverUrl: settled }),
    staleTime: CONFIG_STALE_MS,
  })
  return (settled === serverUrl && data?.mode) || 'off'
}

/** Uses the team's provider if an organization is given, else the server's own. */
export function startSsoExchange(
  serverUrl: string,
  organization: string | undefined,
  { onConfirm, ...handlers }: SsoHandlers,
): () => void {
  return exchangeInBrowser(
    {
      start: () => invoke('auth.sso.start', { serverUrl, ...(organization && { organization }) }),
      async open({ state, teamName, idpHost = '' }) {
        if (teamName === undefined) return
        await new Promise<void>((agree) => onConfirm({ teamName, idpHost }, agree))
        await invoke('auth.sso.open', { state })
      },
      exchange: (input) => invoke('auth.sso.exchange', input),
      cancel: (input) => invoke('auth.sso.cancel', input),
    },
    ({ authorizationUrl }) => authorizationUrl,
    handlers,
  )
}

export const ssoErrorText = (error: unknown): string => textByCode(error, ERROR_TEXTS)

/** The first organization that a server named when it refused a sign-in without single sign-on. */
export function requiredOrganization(error: unknown): string | undefined {
  const organizations = memberOf(memberOf(memberOf(error, 'details'), 'details'), 'organizations')
  const first: unknown = Array.isArray(organizations) ? organizations[0] : undefined
  return typeof first === 'string' ? first : undefined
}
