import { once } from 'node:events'
import { createServer, type RequestListener } from 'node:http'
import type { AddressInfo } from 'node:net'
import { onTestFinished } from 'vitest'

/** A local web server. Its `fetch` sends requests for any origin to it. Stopped after the test. */
export async function startHttpServer(listener: RequestListener) {
  const server = createServer(listener).listen(0, '127.0.0.1')
  await once(server, 'listening')
  onTestFinished(() => server.close().closeAllConnections())
  const origin = `http://127.0.0.1:${(server.address() as AddressInfo).port}`
  const diverted: typeof fetch = (input, init) => {
    const { pathname, search } = new URL(new Request(input).url)
    return fetch(origin + pathname + search, init)
  }
  return { origin, fetch: diverted }
}
