/*
 * Checks display components, some related ones from other folders and the text formats in a real
 * browser, which accessible names, visibility and computed styles need. Components are drawn with
 * `draw` and then found through `page` by role or text. Theme and language belong to the whole
 * page, so the tests that change them register a reset with `onTestFinished`, which runs even
 * after a failed expectation.
 */
import { describe, expect, onTestFinished, test } from 'vitest'
import { page } from 'vitest/browser'
import { APP_THEMES } from '#core-model/appearance/app-themes'
import { OS_CATALOG } from '#core-model/hosts/os-catalogue'
import { placeText } from '#core-model/hosts/route'
import { button, draw } from '../../../../test/window/kit.tsx'
import { applyLanguageChoice } from '../../i18n/i18n.ts'
import { applyAppTheme } from '../../theme/theme.ts'
import { formatBytes, formatEta, formatMtime, formatMtimeShort, formatRate } from '../../format/bytes.ts'
import { DetailPlaceholder } from '../screens/DetailPlaceholder.tsx'
import { exportFileStem, formatLogSize } from '../../format/logs.ts'
import { agoParts } from '../../format/host-display.ts'
import { HostGlyph } from './HostGlyph.tsx'
import { InheritedHint } from '../forms/InheritedHint.tsx'
import { ListRow } from '../screens/ListRow.tsx'
import { Notice } from './Notice.tsx'
import { osMark } from './os-marks.ts'
import { PolicyLock, managedSetting } from '../forms/PolicyLock.tsx'
import { ProgressBar } from './ProgressBar.tsx'
import { ScreenHeader } from '../screens/ScreenHeader.tsx'
import { StateDot } from './StateDot.tsx'

const ignore = () => {}

// A row has either a `name`, compared with the accessible name, or a `text`, compared with the
// content. The role must match a single element, so a row's content cannot contain two of that
// role.
test.each([
  { role: 'note', text: 'Fine', content: <Notice>Fine</Notice> },
  { role: 'alert', text: 'Careful', content: <Notice tone="warning" title="Careful" /> },
  { role: 'img', name: 'Debian 12', content: <HostGlyph host={{ osId: 'debian', osVersion: '12' }} /> },
  { role: 'button', name: 'Back', content: <ScreenHeader title="Hosts" onBack={ignore} /> },
  {
    role: 'button',
    name: 'web Synced',
    content: <ListRow title="web" onSelect={ignore} menu={[]} badge={<StateDot compact tone="on" label="Synced" />} />,
  },
  { role: 'complementary', text: '2 items selected', content: <DetailPlaceholder tab="keys" count={2} /> },
  { role: 'complementary', text: 'Choose a key', content: <DetailPlaceholder tab="keys" count={1} /> },
  {
    role: 'button',
    name: 'Use the default',
    content: <InheritedHint inherited={{ value: '22' }} onClearOverride={ignore} />,
  },
])('is a $role for screen readers (%#)', async ({ role, name, text, content }) => {
  await draw(content)
  if (name) await expect.element(page.getByRole(role)).toHaveAccessibleName(name)
  else await expect.element(page.getByRole(role)).toMatchTextContent(text!)
})

test('a progress bar stays within its bounds', async () => {
  // 100.6 is rounded to 101 and cut to 100, -3 is raised to 0, NaN becomes 0, and 41.5 is rounded
  // up to 42.
  await draw([100.6, -3, 0 / 0, 41.5].map((value, at) => <ProgressBar key={at} label="Upload" value={value} />))
  expect(
    page
      .getByRole('progressbar', { name: 'Upload' })
      .elements()
      .map((bar) => bar.ariaValueNow),
  ).toEqual(['100', '0', '0', '42'])
})

test('a policy notice shows its reason on request, with the original line breaks', async () => {
  // The reason contains tags, which must appear as written: it is found with its angle brackets
  // only if it is shown as text and not as markup.
  await draw(
    <PolicyLock
      item={managedSetting({ teamId: 't', teamName: 'Ops', key: 'hosts.keysOnly', reason: '<b>Audit</b>' })}
    />,
  )
  await expect.element(page.getByRole('note')).toMatchTextContent('Managed by Ops')
  await expect.element(page.getByText('Reason: <b>Audit</b>')).not.toBeVisible()
  await button('Details').click()
  await expect.element(page.getByText('Reason: <b>Audit</b>')).toBeVisible()
})

