import { expect, test } from 'vitest'
import { newId } from '../ids.ts'
import { countPanes, PaneSpec, WorkspaceTab, type LayoutNode } from './workspace.ts'

const pane: LayoutNode = { type: 'pane', paneId: 'p', spec: { kind: 'serial', path: '/dev/ttyS0' } }
const split = (children: LayoutNode[], sizes = [1, 1]): LayoutNode => ({
  type: 'split',
  direction: 'row',
  sizes,
  children,
})
const accepts = (root: LayoutNode): boolean =>
  WorkspaceTab.safeParse({ title: '', root, viewMode: 'split', focusedPaneId: 'p' }).success

test.each([
  ['/srv/app', true, true],
  ['C:\\Users', false, true],
  ['\\\\server\\share', false, false],
  ['a\nb', false, false],
  ['a\u009bb', false, false],
  ['x'.repeat(4097), false, false],
  ['', false, false],
  [5, false, false],
])('the start folder %j is kept by a host pane: %s, by a local pane: %s', (cwd, byHost, byLocal) => {
  const host = { kind: 'host', hostId: newId(), protocol: 'ssh' }
  expect(PaneSpec.parse({ ...host, cwd })).toEqual(byHost ? { ...host, cwd } : host)
  expect(PaneSpec.parse({ kind: 'local', cwd })).toEqual(byLocal ? { kind: 'local', cwd } : { kind: 'local' })
})

test('a layout is a tree of splits with at least two children', () => {
  const tree = split([pane, split([pane, pane])])
  expect(accepts(tree)).toBe(true)
  expect(countPanes(tree)).toBe(3)
  expect(accepts(split([pane]))).toBe(false)
  expect(accepts(split([pane, pane], [1, 0]))).toBe(false)
})

test('an endless layout is refused, and a nested one without an overflow', () => {
  let tree = split([pane, pane])
  for (let depth = 0; depth < 10_000; depth++) tree = split([tree, pane])
  expect(accepts(tree)).toBe(false)
  const row = split(Array.from({ length: 40 }, () => pane))
  expect(accepts(row)).toBe(true)
  expect(accepts(split(Array.from({ length: 40 }, () => row)))).toBe(false)
})
