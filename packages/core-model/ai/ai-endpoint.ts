import { bracketAddress } from '../hosts/host-address.ts'
import type { EffectivePolicy } from '../policy/policy.ts'
import { isLoopbackHost } from '../account/server-url.ts'
import type { AiProviderConfig } from '../settings/settings-records.ts'
import type { Settings } from '../settings/settings.ts'

export type AiProviderProblem = 'missing-url' | 'invalid-url' | 'credentials-in-url' | 'insecure-url' | 'model'

export interface AiAvailability {
  state: 'off' | 'needs-setup' | 'ready'
  problem: AiProviderProblem | 'no-provider' | 'not-approved' | null
  /** The teams whose policy is the cause. */
  policy?: { teams: string[] }
}

/** An endpoint that was pasted in place of the base address. */
const ENDPOINT = /\/(?:chat\/completions|completions|responses|embeddings|messages|models)$/i
const VERSION_SEGMENT = /\/v\d+[a-z0-9]*(?:\/|$)/i
const WEB = /^https?:$/

/** How a base address is stored; a text that cannot be one stays as typed. */
export function normalizeAiBaseUrl(input: string): string {
  const text = input.trim()
  const url = text === '' ? null : parseTyped(text)
  if (!url?.hostname || !WEB.test(url.protocol) || hasCredentials(url)) return text
  const path = withoutSlashes(withoutSlashes(url.pathname).replace(ENDPOINT, ''))
  return `${url.protocol}//${url.host}${path.toLowerCase() === '/v1' ? '' : path}`
}

/** Where requests go. A server that listens on every address of this device is reached on the device itself. */
export function connectBaseUrl(baseUrl: string): string {
  const text = normalizeAiBaseUrl(baseUrl)
  const url = parseTyped(text)
  if (!url || !isListenAddress(url.hostname)) return text
  url.hostname = '127.0.0.1'
  url.search = ''
  url.hash = ''
  return withoutSlashes(url.href)
}

/** What the paths of the interface are appended to. */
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

/** Whether help by AI is offered. `policy`: what teams set for the data that would be sent. */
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

/** Whether a redirect stayed where it was. */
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

/** Why a refused connection may have met no server: inside WSL, "localhost" is not the Windows machine. */
export function aiReachHint(baseUrl: string, { wsl = false }: { wsl?: boolean }): 'loopback' | 'wsl-loopback' | null {
  const url = parseTyped(connectBaseUrl(baseUrl))
  if (!url || !isLoopbackHost(url.hostname)) return null
  return wsl ? 'wsl-loopback' : 'loopback'
}

/** This device, the local network, and the private ranges: plain http is allowed there. */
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

/** Where a server listens, but no client can connect. */
export function isListenAddress(hostname: string): boolean {
  // The parser gives each of the ways to write one the same form.
  const url = URL.parse(`http://${bracketAddress(hostname)}`)
  return url !== null && ['0.0.0.0', '[::]', '[::ffff:0:0]'].includes(url.hostname)
}

/** What a person typed. Without a scheme it is https, and http for an address that has no certificate. */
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
