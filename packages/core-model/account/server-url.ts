export type ServerUrlError = `forms:errors.serverUrl${'Required' | 'Invalid' | 'Insecure'}`

/** The text key of the error in an account server's address. Undefined if the address is valid. */
export function validateServerUrl(value: string): ServerUrlError | undefined {
  const text = value.trim()
  if (text === '') return 'forms:errors.serverUrlRequired'
  const url = URL.parse(text)
  if (!url?.hostname || !['https:', 'http:'].includes(url.protocol)) return 'forms:errors.serverUrlInvalid'
  // Requests would not use them, and error messages would show them.
  if (url.username || url.password) return 'forms:errors.serverUrlInvalid'
  // http is not even allowed in private networks, because it would send the password unencrypted.
  if (url.protocol === 'http:' && !isLoopbackHost(url.hostname)) return 'forms:errors.serverUrlInsecure'
  return undefined
}

export function isLoopbackHost(hostname: string): boolean {
  const bare = hostname.toLowerCase().replace(/^\[(.*)\]$/, '$1')
  return /^(?:localhost|.*\.localhost|::1|127(?:\.\d{1,3}){3})$/.test(bare)
}