test.each(['light', 'dark'] as const)('the style sheet contains the default palette for %s mode', async (scheme) => {
  await draw(null)
  applyAppTheme(scheme)
  onTestFinished(() => applyAppTheme('system'))
  const names =
    'bg surface surface-2 border fg muted subtle accent accent-fg accent-surface danger danger-surface success warning warning-surface overlay'
  // Values are compared by position, so the names above must keep the order of the palette's
  // properties. `flash` is taken out because it has no name there; another new colour fails the
  // test until it is named.
  const { flash: _, ...palette } = APP_THEMES.velmarch[scheme]
  const style = getComputedStyle(document.documentElement)
  expect(names.split(' ').map((name) => style.getPropertyValue(`--velmarch-${name}`))).toEqual(Object.values(palette))
})

test('every known operating system has a logo, except those drawn as a plain icon', () => {
  // Systems may share an icon, so the set checks each id once. The four without a logo are drawn
  // from `LINE_MARKS` in `OsIcon`; an icon found in neither place would appear as a server.
  const icons = new Set(Object.values(OS_CATALOG).map(({ icon }) => icon))
  expect([...icons].filter((icon) => !osMark(icon)).toSorted()).toEqual(['laptop', 'monitor', 'network', 'terminal'])
})

describe('formats', () => {
  // Months count from 0, so this is 9 March at 07:05 in local time, and the expected texts do not
  // depend on the machine's time zone.
  const march = new Date(2026, 2, 9, 7, 5).getTime()
  // Each case is a function, so a format that throws fails its own case and not the collection of
  // all. Formats given straight to `map` also receive the index, which a second parameter would
  // pick up. Limits to keep: 1,048,575 bytes, one short of the next unit, stay `1,024 KB`; 59,600
  // ms are rounded to 60 seconds before they are split, giving `1m 0s`; 1e17 ms is beyond what a
  // `Date` can hold, hence the dash.
  test.each<[() => unknown, unknown]>([
    [
      () => [0, 1023, 1024, 10_240, 1_048_575, 2 ** 60, -1, NaN].map(formatBytes),
      ['0 B', '1023 B', '1.0 KB', '10 KB', '1,024 KB', '1,024 PB', '—', '—'],
    ],
    [() => [0, 512.3456].map(formatRate), ['0 B/s', '512 B/s']],
    [() => [59_400, 59_600, 3_600_000, -5, null, Infinity].map(formatEta), ['59s', '1m 0s', '1h 0m', '0s', '—', '—']],
    [() => [formatEta(-10), formatEta(7_500_000)], ['0s', '2h 5m']],
    [() => [1023, 1536, 5 * 2 ** 30].map(formatLogSize), ['1023 B', '1.5 KiB', '5,120.0 MiB']],
    [() => [0, NaN, 1e17].map(formatMtime), ['—', '—', '—']],
    [() => formatMtimeShort(march, march), expect.stringMatching(/^Mar 9, 7:05\sAM$/)],
    [() => formatMtimeShort(new Date(2025, 11, 31).getTime(), march), 'Dec 31, 2025'],
    [
      () => ['', '//', ' web 1/é.x '].map((label) => exportFileStem(label, march)),
      ['local-2026-03-09-0705', 'session-2026-03-09-0705', 'web-1-.x-2026-03-09-0705'],
    ],
    [() => placeText({ address: '::1', port: 2222, username: 'u' }), 'u@[::1]:2222'],
    [
      () => [-5, 3_599_000, 86_400_000].map((age) => Object.values(agoParts(0, age)).join()),
      ['now,0', 'minutes,59', 'days,1'],
    ],
  ])('case %#', (format, expected) => {
    expect(format()).toEqual(expected)
  })

  test('follow the language of the interface', async () => {
    // The result is not used, but a formatter kept from this call in the earlier language would
    // make the French texts below fail.
    formatMtime(march)
    // Registered before the change, so the language is reset even if the change itself fails.
    onTestFinished(() => applyLanguageChoice('system'))
    await applyLanguageChoice('fr')
    const dates = [formatMtime(march), formatMtimeShort(march, march)]
    expect([formatBytes(1536), ...dates]).toEqual(['1,5 ko', '9 mars 2026, 07:05', '9 mars, 07:05'])
  })
})
