import { once } from 'node:events'
import type { AddressInfo } from 'node:net'
import { VelmarchError } from '#core-model/errors'

export interface LoopbackRedirect {
  redirectUri: string
  /** Until this is called, no return is accepted. */
  expectState(state: string): void
  waitForCode(timeoutMs: number): Promise<string>
  /** Makes a pending or later wait fail with this error. */
  cancel(why: VelmarchError): void
  close(): void
}

const STYLE =
  '<style>:root{color-scheme:light dark}body{max-width:26rem;margin:20vh auto;font:1rem/1.5 system-ui}h1{font-size:1.25rem}</style>'

/**
 * Receives the browser's return from a sign-in page, once. Only the state distinguishes it from any other local
 * request.
 */
export async function startLoopbackRedirect(): Promise<LoopbackRedirect> {
  // A static import would load a whole HTTP client: 40 ms of every start.
  const { createServer } = await import('node:http')
  const outcome = Promise.withResolvers<string | VelmarchError>()
  let expectedState: string | undefined
  let hasReturned = false

  const server = createServer((request, response) => {
    const url = URL.parse(request.url ?? '', 'http://127.0.0.1')
    if (request.method !== 'GET' || url?.pathname !== '/callback' || hasReturned)
      return void response.writeHead(404, { 'content-type': 'text/plain' }).end('Not found')
    hasReturned = url.searchParams.get('state') === expectedState
    const code = hasReturned && url.searchParams.get('code')
    const refusal = new VelmarchError('SSO_PROVIDER_ERROR', 'The identity provider did not complete the sign-in')
    if (hasReturned) response.once('close', () => outcome.resolve(code || refusal))
    const title = code ? 'Signed in' : 'Sign-in failed'
    response
      .writeHead(code ? 200 : 400, { 'content-type': 'text/html; charset=utf-8', 'cache-control': 'no-store' })
      .end(
        `<!doctype html><title>${title}</title>${STYLE}<h1>${title}</h1><p>You can close this tab and return to Velmarch.</p>`,
      )
  })
  await once(server.listen(0, '127.0.0.1'), 'listening')

  return {
    redirectUri: `http://127.0.0.1:${(server.address() as AddressInfo).port}/callback`,
    expectState: (state) => void (expectedState = state),
    async waitForCode(timeoutMs) {
      const late = new VelmarchError('SSO_TIMEOUT', 'Single sign-on was not completed in time')
      const timer = setTimeout(() => outcome.resolve(late), timeoutMs).unref()
      const code = await outcome.promise
      clearTimeout(timer)
      if (typeof code !== 'string') throw code
      return code
    },
    cancel: (why) => outcome.resolve(why),
    close: () => server.close().closeAllConnections(),
  }
}
