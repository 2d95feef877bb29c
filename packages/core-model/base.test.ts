import { expect, test } from 'vitest'
import { HostAddress } from './base.ts'
import { internalError } from './errors.ts'
import { isId, newId } from './ids.ts'

test.each([
  [' host.example ', 'host.example'],
  [' [2001:db8::1] ', '2001:db8::1'],
  ['fe80::1%eth0', 'fe80::1%eth0'],
  ['münchen.example', 'münchen.example'],
  ['a_b.example.', 'a_b.example.'],
  ['255.255.255.255', '255.255.255.255'],
  ['[host.example]', null],
  ['[10.0.0.1]', null],
  ['host:22', null],
  ['me@host', null],
  ['a b', null],
  ['-a.example', null],
  ['a..b', null],
  ['01.2.3.4', null],
  ['10.0.0.256', null],
  ['123', null],
  ['', null],
  ['   ', null],
  // Invisible characters make the name look like another one.
  ['evil\u202emoc.example', null],
  ['host\u200b.example', null],
])('address %j is read as %j', (text, address) => {
  const parsed = HostAddress.safeParse(text)
  expect(parsed.success ? parsed.data : null).toBe(address)
})

test('the length limit of non-ASCII names applies to their encoded form', () => {
  for (const length of [60, 300_000]) expect(HostAddress.safeParse(`${'ü'.repeat(length)}.example`).success).toBe(false)
})

test('ids sort in the order of their creation, even if the clock is set back', () => {
  const clock = Date.now
  const first = newId()
  Date.now = () => clock() - 5000
  try {
    const ids = [first, ...Array.from({ length: 1000 }, newId)]
    expect(ids.every(isId)).toBe(true)
    expect(ids.toSorted()).toEqual(ids)
    expect(new Set(ids).size).toBe(ids.length)
  } finally {
    Date.now = clock
  }
})

test('an error keeps details that are null, and omits undefined ones', () => {
  expect(JSON.stringify(internalError('NOT_FOUND'))).toBe('{"code":"NOT_FOUND","message":"NOT_FOUND"}')
  expect(internalError('NOT_FOUND', 'Gone', null).toJSON()).toEqual({
    code: 'NOT_FOUND',
    message: 'Gone',
    details: null,
  })
})
