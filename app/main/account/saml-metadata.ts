import { messageOf, VelmarchError } from '#core-model/errors'
import { readCapped } from '#import/cloud/http'
import { NETWORK } from '#sync/client/errors'

const METADATA_MAX_BYTES = 512 * 2 ** 10
const TIMEOUT_MS = 15_000
const LOOPBACK: ReadonlySet<string> = new Set(['localhost', '127.0.0.1', '[::1]'])

/** The metadata of an identity provider. It contains the keys that sign-ins are checked with. */
export async function fetchSamlMetadata(address: string, http: typeof fetch): Promise<string> {
  const url = URL.parse(address)
  const isSafe = url?.protocol === 'https:' || (url?.protocol === 'http:' && LOOPBACK.has(url.hostname))
  if (!url || !isSafe) throw new VelmarchError('VALIDATION', 'The metadata URL must use https')
  const tooLarge = new VelmarchError('VALIDATION', 'The metadata is larger than 512 KiB')
  let response: Response
  try {
    response = await http(url, { redirect: 'error', signal: AbortSignal.timeout(TIMEOUT_MS) })
    if (response.ok) return await readCapped(response, METADATA_MAX_BYTES, tooLarge)
    await response.body?.cancel()
  } catch (error) {
    if (error === tooLarge) throw error
    throw new VelmarchError(NETWORK, `Could not fetch the metadata: ${messageOf(error)}`)
  }
  throw new VelmarchError(NETWORK, `The metadata URL answered HTTP ${response.status}`)
}
