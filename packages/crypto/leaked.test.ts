/*
 * Runs the password check against a local HTTP server, so that real requests are made without
 * leaving the machine. Each test sets the shared `answer` or `status` before it calls the check,
 * and `requests` collects what the server received. Tests therefore depend on their order.
 */
import { createServer, type IncomingMessage } from 'node:http'
import { afterAll, expect, test } from 'vitest'
import { checkPasswordLeaked, splitSha1 } from './leaked.ts'

const requests: IncomingMessage[] = []
let answer = ''
let status = 200
const server = createServer((request, response) => {
  requests.push(request)
  response.writeHead(status).end(answer)
})
await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
afterAll(() => server.close())
const address = server.address()
const port = typeof address === 'object' && address ? address.port : 0
const rangeUrl = `http://127.0.0.1:${port}/range/`

// The SHA-1 hash of "password".
const [prefix, suffix] = ['5BAA6', '1E4C9B93F3F0682250B6CF8331B7EE68FD8']

// A count of 0 is padding and does not make a password leaked. Lower case, CRLF and trailing
// spaces are accepted, but in the last answer each line has an extra "x" at one end, so the
// pattern for whole lines matches neither.
test.each([
  ['', { status: 'clean' }],
  [`${suffix}:0`, { status: 'clean' }],
  [`0018A45C4D1DEF81644B54AB7F969B88D65:1\r\n${suffix.toLowerCase()}:12 \r\n`, { status: 'leaked', count: 12 }],
  [`x${suffix}:12\n${suffix}:12x`, { status: 'clean' }],
])('the answer %j means %j', async (text, result) => {
  answer = text
  expect(await checkPasswordLeaked('password', { enabled: true, fetch, rangeUrl })).toEqual(result)
  const request = requests.at(-1)
  expect(request?.url).toBe(`/range/${prefix}`)
  expect(request?.headers['add-padding']).toBe('true')
})

test('nothing is sent unless the check is turned on, and errors are not thrown', async () => {
  const before = requests.length
  expect(await checkPasswordLeaked('password', { fetch, rangeUrl })).toEqual({ status: 'disabled' })
  expect(requests).toHaveLength(before)

  // Stays at 404 afterwards, so a later test that needs a successful answer must set it back.
  status = 404
  const options = { enabled: true, fetch, rangeUrl }
  expect(await checkPasswordLeaked('password', options)).toEqual({ status: 'unavailable', error: 'HTTP 404' })
  const refusing = () => Promise.reject(new Error('refused'))
  expect(await checkPasswordLeaked('password', { ...options, fetch: refusing })).toEqual({
    status: 'unavailable',
    error: 'refused',
  })
  expect(() => splitSha1('a'.repeat(39))).toThrow('expected a 40-char SHA-1 hex string')
})
