/*
 * Checks the request signer against fixed answers. The cases share one set of credentials, region,
 * service and time, so that only the query or the session token differs and the expected
 * signatures stay constant.
 */
import { expect, test } from 'vitest'
import { signAwsRequestV4 } from './aws-signature.ts'

const EXAMPLE = {
  host: 'example.amazonaws.com',
  region: 'us-east-1',
  service: 'service',
  credentials: { accessKeyId: 'AKIDEXAMPLE', secretAccessKey: 'wJalrXUtnFEMI/K7MDENG+bPxRfiCYEXAMPLEKEY' },
  time: Date.parse('2015-08-30T12:36:00Z'),
}

// The second query lists Param2 before Param1, so its signature matches only if the signer sorts
// the parameters itself.
test.each<[Record<string, string>, string]>([
  [{}, '5fa00fa31553b73ebf1942676e86291e8372ff2a2260956d9b8aae1d763fbf31'],
  [{ Param2: 'value2', Param1: 'value1' }, 'b97d918cfa904a5beff61c982a1b6f458b799221646efd99d3219ec94cdf2500'],
])('the signature of %j matches the examples published by AWS', (query, signature) => {
  expect(signAwsRequestV4({ ...EXAMPLE, query }).headers).toEqual({
    'X-Amz-Date': '20150830T123600Z',
    Authorization: `AWS4-HMAC-SHA256 Credential=AKIDEXAMPLE/20150830/us-east-1/service/aws4_request, SignedHeaders=host;x-amz-date, Signature=${signature}`,
  })
})

test('a session token is sent and signed, and the query is encoded strictly', () => {
  const credentials = { ...EXAMPLE.credentials, sessionToken: 'token' }
  const { url, headers } = signAwsRequestV4({ ...EXAMPLE, credentials, query: { a: 'a b/ü~*' } })
  // The asterisk must become %2A, which encodeURIComponent alone would leave as it is, while the
  // tilde stays unescaped.
  expect(url).toBe('https://example.amazonaws.com/?a=a%20b%2F%C3%BC~%2A')
  expect(headers['X-Amz-Security-Token']).toBe('token')
  expect(headers['Authorization']).toContain('SignedHeaders=host;x-amz-date;x-amz-security-token,')
})
