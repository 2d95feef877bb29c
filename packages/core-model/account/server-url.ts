export type ServerUrlError = `forms:errors.serverUrl${'Required' | 'Invalid' | 'Insecure'}`

/** The message that says what is wrong with an account server's address; none for one that may be used. */
export function validateServerUrl(value: string): ServerUrlError | undefined {
  const text = value.trim()
  if (text === '') return 'forms:errors.serverUrlRequired'
  const url = URL.parse(text)
  if (!url?.hostname || !['https:', 'http:'].includes(url.protocol)) return 'forms:errors.serverUrlInvalid'
  // No request takes them from the address, and errors would show them.
  if (url.username || url.password) return 'forms:errors.serverUrlInvalid'
  // Not even a private network is enough for a password without encryption.
  if (url.protocol === 'http:' && !isLoopbackHost(url.hostname)) return 'forms:errors.serverUrlInsecure'
  return undefined
}

export function isLoopbackHost(hostname: string): boolean {
  const bare = hostname.toLowerCase().replace(/^\[(.*)\]$/, '$1')
  return /^(?:localhost|.*\.localhost|::1|127(?:\.\d{1,3}){3})$/.test(bare)
}
