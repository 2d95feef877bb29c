/*
 * Builds an invite link and parses it back, then checks the reason given for each kind of broken
 * link. The cases follow the order of the parser's checks, from the URL itself to the length of
 * the key.
 */
import { expect, test } from 'vitest'
import { buildShareInviteUrl, parseShareInviteUrl } from './share-invite.ts'

const sessionId = '0192A0C0-0000-7000-8000-00000000000a'
const hostUserId = '0192a0c0-0000-7000-8000-00000000000b'
const shareKey = new Uint8Array(32).fill(7)
const key = Buffer.from(shareKey).toString('base64url')

test('an invite link can be parsed', () => {
  // The trailing slashes are removed and the host id is put in lower case, whereas the session id
  // keeps its capitals.
  const link = buildShareInviteUrl('https://example.org/base//', sessionId, shareKey, hostUserId.toUpperCase())
  expect(link).toBe(`https://example.org/base/share/${sessionId}#${key}.${hostUserId}`)
  const invite = { publicUrl: 'https://example.org/base', sessionId, shareKey, hostUserId }
  expect(parseShareInviteUrl(link)).toEqual(invite)
  // Spaces, a line break and a slash before the `#` may get in when a link is copied.
  expect(parseShareInviteUrl(` ${link.replace('#', '/#')}\n`)).toEqual(invite)
})

// `/shares/` must not pass for `/share/`, and `%E0%A4%A` is an incomplete escape that cannot be
// decoded. In `#=.1` both halves are wrong, but the host is checked first. Cutting the key from 43
// to 42 characters still decodes, to 31 bytes.
test.each([
  ['example.org', 'not a URL'],
  [`https://example.org/shares/${sessionId}#${key}.${hostUserId}`, 'no /share/<sessionId> path'],
  [`https://example.org/share/%E0%A4%A#${key}.${hostUserId}`, 'bad session id'],
  [`https://example.org/share/1#${key}.${hostUserId}`, 'bad session id'],
  [`https://example.org/share/${sessionId}`, 'missing key'],
  [`https://example.org/share/${sessionId}#${key}`, 'missing host'],
  [`https://example.org/share/${sessionId}#=.1`, 'bad host id'],
  [`https://example.org/share/${sessionId}#${key}=.${hostUserId}`, 'key is not base64url'],
  [`https://example.org/share/${sessionId}#${key.slice(0, 42)}.${hostUserId}`, 'key has the wrong length'],
])('%s is refused: %s', (link, reason) => {
  expect(() => parseShareInviteUrl(link)).toThrow(
    expect.objectContaining({ code: 'CRYPTO_BAD_INVITE', message: `Invalid share link: ${reason}` }),
  )
})
