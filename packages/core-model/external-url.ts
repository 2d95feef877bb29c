/** The URL schemes that may be opened with the system's default program. */
const EXTERNAL_URL_SCHEMES: readonly string[] = ['http:', 'https:', 'mailto:']

export function isAllowedExternalUrl(raw: string): boolean {
  const url = URL.parse(raw)
  return url !== null && EXTERNAL_URL_SCHEMES.includes(url.protocol)
}
