/*
 * Reads the built widget as text and fails if a class name with its prefix, found after a dot in
 * the renderer's own files, no longer occurs there.
 */
import { globSync, readFileSync } from 'node:fs'
import { createRequire } from 'node:module'
import { join } from 'node:path'
import { expect, test } from 'vitest'

const RENDERER = join(import.meta.dirname, '../..')

test('the widget still has the class names that our styles and queries use', () => {
  const widget = readFileSync(createRequire(import.meta.url).resolve('@xterm/xterm'), 'utf8')
  const sources = globSync('**/*.{css,ts,tsx}', { cwd: RENDERER }).filter((path) => !path.includes('.test.'))
  const used = sources.flatMap(
    (path) => readFileSync(join(RENDERER, path), 'utf8').match(/(?<=\.)xterm-[a-z-]+/g) ?? [],
  )
  // A glob or pattern that finds nothing would pass the next check.
  expect(used).toContain('xterm-rows')
  expect([...new Set(used)].filter((name) => !widget.includes(name))).toEqual([])
})
