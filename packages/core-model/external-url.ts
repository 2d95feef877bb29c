import { readableAddress } from './text/shown-name.ts'

/** The URL schemes that may be opened with the system's default program. */
const EXTERNAL_URL_SCHEMES: readonly string[] = ['http:', 'https:', 'mailto:']

export function isAllowedExternalUrl(raw: string): boolean {
  const url = URL.parse(raw)
  return url !== null && EXTERNAL_URL_SCHEMES.includes(url.protocol)
}

/** Where a link leads, and the link as a browser reads it. Letters that mislead nobody are left as they are. */
export function readableLink(raw: string): { host: string; link: string } {
  const url = URL.parse(raw)
  if (!url) return { host: '', link: raw }
  const typed = /^\w+:\/\/(?:[^/?#\\]*@)?([^/?#\\:%]+)/.exec(raw)?.[1] ?? ''
  // A number is an address in disguise.
  const isName = url.hostname.includes('xn--') && URL.parse(`https://${typed}`)?.hostname === url.hostname
  const isClear = isName && readableAddress(typed) === typed
  const host = url.host.replace(url.hostname, () => (isClear ? typed : url.hostname))
  const link = url.href.replace(url.host, () => host).replace(/(?:%[89a-f][\da-f])+/gi, decoded)
  return { host, link }
}

function decoded(bytes: string): string {
  try {
    return decodeURIComponent(bytes)
  } catch {
    return bytes
  }
}
