/*
 * Takes the person through single sign-on in the browser, from the first request to the exchange
 * of its result. `auth.sso.start` puts a flow into `flows`, and the open, exchange and cancel
 * requests find it again by its `state`. A flow of a team waits for `auth.sso.open` before the
 * browser opens; any other opens at once. Login and signup do not touch `flows` and go straight to
 * the account.
 */
import { internalError } from '#core-model/errors'
import {
  samlExchange,
  samlStart,
  type ServerAddress,
  ssoConfig,
  ssoExchange,
  ssoStart,
} from '#sync/account/sessionless'
import { type BrowserFlow, BrowserFlows } from '../account/browser-flows.ts'
import { checkNewPassword } from '../account/leaked-password.ts'
import type { AppContainer } from '../container/container.ts'
import type { Router } from '../ipc/router.ts'
import type { ShellDeps } from './shell-deps.ts'

interface SsoFlow extends BrowserFlow {
  server: ServerAddress
  /** Set when the provider is that of a team. */
  teamName?: string
  /** Leads to the provider's page, until the person has agreed to open it. */
  pendingUrl?: string
}

/** Single sign-on through an identity provider: that of the server or of a team. */
export function registerSsoHandlers(router: Router, container: AppContainer, shell: ShellDeps): void {
  const invalid = (message: string) => internalError('SSO_INVALID', message)
  const flows = new BrowserFlows<SsoFlow>(() => invalid('No single sign-on in progress for this state'))
  container.onClose('services', () => flows.close())
  // Read at each use, not kept from the time of registration.
  const crypto = () => container.app.entities.context.crypto
  const serverAt = (serverUrl: string): ServerAddress => ({ serverUrl, fetch: container.options.fetch })

  router.handle('auth.sso.config', ({ serverUrl }) => ssoConfig(serverAt(serverUrl)))

  router.handle('auth.sso.start', async ({ serverUrl, organization }) => {
    const server = serverAt(serverUrl)
    const flow = await flows.start(
      async (redirectUri): Promise<SsoFlow> => {
        const { authorizationUrl, ...started } = await (organization === undefined
          ? ssoStart(crypto(), server, redirectUri)
          : samlStart(crypto(), server, organization, redirectUri))
        return { ...started, page: authorizationUrl, server }
      },
      async (address, started) => {
        // Anybody can register an organization name, so the person first sees whose page will open.
        if (started.teamName === undefined) await shell.openExternal(address)
        else started.pendingUrl = address
      },
    )
    const { state, page, address, redirectUri, expiresAt, teamName } = flow
    const started = { state, authorizationUrl: address, redirectUri, expiresAt }
    return teamName === undefined ? started : { ...started, teamName, idpHost: new URL(page).host }
  })

  router.handle('auth.sso.open', async ({ state }) => {
    const flow = flows.get(state)
    const url = flow?.pendingUrl
    if (!url) throw invalid('No single sign-on waiting to open for this state')
    // Removed before the browser opens, so a second request with the same state is refused instead
    // of opening the page twice.
    delete flow.pendingUrl
    await shell.openExternal(url)
  })

  // The server and the kind of exchange come from the stored flow, not from the request, so the
  // end of a flow always matches its start.
  router.handle('auth.sso.exchange', ({ state, timeoutMs }) =>
    flows.finish(state, timeoutMs, ({ server, teamName }, result) =>
      teamName === undefined ? ssoExchange(server, result) : samlExchange(server, result),
    ),
  )
  router.handle('auth.sso.cancel', ({ state }) => flows.cancel(state))

  router.handle('auth.sso.login', (input) => container.app.account.ssoLogin(input))
  router.handle('auth.sso.signup', async (input) => {
    const status = await container.app.account.ssoSignup(input)
    // Reached only if the signup succeeded, since a failure throws above. The status is returned
    // without waiting for a result of this check.
    checkNewPassword(container, input.password, 'sso-signup')
    return status
  })
}
