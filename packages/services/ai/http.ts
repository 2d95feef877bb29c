import { errorWithText } from '#core-model/error-text'
import { aiAddressHost, sameAiAddress } from '#core-model/ai/ai-endpoint'
import { internalError, messageOf, VelmarchError } from '#core-model/errors'
import { parseForeignJson } from '#core-model/foreign-json'

/** Far above any real response, but small enough to hold in memory and parse. */
const MAX_BODY_BYTES = 4 * 1024 * 1024
/** The number of nested causes of an error that are examined. */
const MAX_CAUSES = 4

export interface AiHttpAnswer {
  status: number
  /** Undefined if the body is not JSON. */
  json: unknown
}

export interface AiHttpRequest {
  headers: Record<string, string>
  /** Sent as JSON with POST. Without a body, the request is a GET. */
  body?: unknown
  /** Aborted when the person cancels. */
  signal?: AbortSignal
  /** Applies to the whole request, including the body. */
  timeoutMs: number
  /** Makes a message safe to display: providers and `fetch` quote the API key in their errors. */
  clean: (text: string) => string
}

/**
 * Sends one request to a provider, without retries. Redirects are refused, because they would receive the API key. The
 * message of "AI_UNREACHABLE" is only the cause.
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
    if (signal?.aborted) throw cancelled()
    if (error instanceof VelmarchError) throw error
    if (timeout.aborted) throw timedOut(timeoutMs)
    throw internalError('AI_UNREACHABLE', clean(failureText(error)), { refused: isRefused(error) })
  }
}

/** For promises that accept no signal. The work itself continues, and its result is ignored. */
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

/** Whether a machine responded, but nothing listens on the port. */
export const isRefusal = ({ details }: VelmarchError): boolean =>
  typeof details === 'object' && details !== null && 'refused' in details && details.refused === true

const JSON_BODY = { 'content-type': 'application/json' }

const cancelled = () => internalError('AI_CANCELLED', 'The AI request was cancelled.')
const timedOut = (timeoutMs: number) => errorWithText('AI_TIMEOUT', { seconds: timeoutMs / 1000 })

async function refuseRedirect(asked: string, response: Response, clean: AiHttpRequest['clean']): Promise<void> {
  const { status, url, headers } = response
  const location = headers.get('location')
  const isRedirect = response.type === 'opaqueredirect' || (status >= 300 && status < 400)
  // A custom `fetch` may have followed the redirect anyway.
  if (!isRedirect && (url === '' || sameAiAddress(asked, url))) return
  await response.body?.cancel()
  if (!isRedirect) throw errorWithText('AI_REDIRECTED_elsewhere', { host: clean(aiAddressHost(url)) })
  const target = location && URL.parse(location, asked)
  const named = target ? clean(`${target.origin}${target.pathname}`) : 'another address'
  throw errorWithText('AI_REDIRECTED', { asked, target: named })
}

async function readBody(response: Response): Promise<string> {
  const chunks: Uint8Array[] = []
  let length = 0
  // Leaving the loop early closes the connection.
  for await (const chunk of response.body ?? []) {
    length += chunk.length
    if (length > MAX_BODY_BYTES) throw errorWithText('AI_BAD_RESPONSE_long')
    chunks.push(chunk)
  }
  return Buffer.concat(chunks).toString()
}

function parseJson(text: string): unknown {
  try {
    return parseForeignJson(text)
  } catch {
    // The body may be an error page. What that means depends on the status.
    return undefined
  }
}

/** The message of `fetch` is always the same. The reason is in the causes. */
function failureText(error: unknown): string {
  const texts = causesOf(error).map(messageOf)
  return [...new Set(texts.filter((text) => text !== ''))].join(': ')
}

const isRefused = (error: unknown): boolean =>
  causesOf(error).some((cause) => cause instanceof Error && 'code' in cause && cause.code === 'ECONNREFUSED')

function causesOf(error: unknown): unknown[] {
  const causes = [error]
  for (let cause = error; cause instanceof Error && causes.length < MAX_CAUSES; causes.push(cause)) {
    // There is one error for each address of the host name.
    cause = cause instanceof AggregateError ? cause.errors[0] : cause.cause
    if (cause === undefined) break
  }
  return causes
}
