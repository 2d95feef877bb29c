/*
 * Decides which frames may send messages, which addresses the system may open, and what a page may
 * load during development. The functions keep no state.
 */
import { pathToFileURL } from 'node:url'
import { CSP_DIRECTIVES } from '#core-model/csp'
import { errorWithText } from '#core-model/error-text'
import { internalError } from '#core-model/errors'
import { isAllowedExternalUrl } from '#core-model/external-url'
import type { Sender } from '../../desktop/desktop-shell.ts'

export const ALLOWED_PERMISSIONS = ['clipboard-sanitized-write']

/** Whether a message comes from the top frame of the application's own page. */
export function isTrustedFrame(
  frame: Sender['frame'],
  entryPath: string,
  devServer: string | undefined,
  platform: string,
): boolean {
  const url = frame.isTop ? URL.parse(frame.url) : null
  if (!url) return false
  if (devServer !== undefined) {
    const origin = URL.parse(devServer)?.origin
    // A page of another origin goes on to the file check. A server address that cannot be parsed
    // refuses every frame.
    if (origin === undefined || origin === url.origin) return origin !== undefined
  }
  if (url.protocol !== 'file:') return false
  const windows = platform === 'win32'
  const entry = pathToFileURL(entryPath, { windows }).pathname
  return windows ? windowsForm(url.pathname) === windowsForm(entry) : url.pathname === entry
}

/** Returns the normalized address, or throws if the system must not open it. */
export function assertExternalUrl(text: string): string {
  const url = URL.parse(text)
  if (!url) throw internalError('VALIDATION', 'Invalid URL')
  // The check and the result use the same `href`, not the text that was passed in.
  if (!isAllowedExternalUrl(url.href)) throw errorWithText('VALIDATION_linkScheme', { scheme: url.protocol })
  return url.href
}

/** The pages' content security policy, extended for a development server. */
export function devCsp(origin: string): string {
  const { 'frame-ancestors': _, ...kept } = CSP_DIRECTIVES
  return Object.entries({
    ...kept,
    'script-src': `${kept['script-src']} 'unsafe-inline' ${origin}`,
    'connect-src': `${kept['connect-src']} ${origin} ${origin.replace(/^http/, 'ws')}`,
  })
    .map((directive) => directive.join(' '))
    .join('; ')
}

/**
 * A malformed escape such as `%zz` makes decoding throw; the path is then compared with its
 * escapes.
 */
function windowsForm(path: string): string {
  try {
    return decodeURIComponent(path).toLowerCase()
  } catch {
    return path.toLowerCase()
  }
}
