/*
 * Runs checkForUpdate against a fake fetch, with feeds signed by a key pair made for the run. The
 * signed helper builds an answer, and check passes it on with default options that a test can
 * override. The clock stands at NOW, and the state is built per call unless a test supplies its
 * own.
 */
import { generateKeyPairSync, sign } from 'node:crypto'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { errorText } from '#core-model/error-text'
import { UPDATE_FEED_DOMAIN } from '#crypto/labels'
import { temporaryFolder } from '../../../test/system/folder.ts'
import { type UpdateCheckOptions, checkForUpdate, compareVersions } from './check.ts'
import { fileUpdateFeedState } from './feed-state.ts'

const keys = generateKeyPairSync('ed25519')
const NOW = '2030-01-02T00:00:00Z'
const FEED = {
  version: 'v1.2.0',
  url: 'https://example.com/get',
  issuedAt: '2030-01-01T01:00:00+01:00',
  expires: '2030-02-01T00:00:00Z',
}

/**
 * The signature covers the domain followed by the JSON text, while the payload carries the JSON
 * alone. With another domain the answer is well formed, but its signature does not verify.
 */
function signed(fields: object = {}, domain = UPDATE_FEED_DOMAIN) {
  const payload = JSON.stringify({ ...FEED, ...fields })
  return {
    payload: btoa(payload),
    signature: sign(null, Buffer.from(domain + payload), keys.privateKey).toString('base64'),
  }
}

/**
 * The last 32 bytes of the SPKI encoding are the raw Ed25519 key, the form that the check expects.
 */
const check = (answer: object, options: Partial<UpdateCheckOptions> = {}) =>
  checkForUpdate({
    enabled: true,
    feedUrl: 'HTTPS://example.com/feed',
    currentVersion: '1.2.0-beta.2',
    fetch: async () => (answer instanceof Response ? answer : Response.json(answer)),
    publicKey: keys.publicKey.export({ format: 'der', type: 'spki' }).subarray(-32).toString('base64'),
    state: fileUpdateFeedState(join(temporaryFolder(), 'feed.json')),
    now: () => Date.parse(NOW),
    errorText,
    ...options,
  })

test('a newer version is offered, the same one is not, and nothing is requested while checks are off', async () => {
  expect(await check(signed({ notes: 'Faster' }))).toMatchObject({
    status: 'available',
    latestVersion: '1.2.0',
    url: FEED.url,
    notes: 'Faster',
  })
  expect((await check(signed(), { currentVersion: '1.2.0' })).status).toBe('up-to-date')
  expect((await check(signed(), { enabled: false })).status).toBe('disabled')
})

const never: typeof fetch = (_url, options) =>
  new Promise((_, reject) => options?.signal?.addEventListener('abort', reject))

// The padded answer is over the limit of 400,000 bytes, so it is refused although its signature is
// good. 'AAAA' decodes to 3 bytes, too few for a key. A feed that expires exactly at NOW has
// already expired.
test.each<[string, object, Partial<UpdateCheckOptions>?]>([
  ['This build has no update signing key, so it cannot verify update feeds', signed(), { publicKey: '' }],
  ['The update feed must use https', signed(), { feedUrl: 'http://example.com/feed' }],
  ['Update feed returned HTTP 404', new Response('', { status: 404 })],
  ['Update feed is not signed', { ...signed(), version: '9.0.0' }],
  ['Update feed is not signed', new Response(' '.repeat(500_000) + JSON.stringify(signed()))],
  ['Update feed signature is invalid', signed({}, 'another domain\n')],
  ['Update feed signature is invalid', { ...signed(), payload: signed({ version: '9.0.0' }).payload }],
  ['Update feed signature is invalid', signed(), { publicKey: 'AAAA' }],
  ['Update feed is malformed', signed({ url: 'http://example.com/get' })],
  ['Update feed has expired', signed({ expires: NOW })],
  ['Update check timed out', signed(), { fetch: never, timeoutMs: 1 }],
])('%s', async (error, answer, options) => {
  expect(await check(answer, options)).toMatchObject({ status: 'error', error })
})

test('a feed that is older than an accepted one is refused, also after a restart', async () => {
  const path = join(temporaryFolder(), 'feed.json')
  const answers = []
  // The first and third dates are the same instant, written with different offsets; the second is
  // 1 ms earlier. An equal date passes, an older one does not. Each round builds a new state on
  // the same path, as a restart would.
  for (const issuedAt of [FEED.issuedAt, '2029-12-31T23:59:59.999Z', '2030-01-01T00:00:00Z'])
    answers.push((await check(signed({ issuedAt }), { state: fileUpdateFeedState(path) })).error)
  expect(answers).toEqual([undefined, 'Update feed is older than one this app already accepted', undefined])
})

// Leading zeros are dropped before comparing: beta.011 becomes beta.11, above beta.2, and
// 1.010.0-00 becomes 1.10.0-0, above 1.9.0.
test.each([
  ['1.0.0-beta.011', '1.0.0-beta.2', 1],
  ['v1.02.0+build.5', ' 1.2.0', 0],
  ['1.9.0', '1.010.0-00', -1],
  ['2.0.0', 'dev', 0],
])('comparing version %s with %s gives %i', (a, b, order) => {
  expect(compareVersions(a, b)).toBe(order)
})
