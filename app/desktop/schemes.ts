import type { Dispose, SchemeHandler, SchemeRequest } from './desktop-shell.ts'
import type { Answer } from './page-files.ts'

/**
 * An answer goes to the browser in one piece. A player that asks for an open-ended range gets this much and asks again.
 */
const RANGE_BYTES = 2 ** 20
const MAX_BODY_BYTES = 64 * 2 ** 20

/**
 * The application's own schemes. The browser requests ranges only over https, so each request is redirected to a
 * made-up https address: `x://host/path` to `https://x.<domain>/host/path`. Neither page nor handler sees that.
 */
export class Schemes {
  readonly #domain: string
  readonly #handlers = new Map<string, SchemeHandler>()

  constructor(domain: string) {
    this.#domain = domain
  }

  serve(scheme: string, handler: SchemeHandler): Dispose {
    this.#handlers.set(scheme, handler)
    return () => this.#handlers.get(scheme) === handler && this.#handlers.delete(scheme)
  }

  /** A policy that allows a scheme must allow its https address. */
  widen(policy: string): string {
    return policy.replaceAll(/(?<= )([a-z][a-z0-9+.-]*):(?=[ ;]|$)/g, (source, scheme: string) =>
      this.#handlers.has(scheme) ? `${source} ${this.#twin(scheme)}` : source,
    )
  }

  /** Null for a request of another scheme. */
  async answer({ url, method, headers, pageId }: SchemeRequest): Promise<Answer | null> {
    for (const [scheme, handler] of this.#handlers) {
      const [own, twin] = [`${scheme}://`, `${this.#twin(scheme)}/`]
      if (url.startsWith(own))
        return { status: 307, headers: { Location: twin + url.slice(own.length) }, body: Buffer.of() }
      if (!url.startsWith(twin)) continue
      const answer = await handler({
        url: own + url.slice(twin.length),
        method,
        pageId,
        headers: withBoundedRange(headers),
      })
      return { ...answer, body: await collect(answer.body) }
    }
    return null
  }

  #twin(scheme: string): string {
    return `https://${scheme}.${this.#domain}`
  }
}

function withBoundedRange(given: Record<string, string>): Record<string, string> {
  const headers = Object.fromEntries(Object.entries(given).map(([name, value]) => [name.toLowerCase(), value]))
  const start = /^bytes=(\d+)-$/.exec(headers['range'] ?? '')?.[1]
  return start ? { ...headers, range: `bytes=${start}-${Number(start) + RANGE_BYTES - 1}` } : headers
}

async function collect(body: AsyncIterable<Uint8Array> | undefined): Promise<Buffer> {
  const chunks: Uint8Array[] = []
  let length = 0
  for await (const chunk of body ?? []) {
    length += chunk.length
    if (length > MAX_BODY_BYTES) throw new Error('The answer is too long')
    chunks.push(chunk)
  }
  return Buffer.concat(chunks)
}
