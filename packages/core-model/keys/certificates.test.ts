import { expect, test } from 'vitest'
import {
  type CertSignFields,
  isAddressOrCidr,
  isStepCaUrl,
  normalizeRootFingerprint,
  randomCertSerial,
  validateCertSign,
} from './certificates.ts'

const user: CertSignFields = {
  certType: 'user',
  principals: ['ops'],
  validitySec: 3600,
  maxValiditySec: 86_400,
  keyId: 'ops laptop',
  forceCommand: '',
  sourceAddress: '10.0.0.0/8,192.168.1.7',
  extensions: ['permit-pty'],
}

test.each<[Partial<CertSignFields>, string[]]>([
  [{}, []],
  [{ principals: Array<string>(256).fill('a'.repeat(255)), keyId: 'é'.repeat(128) }, []],
  [{ certType: 'host', sourceAddress: '', extensions: [] }, []],
  [{ principals: [] }, ['principals']],
  [{ principals: Array<string>(257).fill('a') }, ['principals']],
  [{ principals: ['ops', '€'.repeat(86)] }, ['principals']],
  [{ principals: ['ops,root'] }, ['principals']],
  [{ validitySec: 59 }, ['validity']],
  [{ validitySec: NaN }, ['validity']],
  [{ validitySec: 86_401 }, ['validity']],
  [{ validitySec: 367 * 86_400, maxValiditySec: Infinity }, ['validity']],
  [{ keyId: 'a\u200fb' }, ['keyId']],
  [{ forceCommand: 'a\nb', sourceAddress: '10.0.0.1, 10.0.0.2' }, ['forceCommand', 'sourceAddress']],
  [{ sourceAddress: Array(65).fill('10.0.0.1').join(',') }, ['sourceAddress']],
  [{ extensions: ['permit-everything'] }, ['extensions']],
  [{ certType: 'host', forceCommand: 'a' }, ['forceCommand', 'sourceAddress', 'extensions']],
])('with %o, wrong are %j', (fields, wrong) => {
  expect(Object.keys(validateCertSign({ ...user, ...fields }))).toEqual(wrong)
})

test.each([
  ['10.0.0.0/8', true],
  ['10.0.0.1/8', false],
  ['10.0.0.1/32', true],
  ['0.0.0.0/0', true],
  ['10.0.0.0/33', false],
  ['10.0.0.0/8/8', false],
  ['10.0.0.0/', false],
  // Some systems parse a leading zero as octal, which would allow 8.0.0.1.
  ['010.0.0.1', false],
  ['::ffff:192.0.2.1', true],
  ['2001:db8::/32', true],
  ['2001:db8::1/32', false],
  ['2001:db8::8000/113', true],
  ['2001:db8::8000/112', false],
  ['::/0', true],
  ['1:2:3:4:5:6:7:8/128', true],
  ['::/129', false],
  ['[::1]', false],
  ['fe80::1%eth0', false],
  ['host.example', false],
])('%s is an address or a range: %s', (item, isOne) => expect(isAddressOrCidr(item)).toBe(isOne))

test('a serial number is never 0', () => {
  const draws = [new Uint8Array(8), new Uint8Array(8).fill(255), new Uint8Array(7)]
  const randomBytes = () => draws.shift()!
  expect(randomCertSerial(randomBytes)).toBe('18446744073709551615')
  expect(() => randomCertSerial(randomBytes)).toThrow('wrong number of bytes')
})

test.each([
  ['https://ca.example:9000/acme', true],
  ['http://localhost:9000', true],
  ['http://127.0.0.2', false],
  ['https://me@ca.example', false],
  ['https://ca.example/?', false],
  ['ca.example', false],
])('%s is the address of a step-ca server: %s', (url, isOne) => expect(isStepCaUrl(url)).toBe(isOne))

test('a root fingerprint is accepted with or without colons', () => {
  expect(normalizeRootFingerprint(` ${Array(32).fill('AB').join(':')}\n`)).toBe('ab'.repeat(32))
  expect(normalizeRootFingerprint('a'.repeat(63))).toBeNull()
})
