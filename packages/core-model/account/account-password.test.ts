import { expect, test } from 'vitest'
import { assertNewPassword } from './account-password.ts'

test('a new password has at least eight characters', () => {
  expect(() => assertNewPassword('1234567')).toThrow(
    expect.objectContaining({ code: 'PASSWORD_TOO_SHORT', details: { minLength: 8 } }),
  )
  assertNewPassword('12345678')
})
