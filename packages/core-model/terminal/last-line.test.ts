/*
 * Checks which last lines count as a request for hidden input, and how such a line is cut out of
 * raw output. `asksForPassword` is the stricter of the two checks, as it also needs a colon at the
 * end.
 */
import { expect, test } from 'vitest'
import { asksForPassword, isSecretPromptLine, lastLine } from './last-line.ts'

test.each([
  'Password for root@db: ',
  'Enter PIN: ***',
  'Passphrase for key >',
  "sudo: user's passwords?",
  'Введите пароль:',
  'パスワード：',
  '密碼:•• ',
  `${'.'.repeat(5000)} password:`,
])('%j asks for a secret', (line) => expect(isSecretPromptLine(line)).toBe(true))

// "PING" and "secretary" merely contain the letters of a prompt word. In "Password: ** x", the
// mask is not at the end, so it stays.
test.each(['change your password $ ', 'PING db: ', 'secretary:', 'Password: ** x', 'user: password', '***', ': ', ''])(
  '%j does not',
  (line) => expect(isSecretPromptLine(line)).toBe(false),
)

test.each([
  ['[sudo] Passwort für ann: ', true],
  ['パスワード：', true],
  ['[sudo] ann jelszava: ', true],
  ['[sudo] parola pentru ann: ', true],
  ['Verification code: ', true],
  ['C:\\passwords>', false],
  ['password: hunter2', false],
])('%j is answered with a password: %s', (line, expected) => expect(asksForPassword(line)).toBe(expected))

// One trailing carriage return is dropped before the cut at the last one, or "Password:\r" would
// give an empty line.
test.each([
  ['Password:\r\nSorry, wrong password\r\nPassword: ', 'Password: '],
  ['50%\r100%\rPassword:\r', 'Password:'],
  ['$ \x1b[1mPassword:\x1b(B\x1b[m\x1b]0;title\x07\x1bPq\nx\x1b\\\x1b=', '$ Password:'],
  ['\x1b]P0222222\x1b]P1803232\x1b[0mPassword: ', 'Password: '],
  ['Password:\x1b]0;no end', 'Password:'],
])('%j ends in the line %j', (text, line) => expect(lastLine(text)).toBe(line))
