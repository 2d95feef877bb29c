/** What may be handed to the system to open. */
const EXTERNAL_URL_SCHEMES: readonly string[] = ['http:', 'https:', 'mailto:']

export function isAllowedExternalUrl(raw: string): boolean {
  const url = URL.parse(raw)
  return url !== null && EXTERNAL_URL_SCHEMES.includes(url.protocol)
}
