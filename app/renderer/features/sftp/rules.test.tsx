/*
 * Tests the rules of the SFTP feature that need no window or connection: listing order and
 * selection, typed paths, breadcrumbs, file names, permission bits and text search. Most tests are
 * tables, in which a row holds the input and the expected result. The listing tests run actions
 * through the real `reducer`, starting from a loaded root folder.
 */
import { describe, expect, test } from 'vitest'
import { fileEntry } from '../../../../test/window/files.ts'
import { shownName } from '#core-model/text/shown-name'
import { nameProblem } from './dialogs/NameDialog.tsx'
import { type SftpPaneAction, initialState, reducer } from './pane/pane-state.ts'
import { breadcrumbs, expandHome, pathProblem } from './pane/typed-path.ts'
import { isOctalValid, modeToOctalString, modeToRwxString, seedBits, setBit, typeOctal } from './permissions.ts'
import { findMatches } from './viewers/find.ts'

describe('a listing', () => {
  // The sizes differ in more than their digits: cut to 32 bits, 2 ** 40 + 1 would be 1 and `/b9`
  // would sort as the smallest. The link points to a folder but is expected among the files.
  const entries = [
    fileEntry('/b10', { size: 9 }),
    fileEntry('/link', { type: 'symlink', linkTargetType: 'dir', size: 2 ** 16 }),
    fileEntry('/b9', { size: 2 ** 40 + 1 }),
    fileEntry('/z', { type: 'dir' }),
  ]
  const target = { kind: 'local' } as const
  const loaded = (path: string, listed = entries) => ({ type: 'loaded', target, path, entries: listed }) as const
  // The root is already listed before the first action, so a `loaded` for `/` counts as a refresh
  // and one for another path as a change of folder.
  const after = (...actions: SftpPaneAction[]) => actions.reduce(reducer, reducer(initialState(), loaded('/')))
  const sort = (key: 'name' | 'size' | 'type') => ({ type: 'setSort', key }) as const
  const move = (delta: number, mode: 'select' | 'extend' | 'cursor') => ({ type: 'moveCursor', delta, mode }) as const

  // The initial order is by name, ascending, so a single `sort('name')` already reverses it.
  // Another key starts ascending, and its second use reverses it. `/z` is first in every row
  // because folders stay on top in both directions.
  test.each<[SftpPaneAction[], string]>([
    [[], '/z /b9 /b10 /link'],
    [[sort('name')], '/z /link /b10 /b9'],
    [[sort('name'), sort('size')], '/z /b10 /link /b9'],
    [[sort('size'), sort('size')], '/z /b9 /link /b10'],
    [[sort('type'), sort('type')], '/z /link /b9 /b10'],
  ])('after %j the order is %s', (actions, order) => {
    expect(
      after(...actions)
        .folder?.sortedEntries.map(({ path }) => path)
        .join(' '),
    ).toBe(order)
  })

  // The display order is `/z /b9 /b10 /link`. Without a cursor, a step enters at the near end
  // whatever its length, so `move(2)` lands on `/z`. After the rename of `/b9`, the old order
  // leads on to `/b10`. After `/link` and `/b10` are deleted, a step up from `/link` passes over
  // the missing `/b10` to `/b9`.
  test.each<[string, SftpPaneAction[], selected: string, cursor: string | null]>([
    ['enters from below', [move(-1, 'select')], '/link', '/link'],
    [
      'extends from its cursor',
      [move(1, 'cursor'), move(1, 'cursor'), move(Infinity, 'extend')],
      '/b9 /b10 /link',
      '/link',
    ],
    ['keeps its anchor', [move(1, 'select'), move(10, 'extend'), move(-2, 'extend')], '/z /b9', '/b9'],
    ['moves the cursor alone', [move(1, 'select'), move(1, 'cursor')], '/z', '/b9'],
    [
      'keeps what is still there',
      [move(-1, 'select'), { type: 'selectAll' }, loaded('/', entries.slice(2))],
      '/z /b9',
      null,
    ],
    [
      'goes on below what was renamed',
      [
        move(2, 'select'),
        move(1, 'select'),
        loaded('/', [fileEntry('/c'), ...entries.filter(({ path }) => path !== '/b9')]),
        move(1, 'select'),
      ],
      '/b10',
      '/b10',
    ],
    [
      'goes on above what was deleted',
      [move(-1, 'select'), loaded('/', entries.slice(2)), move(-1, 'select')],
      '/b9',
      '/b9',
    ],
    ['keeps all after a failure', [move(1, 'select'), { type: 'error', message: 'no' }], '/z', '/z'],
    ['keeps nothing in another folder', [move(1, 'select'), loaded('/z')], '', null],
  ])('%s', (_name, actions, selected, cursor) => {
    const { folder } = after(...actions)
    // A set keeps its order of insertion, so the joined text checks the order of the ids as well.
    expect([[...(folder?.selection.ids ?? [])].join(' '), folder?.cursor]).toEqual([selected, cursor])
  })
})

