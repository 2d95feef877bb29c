import { expect, test } from 'vitest'
import { redact, redactSecretsInText, sanitizeLogAttrs, sanitizeLogText } from './redaction.ts'

const HEX = '0123456789abcdef'.repeat(3)

test.each([
  ['-----BEGIN OPENSSH PRIVATE KEY-----\nabc\n-----END OPENSSH PRIVATE KEY-----\nrest', '[REDACTED private key]\nrest'],
  ['cut: -----BEGIN PRIVATE KEY-----\nabc', 'cut: [REDACTED private key]'],
  ['sent basic dXNlcjpwYXNz', 'sent basic [REDACTED]'],
  ['Authorization: Bearer abc.def-123', 'Authorization: [REDACTED] [REDACTED]'],
  ['id-eyJhbGciOiJI.eyJzdWIiOiIx.c2ln, next', 'id-[REDACTED], next'],
  ['eyJhbGciOiJI.short.c2ln', 'eyJhbGciOiJI.short.c2ln'],
  ['with ghp_0123456789abcdef and risk-0123456789abcdef', 'with [REDACTED] and risk-0123456789abcdef'],
  ['1https://me:hunt@r2@host.example/a:b@c', '1https://me:[REDACTED]@host.example/a:b@c'],
  ['{"password": "two \\"words\\" more", "pinned": 1}', '{"password": [REDACTED], "pinned": 1}'],
  ["PIN='1 2', api key = x;compass: north", 'PIN=[REDACTED], api key = [REDACTED];compass: north'],
  ['DB_PASSWORD=a[b MYSQL_PWD=x my_api-keys: y', 'DB_PASSWORD=[REDACTED] MYSQL_PWD=x my_api-keys: [REDACTED]'],
  ['DB_PASSWORD=[REDACTED]', 'DB_PASSWORD=[REDACTED]'],
  [`+${HEX}== ${'a'.repeat(48)}`, `+[REDACTED] ${'a'.repeat(48)}`],
])('%j is logged as %j', (text, masked) => expect(redactSecretsInText(text)).toBe(masked))

test('a text is redacted before it is truncated, and never split inside a character', () => {
  expect(sanitizeLogText(`${'-'.repeat(390)} token=${'x'.repeat(900)}`)).toBe(
    `${'-'.repeat(390)} token=[RE… [7 more characters]`,
  )
  expect(sanitizeLogText(`${'-'.repeat(399)}😀!`)).toBe(`${'-'.repeat(399)}… [3 more characters]`)
})

test('`redact` removes the values of secret keys, and keeps everything else', () => {
  const host = { vault_kek: 1, bypass: [1], PIN: 2, 'Set-Cookie': 'a', port: 22 }
  const attrs: Record<string, unknown> = { host, bytes: new Uint8Array(32) }
  attrs['self'] = attrs
  attrs['map'] = new Map<unknown, unknown>([[1, 'one']])
  attrs['error'] = Object.assign(new Error('gone'), { code: 'NOT_FOUND', token: 'x' })
  const mark = '[REDACTED]'
  const copy = redact(attrs)
  expect(copy).toMatchObject({
    host: { vault_kek: mark, bypass: mark, PIN: mark, 'Set-Cookie': mark, port: 22 },
    bytes: '[32 bytes]',
    map: { 1: 'one' },
    error: { name: 'Error', message: 'gone', code: 'NOT_FOUND', token: mark },
  })
  expect(copy).toHaveProperty('self', copy)
})

test('sanitized attributes are limited in size, and have no terminal content', () => {
  const deep = { a: { a: { a: { a: { a: { a: 1 } } } } } }
  const list = Array.from({ length: 60 }, (_, index) => index)
  const run = () => {}
  expect(sanitizeLogAttrs({ deep, list, run, runs: [run], command: 'reboot', Lines: ['a'], note: 'pin=1234' })).toEqual(
    {
      deep: { a: { a: { a: { a: { a: '[…]' } } } } },
      list: [...list.slice(0, 50), '[10 more]'],
      runs: [null],
      command: '[6 characters]',
      Lines: '[omitted]',
      note: 'pin=[REDACTED]',
    },
  )
})

test.each(['a', '-eyJ', 'token'])('a long repetition of %j takes linear time', (piece) => {
  const text = piece.repeat(400_000 / piece.length)
  expect(redactSecretsInText(text)).toBe(text)
})

test('a property with any name is kept', () => {
  const text = '{"__proto__":{"port":22}}'
  expect(JSON.stringify(sanitizeLogAttrs(JSON.parse(text)))).toBe(text)
})
