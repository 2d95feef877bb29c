/*
 * Takes the user to a browser page and back to a loopback address, either to sign in with a
 * passkey or to add one. Signing in is split into a start and an exchange, which the state ties
 * together through the flows. Adding is a single request that waits for the whole trip. Closing
 * the container's services ends both kinds, and both pass their failures through rethrow.
 */
import { errorWithText } from '#core-model/error-text'
import { internalError, isVelmarchError } from '#core-model/errors'
import { passkeyExchange, passkeySignInStart, type ServerAddress } from '#sync/account/sessionless'
import { type BrowserFlow, BrowserFlows, waitTime } from '../account/browser-flows.ts'
import { type LoopbackRedirect, startLoopbackRedirect } from '../account/loopback.ts'
import type { AppContainer } from '../container/container.ts'
import type { Router } from '../ipc/router.ts'
import type { ShellDeps } from './shell-deps.ts'

interface PasskeyFlow extends BrowserFlow {
  server: ServerAddress
}

/** Passkeys are used and made on a page of the account server, in the system's browser. */
export function registerPasskeyHandlers(router: Router, container: AppContainer, shell: ShellDeps): void {
  const account = () => container.app.account
  const flows = new BrowserFlows<PasskeyFlow>(() =>
    internalError('PASSKEY_INVALID', 'No passkey sign-in in progress for this state'),
  )
  /** The pending registration. There is one at a time. */
  let adding: LoopbackRedirect | undefined
  const cancelAdding = () => adding?.cancel(internalError('PASSKEY_CANCELLED', 'Adding the passkey was cancelled'))
  container.onClose('services', () => {
    flows.close()
    cancelAdding()
  })

  router.handle('auth.passkey.start', async ({ serverUrl }) => {
    const server = { serverUrl, fetch: container.options.fetch }
    const { crypto } = container.app.entities.context
    const { state, address, expiresAt } = await flows.start(
      async (redirectUri) => {
        // The exchange request brings only a state and a timeout, so the server is kept in the
        // flow to send the result to the place where the sign-in began.
        const { ceremonyUrl, ...flow } = await passkeySignInStart(crypto, server, redirectUri)
        return { ...flow, page: ceremonyUrl, server }
      },
      (page) => shell.openExternal(page),
    )
    return { state, ceremonyUrl: address, expiresAt }
  })
  router.handle('auth.passkey.exchange', ({ state, timeoutMs }) =>
    flows.finish(state, timeoutMs, ({ server }, result) => passkeyExchange(server, result)).catch(rethrow),
  )
  router.handle('auth.passkey.cancel', ({ state }) => flows.cancel(state))

  router.handle('account.passkeys.list', () => account().passkeys())
  router.handle('account.passkeys.add', async ({ name, timeoutMs, ...reauth }) => {
    // The new listener starts before the old one is cancelled: if it can't start, the pending
    // registration goes on. Nothing is awaited between the cancel and the assignment, so no other
    // request can get in between.
    const listener = await startLoopbackRedirect('Your passkey is ready')
    cancelAdding()
    adding = listener
    try {
      const flow = await account().startPasskeyRegistration(listener.redirectUri, reauth)
      const { state, flowSecret } = flow
      // The expected state is set while the argument is evaluated, before the browser opens and
      // could come back.
      await shell.openExternal(listener.expect({ state, page: flow.ceremonyUrl }))
      const code = await listener.waitForCode(waitTime(flow, timeoutMs))
      return await account().finishPasskeyRegistration({ state, code, flowSecret, name })
    } catch (error) {
      return rethrow(error)
    } finally {
      listener.close()
      // A newer request may have taken the place already. If B cancels A, A gets here while adding
      // is B's listener; clearing it then would leave B impossible to cancel.
      if (adding === listener) adding = undefined
    }
  })
  router.handle('account.passkeys.cancelAdd', cancelAdding)
  router.handle('account.passkeys.rename', ({ id, name }) => account().renamePasskey(id, name))
  router.handle('account.passkeys.remove', ({ id, ...reauth }) => account().removePasskey(id, reauth))
}

/** The loopback listener's errors speak of a sign-in; this is about a passkey. */
function rethrow(error: unknown): never {
  if (isVelmarchError(error, 'SSO_PROVIDER_ERROR')) throw errorWithText('PASSKEY_INVALID')
  if (isVelmarchError(error, 'SSO_TIMEOUT')) throw errorWithText('PASSKEY_TIMEOUT')
  // Other errors keep their code, such as PASSKEY_CANCELLED from cancelAdding.
  throw error
}
