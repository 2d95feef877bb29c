/*
 * Downloads a metadata document as text, over https or, from the same computer, over http. Time
 * and size are limited, and each kind of failure gets an error of its own.
 */
import { errorWithText } from '#core-model/error-text'
import { readCapped } from '#import/cloud/http'
import { unanswered } from '#sync/client/errors'

const METADATA_MAX_BYTES = 512 * 2 ** 10
const TIMEOUT_MS = 15_000
/**
 * The hostname of a URL keeps the brackets of an IPv6 address.
 */
const LOOPBACK: ReadonlySet<string> = new Set(['localhost', '127.0.0.1', '[::1]'])

/** The metadata of an identity provider. It contains the keys that sign-ins are checked with. */
export async function fetchSamlMetadata(address: string, http: typeof fetch): Promise<string> {
  const url = URL.parse(address)
  const isSafe = url?.protocol === 'https:' || (url?.protocol === 'http:' && LOOPBACK.has(url.hostname))
  if (!url || !isSafe) throw errorWithText('VALIDATION_samlHttps')
  const tooLarge = errorWithText('VALIDATION_metadataSize', { kib: METADATA_MAX_BYTES / 2 ** 10 })
  let response: Response
  try {
    // A redirect counts as a failure, because it could lead to an address that the check above has
    // not seen.
    response = await http(url, { redirect: 'error', signal: AbortSignal.timeout(TIMEOUT_MS) })
    if (response.ok) return await readCapped(response, METADATA_MAX_BYTES, tooLarge)
    // The body of a failed answer is not read, so it is cancelled to release the connection.
    await response.body?.cancel()
  } catch (error) {
    // Compared by identity: the size error given to readCapped passes unchanged, and others become
    // network errors.
    if (error === tooLarge) throw error
    throw unanswered(address, error, 'NETWORK_file')
  }
  throw errorWithText('NETWORK_unavailable', { host: url.host, status: response.status })
}
