/// <reference lib="es2026.typedarrays" />

export function utf8(text: string): Uint8Array<ArrayBuffer> {
  return new TextEncoder().encode(text)
}

/** Throws for invalid UTF-8. Removes a leading byte order mark. */
export function fromUtf8(bytes: Uint8Array): string {
  return new TextDecoder('utf-8', { fatal: true }).decode(bytes)
}

export function toB64(bytes: Uint8Array): string {
  return bytes.toBase64()
}

/** Requires padding, and accepts exactly one text for each byte sequence. */
export function fromB64(text: string): Uint8Array<ArrayBuffer> {
  if (text.length % 4 !== 0) throw new TypeError('base64: invalid length')
  return decode(text.replace(/==?$/, ''), 'base64')
}

export function toB64U(bytes: Uint8Array): string {
  return bytes.toBase64({ alphabet: 'base64url', omitPadding: true })
}

/** Without padding, and as strict as `fromB64`. */
export function fromB64U(text: string): Uint8Array<ArrayBuffer> {
  return decode(text, 'base64url')
}

export function toHex(bytes: Uint8Array): string {
  return bytes.toHex()
}

export function fromHex(text: string): Uint8Array<ArrayBuffer> {
  return Uint8Array.fromHex(text)
}

export function concatBytes(...parts: Uint8Array[]): Uint8Array<ArrayBuffer> {
  const joined = new Uint8Array(parts.reduce((length, part) => length + part.length, 0))
  let at = 0
  for (const part of parts) {
    joined.set(part, at)
    at += part.length
  }
  return joined
}

/** Compares in constant time, so that the duration reveals nothing about a secret. */
export function bytesEqual(a: Uint8Array, b: Uint8Array): boolean {
  if (a.length !== b.length) return false
  let difference = 0
  for (let i = 0; i < a.length; i++) difference |= a[i]! ^ b[i]!
  return difference === 0
}

const FOREIGN = { base64: /[^A-Za-z0-9+/]/, base64url: /[^A-Za-z0-9_-]/ }

function decode(text: string, alphabet: 'base64' | 'base64url'): Uint8Array<ArrayBuffer> {
  if (text.length % 4 === 1) throw new TypeError(`${alphabet}: invalid length`)
  // The platform's decoder ignores spaces, and does not report the position of an error.
  const foreign = text.search(FOREIGN[alphabet])
  if (foreign >= 0) throw new TypeError(`${alphabet}: invalid character at ${foreign}`)
  const padded = text.padEnd(Math.ceil(text.length / 4) * 4, '=')
  try {
    return Uint8Array.fromBase64(padded, { alphabet, lastChunkHandling: 'strict' })
  } catch (cause) {
    throw new TypeError(`${alphabet}: non-canonical encoding`, { cause })
  }
}
