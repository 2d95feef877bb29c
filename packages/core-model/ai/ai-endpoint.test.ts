/*
 * Checks how a typed AI address becomes a stored base URL, a connection address and an API root,
 * and when a provider may be used. The same `provider` is valid by itself, so a case that
 * overrides some of its fields shows the effect of just those. Policies are passed as plain
 * objects, and no test makes a request.
 */
import { expect, test } from 'vitest'
import {
  aiApiRoot,
  aiAvailability,
  aiProviderProblem,
  aiReachHint,
  connectBaseUrl,
  isListenAddress,
  isPrivateHost,
  normalizeAiBaseUrl,
  sameAiAddress,
} from './ai-endpoint.ts'

// For `API.example/v1/messages?a#b`, the missing scheme becomes https because the host is not
// private, the parser lowercases the host, the endpoint name is cut off, and the remaining `/v1`
// is dropped. Other paths such as `/proxy/v2` stay. Text with credentials is only trimmed, so that
// the later check can still report them.
test.each([
  ['localhost:8080', 'http://localhost:8080'],
  ['192.168.1.20:8000/v1/', 'http://192.168.1.20:8000'],
  ['0.0.0.0:1234/v1/chat/completions', 'http://0.0.0.0:1234'],
  ['API.example/v1/messages?a#b', 'https://api.example'],
  ['https://api.example/proxy/v2/', 'https://api.example/proxy/v2'],
  [' http://me:pw@api.example/v1 ', 'http://me:pw@api.example/v1'],
  ['not a url', 'not a url'],
  [' ', ''],
])('%j is stored as %j', (typed, stored) => expect(normalizeAiBaseUrl(typed)).toBe(stored))

// Only the host of a listen address is replaced; port and path survive. `/v1` is appended unless
// the path already has a version segment, and `/v1beta` counts as one.
test.each([
  ['0.0.0.0:1234', 'http://127.0.0.1:1234', 'http://127.0.0.1:1234/v1'],
  ['http://[::]:8080/proxy/', 'http://127.0.0.1:8080/proxy', 'http://127.0.0.1:8080/proxy/v1'],
  ['https://api.example/v1beta', 'https://api.example/v1beta', 'https://api.example/v1beta'],
])('%j is reached at %j', (stored, address, root) => {
  expect([connectBaseUrl(stored), aiApiRoot(stored)]).toEqual([address, root])
})

test('http without encryption is allowed only to private hosts', () => {
  // The order matters: the first nine are private, the rest are not. Several of the others sit
  // just outside a range, such as 172.15 and 172.32 around 172.16 to 172.31, or have a byte above
  // 255.
  const hosts =
    'a.local 10.1.2.3 172.16.0.1 172.31.255.255 100.64.0.1 169.254.1.1 [fd00::1] [fe80::1] [::1] 172.15.0.1 172.32.0.1 100.128.0.1 0.0.0.0 10.0.0.256 [fec0::1] [2001:db8::1] [::ffff:10.0.0.1] local'
  expect(hosts.split(' ').filter(isPrivateHost)).toEqual(hosts.split(' ').slice(0, 9))
})

test('an address that servers only listen on is recognized', () => {
  const hosts = '0.0.0.0 0 :: [0:0:0:0:0:0:0:0] ::FFFF:0.0.0.0 ::1 0.example'.split(' ')
  expect(hosts.filter(isListenAddress)).toEqual(hosts.slice(0, 5))
})

const provider = { kind: 'openai' as const, baseUrl: 'https://api.example', model: 'm' }

// The kind `server` returns before the empty URL and model are looked at. For other kinds the
// model is checked last, so a URL problem hides a missing model.
test.each([
  [{ kind: 'server' as const, baseUrl: '', model: '' }, null],
  [{ baseUrl: ' ' }, 'missing-url'],
  [{ baseUrl: 'ftp://api.example' }, 'invalid-url'],
  [{ baseUrl: 'https://me:pw@api.example' }, 'credentials-in-url'],
  [{ baseUrl: 'http://api.example' }, 'insecure-url'],
  [{ baseUrl: 'http://192.168.1.20' }, null],
  [{ model: ' ' }, 'model'],
])('the provider %j has the problem %s', (changes, problem) => {
  expect(aiProviderProblem({ ...provider, ...changes })).toBe(problem)
})

test("a team's policy can turn AI off, or limit its providers", () => {
  const settings = { aiEnabled: true, 'ai.provider': provider }
  const set = (value: string | string[]) => ({ value, teams: ['t'] })
  const approved = { key: 'ai.mode' as const, locked: set('approved') }
  const list = (origin: string) => ({ key: 'ai.approvedProviders' as const, locked: set([origin]) })

  expect(aiAvailability(settings)).toEqual({ state: 'ready', problem: null })
  expect(aiAvailability({ ...settings, aiEnabled: false })).toEqual({ state: 'off', problem: null })
  expect(aiAvailability({ ...settings, 'ai.provider': null }).problem).toBe('no-provider')
  expect(aiAvailability(settings, { 'ai.mode': { key: 'ai.mode', default: set('off') } })).toEqual({
    state: 'off',
    problem: null,
    policy: { teams: ['t'] },
  })
  // The teams come from the `ai.mode` entry, not from the list of providers. A missing list
  // refuses just like one without the provider's origin.
  const refused = { state: 'needs-setup', problem: 'not-approved', policy: { teams: ['t'] } }
  expect(aiAvailability(settings, { 'ai.mode': approved })).toEqual(refused)
  const others = { 'ai.mode': approved, 'ai.approvedProviders': list('https://other.example') }
  expect(aiAvailability(settings, others)).toEqual(refused)
  const ours = { 'ai.mode': approved, 'ai.approvedProviders': list('https://api.example') }
  expect(aiAvailability(settings, ours).state).toBe('ready')
})

test('a redirect to another address is recognized, and refused connections get a hint', () => {
  // The parser lowercases the host and drops 443, the default port of https, and trailing slashes
  // are ignored.
  expect(sameAiAddress('https://a.example/v1/', 'https://A.example:443/v1')).toBe(true)
  expect(sameAiAddress('https://a.example/v1', 'https://a.example/v2')).toBe(false)
  expect(aiReachHint('0.0.0.0:1234', {})).toBe('loopback')
  expect(aiReachHint('localhost:1234', { wsl: true })).toBe('wsl-loopback')
  expect(aiReachHint('api.example', { wsl: true })).toBe(null)
})
