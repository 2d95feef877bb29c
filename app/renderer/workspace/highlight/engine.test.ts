/*
 * Tests the highlighter on plain strings, without a terminal. An expected result is the line
 * itself with its spans marked; the first table strips those marks to get the input, highlights it
 * and compares the marked output with the original. The clock is injected, so time limits are
 * either out of play or stepped by hand.
 */
import { expect, test } from 'vitest'
import { contrastRatio } from '#core-model/appearance/colours'
import { SMART_HIGHLIGHT_SETS } from '#core-model/settings/settings-records'
import { THEME_DEFINITIONS } from '../theme-definitions.ts'
import type { HighlightConfig } from './config.ts'
import { compileHighlighter, highlightLines } from './engine.ts'
import { roleColors } from './roles.ts'
import { HIGHLIGHT_SAMPLES, themeSample } from './samples.ts'

const SMART: HighlightConfig = { smart: true, off: [], rules: [] }
const red = (regex: string) => ({ regex, color: '#f00' })

/** The line with each span written as ‹role text›. */
function marked(text: string, config: Partial<HighlightConfig> = {}): string {
  const lines = text.split('\n')
  const highlighter = compileHighlighter({ ...SMART, ...config }, () => 0)
  // All lines are highlighted again for each one, so that the diff state from earlier lines
  // carries over. Spans are inserted from last to first, which keeps the offsets of the remaining
  // ones valid.
  const mark = (line: string, at: number) =>
    highlightLines(highlighter, lines)[at]!.reduceRight((rest, { start, end, ...look }) => {
      // Without `start` and `end`, a span has one value left: its role or its colour.
      return `${rest.slice(0, start)}‹${Object.values(look).join()} ${rest.slice(start, end)}›${rest.slice(end)}`
    }, line)
  return lines.map(mark).join('\n')
}

/**
 * Marks each permission bit on its own: `r-x` becomes `‹permRead r›‹dim -›‹permExec x›`.
 */
const perms = (text: string) =>
  text.replace(/./g, (bit) => `‹${{ r: 'permRead', w: 'permWrite', x: 'permExec' }[bit] ?? 'dim'} ${bit}›`)
const COLUMNS = '‹dim 2› ‹owner root› ‹owner adm› ‹number 4096› ‹dim Apr 15 19:36›'

// Stripping removes the role and one space, so a second space after a role belongs to the text, as
// in `‹string  /login`.
test.each([
  `‹dir d›${perms('rwxr-xr-x')}‹dim +› ${COLUMNS} ‹dir nginx›`,
  `${perms('-rw-r--r--')} ${COLUMNS} FAILED`,
  `${perms('-rwxr--r--')} ${COLUMNS} ‹exec FAILED›`,
  `‹symlink l›${perms('rwxrwxrwx')} ${COLUMNS} ‹symlink bin› ‹dim ->› ‹strong /usr/bin›`,
  '‹strong --- a/app.conf›\n‹hunk @@ -1 +1 @@› main\n‹removed --- a/x›\n\\ end\n‹hunk @@ -4,2 +4,2 @@›\n‹added +c›\nx\n+d',
  '‹string "›‹strong POST›‹string  /login HTTP/1.1"› ‹error 503› 0',
  '(‹link https://example.com/a›). ‹link https://me@example.com/b_(c)› ‹link ops@example.com›',
  '‹address 10.0.0.5:22› ‹address 10.0.0.0/8› version 1.2.3.4 10.0.0.256 1.2.3.4.5',
  '‹address fe80::1%eth0› :: ab::cd ‹address ab::c1› ‹address 00:15:5d:0a:1b:2c›',
  '‹dim 9fceb02d› deadbeef 12345678 9FCEB02D ‹dim 0x7ffe›',
  '‹dim 19:36:01› 19:36 ‹dim Apr 15  2023› ‹dim 2026-10-07T19:36:01Z› [‹dim 07/Oct/2026:19:36:01 +0200›]',
  'ERRORS ‹error ERR›: [‹error error›] an error ‹key level›=‹warn warn› failed.txt ‹error Timed out›',
  '‹key Active›: ‹ok active (running)›',
  '  ‹key "name"›: ‹string "web-01"›, ‹key "up"›: ‹number true›',
  '‹ok enabled›: true',
  '/foo ‹strong /etc› ‹dir /var/log/› ‹strong /usr/bin›. C:/Users/x ‹strong ~/app.conf,›',
  '‹number 3.4G› used, ‹number 85%› of ‹number 10 MB› in 5 ms  ‹number 1,024›',
  ' ‹number 2209› root  ‹number 20›  ‹number -5› ‹number 9983500›  ‹number 9448› ‹number 1.4g› R  ‹number 0.4›  0:00.76 node',
  `don't echo ‹string "to ›‹address 10.0.0.5›‹string "›`,
  '  ‹flag -v›, ‹flag --verbose›   ‹key TERM›=xterm a==b',
])('%s', (expected) => expect(marked(expected.replace(/‹\w+ |›/g, ''))).toBe(expected))

