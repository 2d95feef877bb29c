import { once } from 'node:events'
import { readFile } from 'node:fs/promises'
import type { AddressInfo, Socket } from 'node:net'
import { errorWithText } from '#core-model/error-text'
import { VelmarchError } from '#core-model/errors'
import { assertExternalUrl } from '../shell/security.ts'

export interface LoopbackRedirect {
  redirectUri: string
  /**
   * Accepts the return of a flow from now on. Returns the address to open in the browser, which leads to the flow's page:
   * with the page's own address, which every user of this computer can read in the browser's command line, another one
   * could sign in here or add a passkey to the account.
   */
  expect(flow: { state: string; page: string }): string
  waitForCode(timeoutMs: number): Promise<string>
  /** Makes a pending or later wait fail with this error. */
  cancel(why: VelmarchError): void
  close(): void
}

const STYLE =
  '<style>:root{color-scheme:light dark}body{max-width:26rem;margin:20vh auto;font:1rem/1.5 system-ui}h1{font-size:1.25rem}</style>'

/** Sends the browser of this user to a sign-in page, and receives its return, once. `done` is what it then shows. */
export async function startLoopbackRedirect(done = 'Signed in'): Promise<LoopbackRedirect> {
  // A static import would load a whole HTTP client: 40 ms of every start.
  const { createServer } = await import('node:http')
  const outcome = Promise.withResolvers<string | VelmarchError>()
  let expected: { state: string; page: string } | undefined
  let hasReturned = false

  const server = createServer(async (request, response) => {
    const isAllowed = request.method === 'GET' && (await isFromThisUser(request.socket))
    const url = URL.parse(request.url ?? '', 'http://127.0.0.1')
    if (isAllowed && url?.pathname === '/' && expected)
      return void response.writeHead(303, { location: expected.page, 'cache-control': 'no-store' }).end()
    if (!isAllowed || url?.pathname !== '/callback' || hasReturned)
      return void response.writeHead(404, { 'content-type': 'text/plain' }).end('Not found')
    hasReturned = url.searchParams.get('state') === expected?.state
    const code = hasReturned && url.searchParams.get('code')
    const refusal = errorWithText('SSO_PROVIDER_ERROR')
    if (hasReturned) response.once('close', () => outcome.resolve(code || refusal))
    const title = code ? done : 'Sign-in failed'
    response
      .writeHead(code ? 200 : 400, { 'content-type': 'text/html; charset=utf-8', 'cache-control': 'no-store' })
      .end(
        `<!doctype html><title>${title}</title>${STYLE}<h1>${title}</h1><p>You can close this tab and return to Velmarch.</p>`,
      )
  })
  await once(server.listen(0, '127.0.0.1'), 'listening')

  const origin = `http://127.0.0.1:${(server.address() as AddressInfo).port}`

  return {
    redirectUri: `${origin}/callback`,
    expect({ state, page }) {
      expected = { state, page: assertExternalUrl(page) }
      return `${origin}/`
    },
    async waitForCode(timeoutMs) {
      const late = errorWithText('SSO_TIMEOUT')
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

/**
 * Linux lists the owner of each connection's ends. Those that are closed already count as root's, so only an open one is
 * believed. Root itself relays connections, for instance from a Windows browser.
 */
async function isFromThisUser({ remotePort = 0, localPort = 0 }: Socket): Promise<boolean> {
  if (process.platform !== 'linux') return true
  const tables = await Promise.all(['tcp', 'tcp6'].map((name) => readFile(`/proc/net/${name}`, 'utf8').catch(() => '')))
  const [from, to] = [remotePort, localPort].map(
    (port) => `0100007F:${port.toString(16).toUpperCase().padStart(4, '0')}`,
  )
  const theirs = new RegExp(`${from} [0-9A-F]*${to} 01 (?:\\S+ +){3}(\\d+)`).exec(tables.join('\n'))
  return theirs !== null && [0, process.getuid?.()].includes(Number(theirs[1]))
}
