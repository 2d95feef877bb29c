/*
 * Pins down which wordings count as a request for the account password, and that echo rules them
 * out.
 */
import { expect, test } from 'vitest'
import { isAccountPasswordPrompt } from './password-prompt.ts'

test.each([
  ['Password: ', true],
  ['  PASSWORD ', true],
  ['password for ann:', true],
  ["ann@host's password:", true],
  ["pin's password:", true],
  ['(ann@host) Password:', true],
  ['[sudo] password for ann:', true],
  ['OTP password:', false],
  ['New password:', false],
  ['one-time password:', false],
  ['Enter your password:', false],
  ['Password or code:', false],
  ['Password?', false],
  ['Verification code:', false],
  ['Mot de passe\u00a0: ', true],
  ['(ann@host) Passwort: ', true],
  ['密码：', true],
  ['Neues Passwort:', false],
])('%j asks for the account password: %s', (prompt, expected) => {
  expect(isAccountPasswordPrompt(prompt, false)).toBe(expected)
  // An echoed prompt is refused before its text is looked at, so even the rows that expect true
  // give false here.
  expect(isAccountPasswordPrompt(prompt, true)).toBe(false)
})
