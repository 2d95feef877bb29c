import { aiAddressHost, sameAiAddress } from '#core-model/ai/ai-endpoint'
import { messageOf, VelmarchError } from '#core-model/errors'

/** Far above any answer, and little enough to hold and to parse. */
const MAX_BODY_BYTES = 4 * 1024 * 1024
/** A failure and what caused it, a few levels deep. */
const MAX_CAUSES = 4

export interface AiHttpAnswer {
  status: number
  /** Nothing when the body is no JSON. */
  json: unknown
}

export interface AiHttpRequest {
  headers: Record<string, string>
  /** Sent as JSON. Without one the address is only read. */
  body?: unknown
  /** The person gave up. */
  signal?: AbortSignal
  /** For all of it, the body included. */
  timeoutMs: number
  /** Makes a foreign text fit to be shown: providers and `fetch` quote the API key in their errors. */
  clean: (text: string) => string
}

/**
 * One request to a provider, without a second try. It never follows a redirect, which would take the API key along.
 * The message of "AI_UNREACHABLE" is only the cause.
 */
export async function askProvider(
  http: typeof fetch,
  url: string,
  { headers, body, signal, timeoutMs, clean }: AiHttpRequest,
): Promise<AiHttpAnswer> {
  const timeout = AbortSignal.timeout(timeoutMs)
  try {
    const response = await http(url, {
      method: body === undefined ? 'GET' : 'POST',
      headers: { accept: 'application/json', ...headers, ...(body !== undefined && JSON_BODY) },
      ...(body !== undefined && { body: JSON.stringify(body) }),
      redirect: 'manual',
      signal: signal ? AbortSignal.any([signal, timeout]) : timeout,
    })
    await refuseRedirect(url, response, clean)
    return { status: response.status, json: parseJson(await readBody(response)) }
  } catch (error) {
    if (error instanceof VelmarchError) throw error
    if (signal?.aborted) throw cancelled()
    if (timeout.aborted) throw timedOut(timeoutMs)
    throw new VelmarchError('AI_UNREACHABLE', clean(failureText(error)), { refused: isRefused(error) })
  }
}

/** For a wait that takes no signal. What it waits for goes on unheard. */
export async function withinLimits<Value>(
  work: Promise<Value>,
  { signal, timeoutMs }: Pick<AiHttpRequest, 'signal' | 'timeoutMs'>,
): Promise<Value> {
  const timeout = AbortSignal.timeout(timeoutMs)
  const ended = AbortSignal.any(signal ? [signal, timeout] : [timeout])
  const { promise, reject } = Promise.withResolvers<never>()
  const end = () => reject(signal?.aborted ? cancelled() : timedOut(timeoutMs))
  if (ended.aborted) end()
  ended.addEventListener('abort', end)
  try {
    return await Promise.race([work, promise])
  } finally {
    ended.removeEventListener('abort', end)
  }
}

/** Something is there, but nothing listens. */
export const isRefusal = ({ details }: VelmarchError): boolean =>
  typeof details === 'object' && details !== null && 'refused' in details && details.refused === true

const JSON_BODY = { 'content-type': 'application/json' }

const cancelled = () => new VelmarchError('AI_CANCELLED', 'The AI request was cancelled.')
const timedOut = (timeoutMs: number) =>
  new VelmarchError('AI_TIMEOUT', `The AI provider did not answer within ${timeoutMs / 1000} seconds.`)

async function refuseRedirect(asked: string, response: Response, clean: AiHttpRequest['clean']): Promise<void> {
  const { status, url, headers } = response
  const location = headers.get('location')
  const isRedirect = response.type === 'opaqueredirect' || (status >= 300 && status < 400)
  // A `fetch` of another kind may have followed it all the same.
  if (!isRedirect && (url === '' || sameAiAddress(asked, url))) return
  await response.body?.cancel()
  if (!isRedirect)
    throw new VelmarchError(
      'AI_REDIRECTED',
      `The answer came from another address (${clean(aiAddressHost(url))}) and was discarded.`,
    )
  const target = location && URL.parse(location, asked)
  const named = target ? clean(`${target.origin}${target.pathname}`) : 'another address'
  throw new VelmarchError(
    'AI_REDIRECTED',
    `${asked} redirects to ${named}. Redirects are not followed, because the API key would be sent along. If that address is right, enter it in Settings › AI.`,
  )
}

async function readBody(response: Response): Promise<string> {
  const chunks: Uint8Array[] = []
  let length = 0
  // Leaving the loop early ends the connection.
  for await (const chunk of response.body ?? []) {
    length += chunk.length
    if (length > MAX_BODY_BYTES)
      throw new VelmarchError(
        'AI_BAD_RESPONSE',
        'The answer of the AI provider is too long to be one. It was discarded.',
      )
    chunks.push(chunk)
  }
  return Buffer.concat(chunks).toString()
}

function parseJson(text: string): unknown {
  try {
    return JSON.parse(text)
  } catch {
    // An error page, for instance. What its absence means depends on the status.
    return undefined
  }
}

/** `fetch` only says that it failed, and hides why in the causes. */
function failureText(error: unknown): string {
  const texts = causesOf(error).map(messageOf)
  return [...new Set(texts.filter((text) => text !== ''))].join(': ')
}

const isRefused = (error: unknown): boolean =>
  causesOf(error).some((cause) => cause instanceof Error && 'code' in cause && cause.code === 'ECONNREFUSED')

function causesOf(error: unknown): unknown[] {
  const causes = [error]
  for (let cause = error; cause instanceof Error && causes.length < MAX_CAUSES; causes.push(cause)) {
    // One for each address that a name has.
    cause = cause instanceof AggregateError ? cause.errors[0] : cause.cause
    if (cause === undefined) break
  }
  return causes
}
