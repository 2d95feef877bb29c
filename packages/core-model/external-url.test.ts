/*
 * Checks that the host displayed for a link is the one a browser would contact, whatever the text
 * before or around it suggests.
 */
import { expect, test } from 'vitest'
import { readableLink } from './external-url.ts'

// In the `%FF` row one invalid byte keeps its whole run of escapes, even the valid letter.
test.each([
  ['https://github.com@evil.example:8443/x', 'evil.example:8443', 'https://github.com@evil.example:8443/x'],
  ['https://\u0430\u0440\u0440\u04cf\u0435.com/', 'xn--80ak6aa92e.com', 'https://xn--80ak6aa92e.com/'],
  ['https://github.com\\@evil.example', 'github.com', 'https://github.com/@evil.example'],
  ['https://\u202e@tfel.example/moc.buhtig', 'tfel.example', 'https://\u202e@tfel.example/moc.buhtig'],
  ['https://例え.jp/地図?q=%E3%81%82%FF', '例え.jp', 'https://例え.jp/地図?q=%E3%81%82%FF'],
  ['http://2130706433/x', '127.0.0.1', 'http://127.0.0.1/x'],
  ['mailto:ada@web.example', '', 'mailto:ada@web.example'],
])('%s leads to "%s"', (raw, host, link) => expect(readableLink(raw)).toEqual({ host, link }))
