import { bracketAddress } from '../hosts/host-address.ts'
import type { EffectivePolicy } from '../policy/policy.ts'
import { isLoopbackHost } from '../account/server-url.ts'
import type { AiProviderConfig } from '../settings/settings-records.ts'
import type { Settings } from '../settings/settings.ts'

export type AiProviderProblem = 'missing-url' | 'invalid-url' | 'credentials-in-url' | 'insecure-url' | 'model'

export interface AiAvailability {
  state: 'off' | 'needs-setup' | 'ready'
  problem: AiProviderProblem | 'no-provider' | 'not-approved' | null
  /** The teams whose policy is the reason. */
  policy?: { teams: string[] }
}

/** The path of an endpoint that was pasted instead of the base URL. */
const ENDPOINT = /\/(?:chat\/completions|completions|responses|embeddings|messages|models)$/i
const VERSION_SEGMENT = /\/v\d+[a-z0-9]*(?:\/|$)/i
const WEB = /^https?:$/

/** Normalizes a base URL for storing. Text that is not a URL is returned unchanged. */
export function normalizeAiBaseUrl(input: string): string {
  const text = input.trim()
  const url = text === '' ? null : parseTyped(text)
  if (!url?.hostname || !WEB.test(url.protocol) || hasCredentials(url)) return text
  const path = withoutSlashes(withoutSlashes(url.pathname).replace(ENDPOINT, ''))
  return `${url.protocol}//${url.host}${path.toLowerCase() === '/v1' ? '' : path}`
}

/** The URL for requests. If the server listens on all addresses of this device, the loopback address is used. */
export function connectBaseUrl(baseUrl: string): string {
  const text = normalizeAiBaseUrl(baseUrl)
  const url = parseTyped(text)
  if (!url || !isListenAddress(url.hostname)) return text
  url.hostname = '127.0.0.1'
  url.search = ''
  url.hash = ''
  return withoutSlashes(url.href)
}

/** The URL that the paths of the API are appended to. */
export function aiApiRoot(baseUrl: string): string {
  const text = connectBaseUrl(baseUrl)
  const url = URL.parse(text)
  return !url || VERSION_SEGMENT.test(url.pathname) ? text : `${text}/v1`
}

export function aiProviderProblem({ kind, baseUrl, model }: AiProviderConfig): AiProviderProblem | null {
  if (kind === 'server') return null
  if (baseUrl.trim() === '') return 'missing-url'
  const url = parseTyped(connectBaseUrl(baseUrl))
  if (!url || !WEB.test(url.protocol)) return 'invalid-url'
  if (hasCredentials(url)) return 'credentials-in-url'
  if (url.protocol === 'http:' && !isPrivateHost(url.hostname)) return 'insecure-url'
  return model.trim() === '' ? 'model' : null
}

/** Whether AI features are available, and why not. `policy` applies to the data that would be sent. */
export function aiAvailability(
  settings: Pick<Settings, 'aiEnabled' | 'ai.provider'>,
  policy: EffectivePolicy = {},
): AiAvailability {
  if (!settings.aiEnabled) return { state: 'off', problem: null }
  const mode = policy['ai.mode']?.locked ?? policy['ai.mode']?.default
  const teams = mode?.teams ?? []
  if (mode?.value === 'off') return { state: 'off', problem: null, policy: { teams } }
  const provider = settings['ai.provider']
  if (!provider) return { state: 'needs-setup', problem: 'no-provider' }
  const problem = aiProviderProblem(provider)
  if (problem) return { state: 'needs-setup', problem }
  if (mode?.value === 'approved') {
    const approved = policy['ai.approvedProviders']?.locked ?? policy['ai.approvedProviders']?.default
    const origin = URL.parse(provider.baseUrl)?.origin
    if (!Array.isArray(approved?.value) || !origin || !approved.value.includes(origin))
      return { state: 'needs-setup', problem: 'not-approved', policy: { teams } }
  }
  return { state: 'ready', problem: null }
}

/** Whether a redirect leads to the same address. */
export function sameAiAddress(a: string, b: string): boolean {
  const [one, other] = [URL.parse(a), URL.parse(b)]
  if (!one || !other) return a === b
  return (
    one.protocol === other.protocol &&
    one.host === other.host &&
    withoutSlashes(one.pathname) === withoutSlashes(other.pathname)
  )
}

export function aiAddressHost(address: string): string {
  return URL.parse(address)?.host ?? ''
}

/**
 * A hint why a connection to the loopback address may have been refused: inside WSL, "localhost" is not the Windows
 * machine.
 */
export function aiReachHint(baseUrl: string, { wsl = false }: { wsl?: boolean }): 'loopback' | 'wsl-loopback' | null {
  const url = parseTyped(connectBaseUrl(baseUrl))
  if (!url || !isLoopbackHost(url.hostname)) return null
  return wsl ? 'wsl-loopback' : 'loopback'
}

/** This device, the local network and private address ranges, for which http is allowed. */
export function isPrivateHost(hostname: string): boolean {
  const host = hostname.toLowerCase()
  if (/^(?:localhost|.*\.(?:localhost|local)|\[::1\]|\[f[cd][0-9a-f]{2}:.*|\[fe[89ab][0-9a-f]:.*)$/.test(host))
    return true
  const bytes = /^(\d{1,3})\.(\d{1,3})\.(\d{1,3})\.(\d{1,3})$/.exec(host)?.slice(1).map(Number)
  if (!bytes || bytes.some((byte) => byte > 255)) return false
  const [first = 0, second = 0] = bytes
  return (
    first === 127 ||
    first === 10 ||
    (first === 172 && second >= 16 && second <= 31) ||
    (first === 192 && second === 168) ||
    (first === 169 && second === 254) ||
    (first === 100 && second >= 64 && second <= 127)
  )
}

/** Addresses that a server can listen on, but no client can connect to. */
export function isListenAddress(hostname: string): boolean {
  // The URL parser normalizes the different notations of an address.
  const url = URL.parse(`http://${bracketAddress(hostname)}`)
  return url !== null && ['0.0.0.0', '[::]', '[::ffff:0:0]'].includes(url.hostname)
}

/**
 * Parses text as typed by a person. Without a scheme it is https, or http for a private host, which has no certificate.
 */
export function parseTyped(text: string): URL | null {
  if (/^[a-z][a-z0-9+.-]*:\/\//i.test(text)) return URL.parse(text)
  const url = URL.parse(`http://${text}`)
  if (!url || isPrivateHost(url.hostname) || isListenAddress(url.hostname)) return url
  return URL.parse(`https://${text}`)
}

function hasCredentials(url: URL): boolean {
  return url.username !== '' || url.password !== ''
}

function withoutSlashes(text: string): string {
  return text.replace(/\/+$/, '')
}
