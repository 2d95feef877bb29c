// AWS Signature Version 4 for a GET request to "/" with a query. This replaces an SDK, because only one EC2 request is
// needed.
import { createHmac, hash } from 'node:crypto'

const ALGORITHM = 'AWS4-HMAC-SHA256'

export interface AwsCredentials {
  accessKeyId: string
  secretAccessKey: string
  sessionToken?: string
}

export interface AwsRequest {
  host: string
  query: Record<string, string>
  region: string
  service: string
  credentials: AwsCredentials
  /** In milliseconds. */
  time: number
}

/** Signs the Host header too, which the HTTP client adds. */
export function signAwsRequestV4(request: AwsRequest): { url: string; headers: Record<string, string> } {
  const { host, region, service, credentials } = request
  const { accessKeyId, secretAccessKey, sessionToken } = credentials
  const amzDate = formatAmzDate(request.time)
  const query = canonicalQueryString(request.query)
  // These headers are both signed and returned, so the caller must send them unchanged. Without a
  // session token the spread adds nothing.
  const sent = { 'X-Amz-Date': amzDate, ...(sessionToken && { 'X-Amz-Security-Token': sessionToken }) }
  // Already in alphabetical order.
  const signed = Object.entries({ host, ...sent }).map(([name, value]) => [name.toLowerCase(), value.trim()])
  // Must list the names in the same order as the header lines below, so both are built from one
  // array.
  const signedNames = signed.map(([name]) => name).join(';')
  const headerLines = signed.map((header) => header.join(':'))
  // The empty element puts a blank line after the headers. The last element is the hash of an
  // empty body, because this GET sends none.
  const canonicalRequest = ['GET', '/', query, ...headerLines, '', signedNames, hash('sha256', '')].join('\n')

  // The first eight characters are the day: 20150830T123600Z gives 20150830. The same array feeds
  // the string to sign, the key and the credential, so the three cannot disagree.
  const scope = [amzDate.slice(0, 8), region, service, 'aws4_request']
  const stringToSign = [ALGORITHM, amzDate, scope.join('/'), hash('sha256', canonicalRequest)].join('\n')
  // Each HMAC result is the key for the next part, so the order of the scope decides the key.
  const signingKey = scope.reduce<Buffer>((key, part) => hmacSha256(key, part), Buffer.from(`AWS4${secretAccessKey}`))
  const signature = hmacSha256(signingKey, stringToSign).toString('hex')
  const credential = [accessKeyId, ...scope].join('/')
  const Authorization = `${ALGORITHM} Credential=${credential}, SignedHeaders=${signedNames}, Signature=${signature}`
  // Reuses the encoded query that was signed, because a different encoding would break the
  // signature. An empty query leaves out the question mark too.
  return { url: `https://${host}/${query && `?${query}`}`, headers: { ...sent, Authorization } }
}

/**
 * Sorts by code units and not by locale, because the server must arrive at the same string.
 */
function canonicalQueryString(query: Record<string, string>): string {
  return Object.entries(query)
    .sort(([a], [b]) => (a < b ? -1 : 1))
    .map((pair) => pair.map(awsUriEncode).join('='))
    .join('&')
}

function awsUriEncode(text: string): string {
  const escape = (character: string) => `%${character.charCodeAt(0).toString(16).toUpperCase()}`
  // Lone surrogates are replaced first, because encodeURIComponent throws on them.
  return encodeURIComponent(text.toWellFormed()).replace(/[!'()*]/g, escape)
}

function formatAmzDate(time: number): string {
  // Drops dashes, colons and the fraction: 2015-08-30T12:36:00.000Z becomes 20150830T123600Z. An
  // invalid time throws a RangeError.
  return new Date(time).toISOString().replace(/[-:]|\.\d+/g, '')
}

function hmacSha256(key: Buffer, message: string): Buffer {
  return createHmac('sha256', key).update(message).digest()
}