test.each(SMART_HIGHLIGHT_SETS)('the rule set %s colours its sample without the others', (id) => {
  const sample = HIGHLIGHT_SAMPLES[id].join('\n')
  expect(marked(sample, { off: SMART_HIGHLIGHT_SETS.filter((other) => other !== id) })).not.toBe(sample)
  expect(marked(sample, { off: [...SMART_HIGHLIGHT_SETS] })).toBe(sample)
})

// In the first case `err` claims 0 to 3, so the overlapping `error` gets nothing and `OR` stays
// plain. In the last, 63 invalid rules and `aaa` make 64; the limit is applied before rules are
// validated, so `error` is cut off.
test.each<[string, HighlightConfig['rules'], string]>([
  ['come first, in any case', [red('err'), { regex: 'error', color: '#00f' }], '‹#ff0000 ERR›OR aaa'],
  ['may match nothing', [red('a*')], 'ERROR ‹#ff0000 aaa›'],
  ['are left out when unusable', [red('('), red(''), { regex: 'a', color: 'red' }], 'ERROR aaa'],
  ['are left out when they would explode', [red('(a+)+$')], 'ERROR aaa'],
  ['count up to 64', [...Array.from({ length: 63 }, () => red('(')), red('aaa'), red('error')], 'ERROR ‹#ff0000 aaa›'],
])('keyword rules %s', (_, rules, expected) => expect(marked('ERROR aaa', { smart: false, rules })).toBe(expected))

test('the length and time for a line are limited, and a rule that is too slow is not used again', () => {
  // Each reading of the clock advances it by `step`, so with 0 no time passes.
  let [time, step] = [0, 0]
  const highlighter = compileHighlighter({ ...SMART, rules: [red('disk')] }, () => (time += step))
  const count = (text: string) => highlighter.line(text).length
  expect([count('ERROR disk'.padEnd(2000)), count('ERROR disk'.padEnd(2001))]).toEqual([2, 0])
  step = 41
  // With 41 per reading, the keyword rule seems to take 41 ms, over its limit of 40, and is
  // deleted after its match has been claimed. The line's budget of 8 ms is then spent too, so no
  // rule set runs and one span remains.
  expect(count('ERROR disk')).toBe(1)
  step = 0
  // Time stands still again, yet `disk` stays uncoloured: the removal outlasts the line that
  // caused it.
  expect(highlighter.line('ERROR disk')).toEqual([{ start: 0, end: 5, role: 'error' }])
})

test('every role and every sample has enough contrast in every theme', () => {
  for (const { id, theme } of THEME_DEFINITIONS) {
    const sample = themeSample(theme, { highlight: SMART, boldIsBright: false, minContrast: 3 }).flat()
    // The ratio that is requested, 3, is also the one measured, against the theme's own
    // background.
    for (const colour of [...Object.values(roleColors(theme, 3)), ...sample.map(({ color }) => color!)])
      expect(contrastRatio(colour, theme.background), `${id} ${colour}`).toBeGreaterThanOrEqual(3)
  }
})