// The last column is either the expanded path or the name of the problem.
test.each([
  [' ~/src ', '/home/ann', '/home/ann/src'],
  ['~', '/home/ann', '/home/ann'],
  ['~/etc', '/', '/etc'],
  ['~/docs/a', 'C:\\Users\\ann', 'C:\\Users\\ann\\docs\\a'],
  ['c:/temp', '/', 'c:\\temp'],
  ['\\\\nas\\share', '/', '\\\\nas\\share'],
  ['~ann', '/', 'relative'],
  ['docs/a', '/', 'relative'],
  ['  ', '/', 'empty'],
  ['/a\tb', '/', 'invalid'],
])('the typed path %j with the home folder %s is %s', (draft, home, expected) => {
  // `pathProblem` returns null for a usable draft, and only then is the draft expanded.
  expect(pathProblem(draft) ?? expandHome(draft, home)).toBe(expected)
})

// Empty parts are dropped, so the double and the trailing slash add no crumbs. The server and
// share together form a single root.
test.each([
  ['/', ['/']],
  ['/home//me/', ['/', '/home', '/home/me']],
  ['C:\\Users\\me', ['C:\\', 'C:\\Users', 'C:\\Users\\me']],
  ['\\\\nas\\share\\a', ['\\\\nas\\share\\', '\\\\nas\\share\\a']],
])('%s has the breadcrumbs %j', (path, crumbs) => {
  expect(breadcrumbs(path)).toEqual(crumbs)
})

test('a name stays inside its folder, and is shown with invisible characters escaped', () => {
  const problems = ['', '..', 'a/b', 'a\0', 'taken', 'Taken', '-a\\b'].map((name) =>
    nameProblem(name, (n) => n === 'taken'),
  )
  // A null character is reported like a slash. `Taken` passes because the callback compares
  // exactly, and a backslash or a leading hyphen is allowed.
  expect(problems).toEqual(['empty', 'dot', 'slash', 'slash', 'exists', null, null])
  expect(shownName('a\nb\udce9\u202et\u200bxt 💩')).toBe('a\\x0ab\\xe9\\u202et\\u200bxt 💩')
})

test('only permissions that the person has changed are set', () => {
  // The file type and special bits are masked out, and the octal text is padded to three digits.
  expect([modeToRwxString(0o104751), modeToOctalString(0o100007)]).toEqual(['rwxr-x--x', '007'])
  const bits = seedBits([fileEntry('/a', { mode: 0o100644 }), fileEntry('/b', { mode: 0o100600 })])
  // 0o644 and 0o600 share 0o600 and differ in 0o044. Setting 0o100 gives 0o700 and puts only that
  // bit in the mask; the octal field stays blank while bits are mixed.
  expect(setBit(bits, 0o100, true)).toEqual({ mode: 0o700, mixed: 0o044, mask: 0o100, octal: '' })
  expect(typeOctal(bits, '4755')).toMatchObject({ mode: 0o755, mixed: 0, mask: 0o777 })
  // 8 is no octal digit, so only the text changes and no permission is marked as changed.
  expect(typeOctal(bits, '8').mask).toBe(0)
  // A blank field is valid only while bits are mixed. Typing `7` settles all nine bits, so
  // clearing the field afterwards is invalid.
  expect([bits, typeOctal(bits, '8'), typeOctal(typeOctal(bits, '7'), '')].map(isOctalValid)).toEqual([
    true,
    false,
    false,
  ])
})

// Matches do not overlap, and a dot is plain text. `İ` becomes two code units in lower case, so a
// position counted in lowered text would be 5, not 3.
test.each([
  ['aaaa', 'aa', [0, 2]],
  ['İİ é', 'É', [3]],
  ['a.c abc', '.', [1]],
])('in %s, %s is found at %j', (text, query, starts) => {
  expect(findMatches(text, query).map(({ start }) => start)).toEqual(starts)
})
