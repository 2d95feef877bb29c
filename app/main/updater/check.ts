/*
 * Fetches a signed update feed and decides whether it offers a version above the running one. The
 * answer passes through fixed stages: size limit, envelope shape, signature, payload shape,
 * expiry, and then the issue date against the stored one. The order matters, because the payload
 * is not parsed before its signature has been verified, and the stored date moves only for a feed
 * that passed the other stages. A stage that fails throws, and checkForUpdate turns the error into
 * a result.
 */
import { createPublicKey, verify } from 'node:crypto'
import { z } from 'zod'
import { type AnyError, errorWithText } from '#core-model/error-text'
import { unanswered } from '#sync/client/errors'
import { toIpcError } from '../ipc/errors.ts'
import type { UpdateCheckResult } from '#contract/ipc/views/updater'
import { compareSemver, isSemver } from '#core-model/semver'
import { UPDATE_FEED_DOMAIN } from '#crypto/labels'
import type { UpdateFeedState } from './feed-state.ts'

const TIMEOUT_MS = 15_000
/** Twice the allowed size of both members of a feed. */
const MAX_FEED_BYTES = 400_000

const Base64 = z
  .string()
  .max(100_000)
  .regex(/^[A-Za-z0-9+/]*={0,2}$/)
/**
 * Strict, so that an unsigned member beside the payload, such as a version, makes the whole answer
 * invalid instead of being ignored.
 */
const SignedUpdateFeed = z.strictObject({ payload: Base64, signature: Base64 })
/**
 * Becomes milliseconds since the epoch, so dates with different offsets compare as instants.
 */
const Instant = z.iso.datetime({ offset: true }).transform(Date.parse)
const UpdateFeed = z.object({
  version: z.string().regex(/^v?\d+\.\d+\.\d+(?:-[\dA-Za-z.-]+)?(?:\+[\dA-Za-z.-]+)?$/),
  url: z.url({ protocol: /^https$/ }),
  notes: z.string().max(10_000).optional(),
  issuedAt: Instant,
  expires: Instant,
})
type UpdateFeed = z.infer<typeof UpdateFeed>

export interface UpdateCheckOptions {
  enabled: boolean
  feedUrl: string | null
  currentVersion: string
  fetch: typeof fetch
  /** Raw Ed25519 key in base64; empty in a build without one. */
  publicKey: string
  state: UpdateFeedState
  errorText(this: void, error: AnyError): string
  timeoutMs?: number
  now?: () => number
}

/** Checks whether a signed feed offers a newer version. Downloads nothing, and returns a failure as a result. */
export async function checkForUpdate(options: UpdateCheckOptions): Promise<UpdateCheckResult> {
  const { enabled, feedUrl, currentVersion, errorText, timeoutMs = TIMEOUT_MS } = options
  if (!enabled || !feedUrl) return { status: 'disabled', currentVersion }
  // One time limit for the request and the reading of its body, since the signal is handed to
  // fetch.
  const signal = AbortSignal.timeout(timeoutMs)
  try {
    // The issue date is stored before the versions are compared, so a feed that offers nothing new
    // still rules out older feeds.
    const { version, url, notes } = await acceptFeed(await readFeed(feedUrl, options, signal), options)
    const latestVersion = version.replace(/^v/, '')
    if (compareVersions(latestVersion, currentVersion) <= 0)
      return { status: 'up-to-date', currentVersion, latestVersion }
    return { status: 'available', currentVersion, latestVersion, url, ...(notes !== undefined && { notes }) }
  } catch (error) {
    // Only the timeout aborts this signal. The abort may surface as various errors from fetch or
    // the body, so the signal is asked rather than the error.
    const failure = signal.aborted ? errorWithText('TIMEOUT_updates') : error
    return { status: 'error', currentVersion, error: errorText(toIpcError(failure)) }
  }
}

function verifyFeedSignature(payload: Uint8Array, signature: Uint8Array, publicKey: string): boolean {
  try {
    // A JWK holds the key in base64url, without padding, so the plain base64 is converted.
    const x = Buffer.from(publicKey, 'base64').toString('base64url')
    const key = createPublicKey({ format: 'jwk', key: { kty: 'OKP', crv: 'Ed25519', x } })
    // The algorithm is null because Ed25519 does its own hashing. The domain in front keeps a
    // signature made with this key for another purpose from passing as one for a feed.
    return verify(null, Buffer.concat([Buffer.from(UPDATE_FEED_DOMAIN), payload]), key, signature)
  } catch {
    // The key has a wrong length.
    return false
  }
}

/** Accepts a leading "v" and leading zeros. An invalid version counts as equal, and so offers no update. */
export function compareVersions(a: string, b: string): number {
  // First the "v" and the build metadata go, then zeros in front of a numeric part:
  // "v1.02.0+build.5" becomes "1.2.0". A lone 0 stays, as a digit must follow the removed zeros.
  const [left, right] = [a, b].map((text) =>
    text
      .trim()
      .replace(/^v|\+.*$/g, '')
      .replace(/(?<=^|\.|^[\d.]+-)0+(?=\d+(?:[.-]|$))/g, ''),
  )
  return isSemver(left) && isSemver(right) ? compareSemver(left, right) : 0
}

async function readFeed(url: string, options: UpdateCheckOptions, signal: AbortSignal): Promise<UpdateFeed> {
  if (!options.publicKey) throw new Error('This build has no update signing key, so it cannot verify update feeds')
  if (!/^https:\/\//i.test(url)) throw new Error('The update feed must use https')
  const response = await options
    .fetch(url, { headers: { accept: 'application/json' }, signal })
    .catch((error: unknown) => {
      throw unanswered(url, error, 'NETWORK_file')
    })
  if (!response.ok) {
    // The body is not going to be read, so it is cancelled to let go of the connection.
    await response.body?.cancel()
    throw new Error(`Update feed returned HTTP ${response.status}`)
  }
  // A body that was too long arrives here as undefined, fails the schema and is reported as not
  // signed.
  const signed = SignedUpdateFeed.safeParse(await readJson(response)).data
  if (!signed) throw new Error('Update feed is not signed')
  const payload = Buffer.from(signed.payload, 'base64')
  if (!verifyFeedSignature(payload, Buffer.from(signed.signature, 'base64'), options.publicKey))
    throw new Error('Update feed signature is invalid')
  try {
    return UpdateFeed.parse(JSON.parse(payload.toString()))
  } catch {
    throw new Error('Update feed is malformed')
  }
}

/** Undefined if the body is too long for a feed: its signature has not been verified yet. */
async function readJson(response: Response): Promise<unknown> {
  const chunks: Uint8Array[] = []
  let length = 0
  // Counted while streaming, so a huge body is not first held in memory. Returning from the loop
  // also cancels the rest of the stream.
  for await (const chunk of response.body ?? []) {
    chunks.push(chunk)
    length += chunk.length
    if (length > MAX_FEED_BYTES) return undefined
  }
  return JSON.parse(Buffer.concat(chunks).toString())
}

/** An old feed that is served again must not hide a newer version. */
async function acceptFeed(feed: UpdateFeed, { state, now = Date.now }: UpdateCheckOptions): Promise<UpdateFeed> {
  if (feed.expires <= now()) throw new Error('Update feed has expired')
  // Without a stored date the limit is -Infinity, so the first feed passes. An equal date passes
  // too, because the same feed is fetched again until a new one is issued.
  if (feed.issuedAt < ((await state.lastIssuedAt()) ?? -Infinity))
    throw new Error('Update feed is older than one this app already accepted')
  await state.accept(feed.issuedAt)
  return feed
}
