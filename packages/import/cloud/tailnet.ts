/*
 * Fetches the devices of a tailnet from the local client, the Tailscale API or a Headscale server,
 * depending on the input. Each source yields JSON text, which is parsed here and then passed to
 * the parser for its format. The two servers share one request function and one check of the
 * answer, so wrong keys, error statuses and unreadable bodies are reported alike. Process and
 * network access come in through the dependencies.
 */
import { errorWithText } from '#core-model/error-text'
import type { InvokeInput } from '#contract/ipc/invoke'
import type { TailscaleDeviceView } from '#contract/ipc/views/data'
import { internalError, messageOf, VelmarchError } from '#core-model/errors'
import { normalizeControlUrl } from '#core-model/hosts/control-url'
import { parseForeignJson } from '#core-model/foreign-json'
import { readCapped } from './http.ts'
import { parseHeadscaleNodes, parseTailscaleApiDevices, parseTailscaleStatus } from './tailnet-peers.ts'

/**
 * Covers reading the body as well as waiting for the response.
 */
const TIMEOUT_MS = 15_000
const HEADSCALE_MAX_MIB = 8
/** Enough for about 60,000 devices. */
const TAILSCALE_MAX_MIB = 64
const TAILSCALE_API = 'https://api.tailscale.com/api/v2'

/**
 * The location of the client if it is not in the PATH, for example when the application was started from the desktop.
 */
const INSTALLED_AT = new Map([
  ['win32', ['C:\\Program Files\\Tailscale\\tailscale.exe']],
  [
    'darwin',
    ['/Applications/Tailscale.app/Contents/MacOS/Tailscale', '/usr/local/bin/tailscale', '/opt/homebrew/bin/tailscale'],
  ],
])
/**
 * Used for each platform that has no entry in the map above.
 */
const INSTALLED_ELSEWHERE = ['/usr/bin/tailscale', '/usr/local/bin/tailscale', '/usr/sbin/tailscale']

export interface TailnetDeps {
  /** Returns the standard output. Rejects with an error that has the system's `code`, and `stderr`. */
  exec: (file: string, args: string[]) => Promise<string>
  fetch: typeof fetch
  platform: string
}

export async function tailscaleDevices(
  input: InvokeInput<'tailscale.devices'>,
  deps: TailnetDeps,
): Promise<TailscaleDeviceView[]> {
  // The command line source needs neither key nor URL, so it is handled before those are checked.
  if (input.source === 'cli') return fromCli(deps)
  const control = normalizeControlUrl(input.controlUrl ?? '')
  if (!control.ok) {
    const { problem } = control
    throw internalError('VALIDATION', `The control server URL is not usable: ${problem}`, {
      field: 'controlUrl',
      problem,
    })
  }
  // A usable result may still have an empty URL, which selects Tailscale's own API. Only that one
  // needs the tailnet name.
  if (control.url) return fromHeadscale(deps.fetch, control.url, input.apiKey)
  if (!input.tailnet)
    throw internalError('VALIDATION', 'The Tailscale API needs the tailnet name', { field: 'tailnet' })
  return fromApi(deps.fetch, input.tailnet, input.apiKey)
}

async function fromCli({ exec, platform }: TailnetDeps): Promise<TailscaleDeviceView[]> {
  // The bare name is tried first, so a client in the PATH wins over the fixed locations.
  for (const file of ['tailscale', ...(INSTALLED_AT.get(platform) ?? INSTALLED_ELSEWHERE)]) {
    const output = await exec(file, ['status', '--json']).catch(
      (error: Error & { code?: unknown; stderr?: string }) => {
        // ENOENT means that there is no such file, so the handler returns undefined and the loop
        // tries the next one. Any other error ends the search, because a client was found but
        // failed. Only the first line of its message is kept.
        if (error.code !== 'ENOENT') throw failed((error.stderr?.trim() || error.message).replace(/\r?\n.*/s, ''))
      },
    )
    if (output !== undefined) return parseTailscaleStatus(parseJson(output, 'tailscale status did not print JSON'))
  }
  throw errorWithText('TAILSCALE_NOT_FOUND')
}

async function fromApi(http: typeof fetch, tailnet: string, apiKey: string): Promise<TailscaleDeviceView[]> {
  // Encoding keeps the name within one path segment: "a/b" becomes "a%2Fb".
  const url = new URL(`${TAILSCALE_API}/tailnet/${encodeURIComponent(tailnet)}/devices`)
  const answer = await get(http, url, apiKey, TAILSCALE_MAX_MIB)
  // Checked before jsonOf, which would report only the status and not the unknown name.
  if (answer.status === 404) throw failed(`Tailscale knows no tailnet named ${tailnet}`)
  return parseTailscaleApiDevices(jsonOf(answer, 'Tailscale'))
}

async function fromHeadscale(http: typeof fetch, base: string, apiKey: string): Promise<TailscaleDeviceView[]> {
  const list = (path: string) => get(http, new URL(`${base}/api/v1/${path}`), apiKey, HEADSCALE_MAX_MIB)
  let answer = await list('node')
  // Servers that do not know the node path answer 404, so the older path is tried once. The parser
  // accepts the answer of either.
  if (answer.status === 404) answer = await list('machine')
  return parseHeadscaleNodes(jsonOf(answer, new URL(base).host))
}

interface Answer {
  status: number
  /** Undefined if the request failed. */
  body?: string
}

/**
 * An error status is returned without a body, so that callers can react to 404. A failed or timed
 * out request throws, and so does a redirect, which is not followed.
 */
async function get(http: typeof fetch, url: URL, apiKey: string, maxMib: number): Promise<Answer> {
  // Created in advance so that the catch block can recognise this very object and not report it as
  // an unreachable server.
  const tooLarge = failed(`${url.host} answered with more than ${maxMib} MiB`)
  try {
    const headers = { Authorization: `Bearer ${apiKey}`, Accept: 'application/json' }
    const response = await http(url, { headers, redirect: 'error', signal: AbortSignal.timeout(TIMEOUT_MS) })
    const { ok, status } = response
    if (ok) return { status, body: await readCapped(response, maxMib * 2 ** 20, tooLarge) }
    // The body is not needed, and cancelling it releases the connection.
    await response.body?.cancel()
    return { status }
  } catch (error) {
    if (error === tooLarge) throw error
    throw errorWithText('TAILSCALE_UNREACHABLE', { server: url.host, reason: messageOf(error) })
  }
}

function jsonOf({ status, body }: Answer, server: string): unknown {
  // Must come before the check for a missing body, because these answers have none either and
  // would get the general message.
  if (status === 401 || status === 403) throw errorWithText('TAILSCALE_AUTH_FAILED', { server })
  if (body === undefined) throw failed(`${server} answered HTTP ${status}`)
  return parseJson(body, `${server} did not answer with JSON`)
}

function parseJson(text: string, failure: string): unknown {
  try {
    return parseForeignJson(text)
  } catch {
    // Replaces the parser's own error with one that names the source of the text.
    throw failed(failure)
  }
}

function failed(message: string): VelmarchError {
  return internalError('TAILSCALE_FAILED', message)
}
