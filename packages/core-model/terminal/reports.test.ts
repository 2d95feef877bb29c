/*
 * Tests which escape sequences count as terminal reports, and how a folder is read from a reported
 * URL or path.
 */
import { expect, test } from 'vitest'
import { isTerminalReport, parseCwd } from './reports.ts'

test.each([
  '[12;40R',
  '[?1;2c',
  '[>0;276;0c',
  '[0n',
  '[?2004;1$y',
  '[I',
  '[<0;10;5M',
  ']11;rgb:0/0/0\x07',
  'P1$r0m\x1b\\',
])('ESC %j is a report', (rest) => expect(isTerminalReport(`\x1b${rest}`)).toBe(true))

// Pasted text stays typed although it contains `1;2R`, because a CSI pattern must match up to the
// end.
test.each(['c', '\x1b', '\x1b[A', '\x1bOR', '\x1b[3~', '\x1bP', '\x1b]', '\x1b[200~1;2R\x1b[201~'])(
  '%j is typed',
  (text) => expect(isTerminalReport(text)).toBe(false),
)

test.each([
  ['file://web/srv/my%20app', '/srv/my app'],
  ['file:///srv/100%', '/srv/100%'],
  ['/bare', '/bare'],
])('the folder of %s', (report, folder) => expect(parseCwd(report)).toBe(folder))
