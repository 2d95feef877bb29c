/*
 * Pins down the order in which search ranks names against one another, where matches may not reach
 * across texts, and how matcherOf ignores order and accents.
 */
import { expect, test } from 'vitest'
import { indexTexts, matcherOf, search } from './search.ts'

const found = (query: string, texts: readonly (readonly string[])[]) =>
  search(
    query,
    texts,
    indexTexts(texts, (lines) => lines),
  ).items.map(([name]) => name)

// In the first row the scores fall from 14 for "web" over 13, 12, 11 and 10 to 5 for "myweb".
// "w-e-b" is missing there because abbreviations count only if no item matches exactly, as in the
// second row.
test.each<[query: string, names: string[], found: string[]]>([
  [
    ' Web',
    ['w-e-b', 'myweb', 'prod webs', 'prod-web', 'webserver', 'web 2', 'web', 'bew'],
    ['web', 'web 2', 'webserver', 'prod-web', 'prod webs', 'myweb'],
  ],
  ['web', ['myw', 'w-e-b', 'bew'], ['w-e-b']],
  ['new host', ['host, new', 'a new host', 'renew hosts'], ['a new host', 'host, new', 'renew hosts']],
  ['zurich strasse', ['Zürich, Straße 1', 'Zurich'], ['Zürich, Straße 1']],
  ['Málaga', ['malaga'], ['malaga']],
  ['がぎ', ['がぎ', 'かき'], ['がぎ']],
])('%s finds the closest of %j first', (query, names, expected) => {
  expect(
    found(
      query,
      names.map((name) => [name]),
    ),
  ).toEqual(expected)
})

test('a name comes before other texts, and no word reaches from one text into the next', () => {
  // "web" scores 9 as another text and 14 as a name.
  const texts = [
    ['db', 'web'],
    ['web', 'db'],
    ['we', 'b'],
  ]
  expect(found('web', texts)).toEqual(['web', 'db'])
})

test('a text matches if it has all words in any order', () => {
  expect(['Łódź, Post', 'Lodz'].map(matcherOf('post LODZ'))).toEqual([true, false])
})
