/*
 * Pins the edges of the certificate status at a fixed time of 1000, and the cleaning of labels for
 * file names.
 */
import { expect, test } from 'vitest'
import { CERT_EXPIRY_WARNING_MS as WEEK, certStatus, keyFileBaseName } from './key-facts.ts'

// The end itself counts as expired, the warning includes its last millisecond, and 0 stays valid.
test.each([
  [0, 'valid'],
  [1000, 'expired'],
  [1001, 'expiring'],
  [1000 + WEEK, 'expiring'],
  [1001 + WEEK, 'valid'],
])('at 1000 a certificate that ends at %i is %s', (validBefore, status) => {
  expect(certStatus(validBefore, 1000)).toBe(status)
})

test('a label never becomes a hidden file or a path', () => {
  // The first label becomes `..my_key_work_` before its leading dots go; `???` shrinks to `_`,
  // then to nothing, and falls back to `key`.
  expect(['..my key (work)', '../../etc/passwd', '???'].map(keyFileBaseName)).toEqual([
    'my_key_work_',
    'etc_passwd',
    'key',
  ])
})
