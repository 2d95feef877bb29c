/*
 * Signs values as canonical JSON and opens them again. The signature covers the domain followed by
 * the body bytes, and the reader must re-encode the decoded value to exactly those bytes.
 */
import { bytesEqual, concatBytes, fromB64U, toB64U, utf8 } from '#core-model/bytes'
import { canonicalJson } from '#core-model/canonical-json'
import { attempt, CryptoError, type CryptoProvider } from '../provider.ts'
import { isObject, parseJson } from './fields.ts'

/** A signed document for transmission. Both fields are Base64url. */
export interface SignedBody {
  body: string
  signature: string
}

export function signBody(
  provider: CryptoProvider,
  domain: string,
  value: unknown,
  signSk: Uint8Array,
  max: number,
): SignedBody {
  const bytes = utf8(canonicalJson(value))
  // The limit counts the JSON bytes, not the longer Base64url text, just as in `openBody`.
  if (bytes.length > max) throw new CryptoError('CRYPTO_BAD_VERSION', `Signed body is above ${max} bytes`)
  // The domain is signed but not transmitted, so a signature for one kind of document does not
  // verify as another.
  const signature = provider.signDetached(concatBytes(utf8(domain), bytes), signSk)
  return { body: toB64U(bytes), signature: toB64U(signature) }
}

/** `decode` must return only known properties, so that a body with others is not canonical. */
export function openBody<T>(
  provider: CryptoProvider,
  domain: string,
  signed: SignedBody,
  signPk: Uint8Array,
  max: number,
  decode: (raw: Record<string, unknown>) => T,
): T {
  const [bytes, signature] = attempt(
    () => [fromB64U(signed.body), fromB64U(signed.signature)] as const,
    () => new CryptoError('CRYPTO_BAD_SIGNATURE', 'Signed body is not base64url'),
  )
  must(bytes.length <= max, `Signed body is above ${max} bytes`)
  const message = concatBytes(utf8(domain), bytes)
  // The body is parsed only after its size and signature have been checked.
  must(provider.signVerifyDetached(signature, message, signPk), 'Signature invalid')
  const raw = parseJson(bytes)
  must(raw !== undefined, 'Signed body is not JSON')
  must(isObject(raw), 'Signed body is not an object')
  const value = decode(raw)
  // This refuses extra properties, unsorted lists and other spellings of the same JSON, so one
  // value has one signed form.
  must(bytesEqual(utf8(canonicalJson(value)), bytes), 'Signed body is not canonical')
  return value
}

function must(holds: boolean, message: string): asserts holds {
  if (!holds) throw new CryptoError('CRYPTO_BAD_SIGNATURE', message)
}
