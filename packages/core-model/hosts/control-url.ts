type ControlUrlProblem = 'not-url' | 'not-https' | 'credentials' | 'query'
export type ControlUrl = { ok: true; url: string | null } | { ok: false; problem: ControlUrlProblem }

const TAILSCALE_HOSTS = ['api.tailscale.com', 'controlplane.tailscale.com', 'login.tailscale.com']

/** Normalizes the address of a tailnet's control server. Null means Tailscale's own server. */
export function normalizeControlUrl(raw: string): ControlUrl {
  const text = raw.trim()
  if (text === '') return { ok: true, url: null }
  const url = URL.parse(text)
  if (!url || !/^https?:$/.test(url.protocol)) return { ok: false, problem: 'not-url' }
  const isLoopback = /^(?:localhost|127(?:\.\d{1,3}){3}|\[::1\])$/.test(url.hostname)
  if (url.protocol === 'http:' && !isLoopback) return { ok: false, problem: 'not-https' }
  if (url.username || url.password) return { ok: false, problem: 'credentials' }
  if (/[?#]/.test(text)) return { ok: false, problem: 'query' }
  if (TAILSCALE_HOSTS.includes(url.hostname)) return { ok: true, url: null }
  return { ok: true, url: url.origin + url.pathname.replace(/\/+$/, '') }
}
