/*
 * Checks that exported snippets read back unchanged, that reading fills in defaults and drops
 * unknown fields, and that both directions refuse what breaks the limits. Expected snippets come
 * from one helper, whose empty description equals the default of the schema. Refusals are
 * recognised by their code, and when reading also by the message.
 */
import { expect, test } from 'vitest'
import { readSnippetsFile, writeSnippetsFile, type ExchangeSnippet } from './snippets-file.ts'

const snippet = (name: string, more: Partial<ExchangeSnippet> = {}): ExchangeSnippet => ({
  name,
  description: '',
  script: 'uptime',
  ...more,
})

test('exported snippets can be imported unchanged, and are sorted by name', () => {
  const packages = [{ name: 'web' }, { name: 'db' }, { name: 'web' }]
  // "b" comes before "a" and "web" stands twice, so the result shows the sorting as well as the
  // removal of duplicate packages.
  const text = writeSnippetsFile(packages, [snippet('b', { kind: 'note', package: 'web' }), snippet('a')])
  expect(text).toMatch(/^\{\n {2}"format": "velmarch-snippets",\n[^]*\n\}\n$/)
  expect(readSnippetsFile(text)).toEqual({
    format: 'velmarch-snippets',
    version: 1,
    packages: [{ name: 'db' }, { name: 'web' }],
    snippets: [snippet('a'), snippet('b', { kind: 'note', package: 'web' })],
  })
})

test('missing fields of a file are filled in, and unknown ones removed', () => {
  const file = { format: 'velmarch-snippets', version: 1, snippets: [{ name: 'a', script: 'uptime', icon: 1 }] }
  expect(readSnippetsFile(JSON.stringify(file))).toEqual({ ...file, packages: [], snippets: [snippet('a')] })
})

// The blanks are one character over the limit. They are not JSON either, so the message shows that
// the length is checked first.
test.each([
  [' '.repeat(8_388_609), /^This is too much for one snippets file$/],
  ['{', /^The file is not a Velmarch snippets file/],
  ['[]', /^The file is not a Velmarch snippets file/],
  ['null', /^The file is not a Velmarch snippets file/],
  ['{"format":"other"}', /^The file is not a Velmarch snippets file/],
  ['{"format":"velmarch-snippets","version":2,"snippets":[]}', /made by a newer version/],
  [
    '{"format":"velmarch-snippets","version":1,"snippets":[{"name":"","script":""}]}',
    /^The file is not a Velmarch snippets file/,
  ],
])('%.60j is refused', (text, message) => {
  expect(() => readSnippetsFile(text)).toThrow(
    expect.objectContaining({ code: 'VALIDATION', message: expect.stringMatching(message) }),
  )
})

test('an export that could not be imported is refused', () => {
  const refused = expect.objectContaining({ code: 'VALIDATION' })
  const many = Array.from({ length: 5001 }, (_, index) => snippet(`s${index}`))
  expect(() => writeSnippetsFile([], many)).toThrow(refused)
  // Within the limit in characters, but not in bytes.
  const large = Array.from({ length: 100 }, (_, index) => snippet(`s${index}`, { script: 'é'.repeat(65_536) }))
  // 100 scripts of 65,536 characters are 6,553,600 characters, but "é" takes two bytes, which
  // makes more than 13 million.
  expect(() => writeSnippetsFile([], large)).toThrow(refused)
  // Exactly 5000 snippets remain, so the limit itself is still allowed.
  expect(readSnippetsFile(writeSnippetsFile([], many.slice(1))).snippets).toHaveLength(5000)
})
