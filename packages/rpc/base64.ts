// `atob` validates and decodes several times faster than a regular expression or `Buffer.from`, and all terminal output
// is base64.

export function encodeBase64(bytes: Uint8Array): string {
  return Buffer.from(bytes.buffer, bytes.byteOffset, bytes.byteLength).toString('base64')
}

/** The text must be valid: see `isBase64`. */
export function decodeBase64(text: string): Buffer<ArrayBuffer> {
  return Buffer.from(atob(text), 'latin1')
}

/** Standard alphabet, padded to a multiple of four characters. */
export function isBase64(value: unknown): value is string {
  if (typeof value !== 'string' || value.length % 4 !== 0) return false
  const padding = value.endsWith('==') ? 2 : value.endsWith('=') ? 1 : 0
  try {
    // `atob` ignores whitespace, which makes the result too short.
    return atob(value).length === (value.length / 4) * 3 - padding
  } catch {
    return false
  }
}
