/*
 * Checks the choice of language, plural forms, the lookup of texts with its fallbacks, the
 * insertion of values, and the formatting of numbers and units.
 */
import { expect, test } from 'vitest'
import type { Language } from './languages.ts'
import {
  PLURAL,
  bundleTranslator,
  byteUnit,
  formatDecimal,
  formatLocale,
  interpolate,
  lookup,
  matchLanguage,
  resolveLanguage,
} from './messages.ts'

// Only the part before the first hyphen or underscore counts, so " DE_at " gives "de". "-en" has
// nothing there and matches no language, which leaves the default "en".
test.each([
  ['system', ['pt-PT', 'en-US'], 'pt-BR'],
  [null, ['zh-CN', ' DE_at '], 'de'],
  ['system', ['zh-CN', '-en'], 'en'],
  ['fr', ['de'], 'fr'],
] as const)('the choice %s on a system that prefers %j shows %s', (choice, system, language) => {
  expect(resolveLanguage(choice, system)).toBe(language)
})

test.each<[Language, string]>([
  ['en', 'other one one other other other other'],
  ['es', 'other one other other many other other'],
  ['fr', 'one one one one many other other'],
  ['ja', 'other other other other other other other'],
])('plural forms of 0, 1, -1, 1.5, a million, a million and a half, NaN in %s', (language, forms) => {
  // 1,000,000.5 is not "many", because that form needs a whole multiple of a million. NaN fails
  // every comparison and ends as "other".
  expect([0, 1, -1, 1.5, 1_000_000, 1_000_000.5, NaN].map(PLURAL[language].select).join(' ')).toBe(forms)
})

test('a key is found in flat, nested and mixed form, but not among inherited properties', () => {
  expect(lookup({ 'a.b': 'flat' }, 'a.b')).toBe('flat')
  expect(lookup({ a: { b: 'nested' }, 'a.b': { c: 'mixed' } }, 'a.b')).toBe('nested')
  // The nested "a" is tried first and has no "b.c", so the search goes back and takes the longer
  // name "a.b".
  expect(lookup({ a: { x: 'other' }, 'a.b': { c: 'mixed' } }, 'a.b.c')).toBe('mixed')
  expect(lookup({ a: { b: 'nested' } }, 'a')).toBeNull()
  expect(lookup({}, 'toString.name')).toBeNull()
})

test('a translator falls back to another plural form, to English and to the key', () => {
  const english = { done_one: '{{count}} file', done_other: '{{count}} files', title: 'Files' }
  const french = bundleTranslator('fr', { done_one: '{{count}} fichier', none_zero: 'Aucun' }, english)
  expect(french('done', { count: 0 })).toBe('0 fichier')
  // French selects "many" for a million. The French bundle has neither `done_many` nor `done`, so
  // English supplies the text by its own rule, with `done_other`.
  expect(french('done', { count: 1_000_000 })).toBe('1000000 files')
  expect(french('none', { count: 0 })).toBe('Aucun')
  expect(french('title')).toBe('Files')
  expect(french('missing.key')).toBe('missing.key')
})

test('values are inserted unchanged, and unknown placeholders stay', () => {
  const vars = { host: '$& {{name}}', name: 'web' }
  // The "$&" would insert the match if it were given to `replace` as a string instead of returned
  // from a function. `toString` stays because only own properties of the variables count.
  expect(interpolate('{{ host }} on {{name}}: {{ toString }}', vars)).toBe('$& {{name}} on web: {{ toString }}')
  expect(interpolate('{{name}}', { name: 'a\u202eb' })).toBe('a\\u202eb')
})

test("numbers use the system's region for the interface language", () => {
  expect(formatLocale('fr', ['en_US', 'fr_ca'])).toBe('fr-CA')
  // The tag matches German, but ".UTF-8" makes it an invalid locale, and the error leads back to
  // the plain language.
  expect(formatLocale('de', ['de_DE.UTF-8'])).toBe('de')
  expect(formatLocale('ja', ['en-US'])).toBe('ja')
  expect(formatDecimal(1234.5, 2, 'de')).toBe('1.234,50')
  expect(formatDecimal(1234.5, 2, 'no locale')).toBe('1234.50')
  expect(['MiB', 'TiB'].map((unit) => byteUnit(unit, 'fr-CA'))).toEqual(['Mio', 'TiB'])
  expect(byteUnit('MiB', 'de')).toBe('MiB')
  expect(matchLanguage('pt-br')).toBe('pt-BR')
})
