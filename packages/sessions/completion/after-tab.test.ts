/*
 * Checks which line Tab leaves behind for a typed line and the names in a folder, where null hands
 * the key to the shell. Each row goes through the real lexer and analysis, its names become
 * completion items, and lineAfterTab decides from those.
 */
import { expect, test } from 'vitest'
import { lineAfterTab } from './after-tab.ts'
import { findTarget } from './analysis.ts'
import { fileWord, itemOf } from './items.ts'
import { readCommandLine } from './lexer.ts'

test.each([
  ['rm uni', ['unique.txt', 'other'], 'rm unique.txt '],
  ['rm ../ba', ['backup-2024.tar', 'backup-2025.tar'], 'rm ../backup-202'],
  ['rm ../backup-202', ['backup-2024.tar', 'backup-2025.tar'], 'rm ../backup-202'],
  ['cat ab', ['ab', 'abc'], 'cat ab'],
  ['rm unique.txt ', ['aaa-important.txt'], 'rm unique.txt '],
  // As in a shell, whose file names have a case.
  ['cat re', ['README', 'release.txt'], 'cat release.txt '],
  ['cat re', ['README'], null],
  // The person goes on typing, so no quote is opened.
  ['cat my', ['my file 1', 'my file 2'], String.raw`cat my\ file\ `],
  ["cat 'my f", ['my file 1', 'my file 2'], String.raw`cat my\ file\ `],
  ["cat '=", ['=ls 1', '=ls 2'], String.raw`cat \=ls\ `],
  ['cat 日', ['日本 1', '日本 2'], String.raw`cat 日本\ `],
  ['cat ~/my', ['my (1)', 'my (2)'], String.raw`cat ~/my\ \(`],
  ['cd pro', ['projects/'], 'cd projects/'],
  // A shell also counts hidden files here.
  ['rm -r old/', ['only.txt'], null],
  ['cat x', [], null],
  ['cat x', Array.from({ length: 50 }, (_, at) => `x1${at}`), null],
])('Tab turns %j into what %j have in common', (line, names, next) => {
  const target = findTarget(line, readCommandLine(line))!
  const folder = target.typed.slice(0, target.typed.lastIndexOf('/') + 1)
  const typed = target.typed.slice(folder.length).toLowerCase()
  // Case is ignored here, so README is among the items for "re"; it is lineAfterTab that must
  // leave it out.
  const items = names
    .filter((name) => name.toLowerCase().startsWith(typed))
    .map((name) => {
      // A file ends its word with a space and a folder does not, hence "rm unique.txt " but "cd
      // projects/".
      const word = fileWord(folder + name, target.isHome) + (name.endsWith('/') ? '' : ' ')
      return itemOf('path', { name }, line.slice(0, target.start) + word)
    })
  expect(lineAfterTab(line, target, items)).toBe(next)
})
