/*
 * Checks each translated catalogue against its English source, and checks the fault finder itself
 * with a table of small examples. The English texts come from the window's JSON files and from
 * objects in the code, all flattened to maps from dotted keys to texts. From these, an index of
 * labels is built, which lets a sentence that quotes a label be compared with the translation of
 * that label. The lists are built while the module loads, since the tests are generated from them.
 */
import { existsSync, globSync, readFileSync } from 'node:fs'
import { basename, join } from 'node:path'
import { expect, test } from 'vitest'
import { CONNECT_TEXT } from '#core-model/connect/connect-text'
import { ERROR_TEXT } from '#core-model/error-text'
import type { FieldHelpEntry } from '#core-model/help/entry'
import { FIELD_HELP } from '#core-model/help/field-help'
import { LANGUAGES } from '#core-model/i18n/languages'
import { NOTIFY_TEXT } from '#core-model/notifications/notify-text'
import { MACRO_TEXT } from '#core-model/snippets/macro-text'
import { MENU_TEXT } from '../../main/i18n/texts.ts'
import { type Labels, type Texts, type Translated, translationFaults } from '../../../test/window/translation-faults.ts'

/**
 * Both folders are relative to ROOT, as are the paths that read() takes and remembers.
 */
const WINDOW = 'app/renderer/i18n'
const MODEL = 'packages/core-model/i18n'
const ROOT = join(import.meta.dirname, '../../..')

/**
 * Stands above the catalogues because building them already calls read(), which needs this map. An
 * undefined value means that the file was looked for and does not exist.
 */
const known = new Map<string, Texts | undefined>()

/**
 * The folder tells where the translations lie, also for English texts that are objects in the
 * code. The found paths are relative to ROOT, so read() can take them as they are.
 */
const catalogues = [
  ...globSync(`${WINDOW}/en/*.json`, { cwd: ROOT }).map((file) => ({
    namespace: basename(file, '.json'),
    folder: WINDOW,
    english: read(file)!,
  })),
  { namespace: 'menu', folder: WINDOW, english: textsOf(MENU_TEXT) },
  { namespace: 'connect', folder: MODEL, english: textsOf(CONNECT_TEXT) },
  { namespace: 'errors', folder: MODEL, english: textsOf(ERROR_TEXT) },
  { namespace: 'macro', folder: MODEL, english: textsOf(MACRO_TEXT) },
  { namespace: 'notify', folder: MODEL, english: textsOf(NOTIFY_TEXT) },
  { namespace: 'fieldHelp', folder: MODEL, english: helpTexts() },
]

/** Every text that may be a label, with its places. */
const places = Map.groupBy(
  catalogues.flatMap(({ namespace, folder, english }) =>
    [...english].map(([key, text]) => ({ file: `${namespace}.json`, folder, key, label: labelOf(text) })),
  ),
  ({ label }) => label,
)

/** If a language has any catalogue, it must have all of them. */
const files = LANGUAGES.filter((language) => language !== 'en')
  .filter((language) => [WINDOW, MODEL].some((folder) => existsSync(join(ROOT, folder, language))))
  .flatMap((language) =>
    catalogues.map((catalogue) => ({
      ...catalogue,
      language,
      file: `${catalogue.folder}/${language}/${catalogue.namespace}.json`,
    })),
  )

// A missing file gives undefined instead of a list of faults, and the text put in its place makes
// the comparison with the empty list fail. An empty catalogue is still a map, so it is examined
// like the others.
test.for(files)('$language/$namespace is whole and sound', ({ language, namespace, english, file }) => {
  const translated = read(file)
  const faults = translated && translationFaults(language, namespace, english, translated, labelsOf(language))
  expect(faults ?? ['there is no such file'], file).toEqual([])
})

/**
 * Fixed answers for the table below. “Trust once” is a label without a known translation, so the
 * German row may render it freely, while “Logs” must be “Protokolle”.
 */
const LABELS: Labels = {
  isLabel: (english) => ['Settings', 'Logs', 'Trust once'].includes(english),
  translated: (english) => (english === 'Settings' ? ['Einstellungen'] : english === 'Logs' ? ['Protokolle'] : []),
}

// The faults are compared in order, so the row with both an unknown and a missing key expects the
// unknown one first. In the Japanese rows, n_one may be there or not, as its English names
// {{name}} instead of {{count}}, but c_one is refused. For numbers, 8,192 may become 8.192, while
// 0.5 must not turn into 5.
test.each<[language: Translated, english: object, translated: object, faults: string[]]>([
  ['de', { a: 'Save', b: 'Close' }, { a: 'Sichern', c: 'Zu' }, ['c: not in English', 'b: missing']],
  ['de', { a: 'Host', b: 'SSH', c: 'Log out' }, { a: 'Host', b: 'SSH', c: 'Log out' }, ['c: not translated: log out']],
  ['ja', { n_one: 'Save {{name}}', n_other: 'Save {{count}}' }, { n_other: '{{count}}件を保存' }, []],
  [
    'ja',
    { n_one: 'Save {{name}}', n_other: 'Save {{count}}', c_one: '{{count}} key', c_other: '{{count}} keys' },
    { n_one: '{{name}}を保存', n_other: '{{count}}件を保存', c_one: '鍵{{count}}個', c_other: '鍵{{count}}個' },
    ['c_one: not in English'],
  ],
  [
    'fr',
    { n_one: 'Save {{name}}', n_other: 'Save {{count}}', k_empty: 'None' },
    { n_one: 'Enregistrer {{count}}', n_many: 'Garder {{count}}', n_other: 'Enregistrer {{n}}', k_empty: 'Aucun' },
    ['n_many: unlike _other', 'n_other: placeholders: English has {{count}}'],
  ],
  [
    'de',
    { a: 'Open Settings › Logs, then “Trust once”.', b: 'Up to 8,192 or 0.5 ms' },
    { a: 'Öffne Einstellungen › Logs, dann „Einmal vertrauen“.', b: 'Bis 8.192 oder 5 ms' },
    ['a: “Logs” is called “Protokolle”', 'b: lacks 0.5'],
  ],
  [
    'de',
    { a: 'You can go on.', b: 'The prompt "PIN:"', c: 'Opening…' },
    { a: 'Jetzt können Sie weitermachen', b: 'Die Frage „PIN:“', c: 'Öffnet' },
    [
      'a: the formal address: …etzt können Sie weitermac…',
      'a: ends unlike “You can go on.”',
      'c: ends unlike “Opening…”',
      'c: not as many "…"',
    ],
  ],
  [
    'fr',
    { a: 'Delete?', b: 'Delete?', c: 'Type "ssh:" first' },
    { a: 'Supprimer ?', b: 'Supprimer\u00a0?', c: "Saisissez d'abord «\u00a0ssh:\u00a0»" },
    ['a: no no-break space before : ; ? % or »: …Supprimer ?…'],
  ],
])('the faults of the %s translation of %j by %j', (language, english, translated, faults) => {
  expect(translationFaults(language, 'hosts', textsOf(english), textsOf(translated), LABELS)).toEqual(faults)
})

/**
 * Finds the translation of a label through its English places: the same file and key are read in
 * the other language. A label with several places can have several translations, and one whose
 * file or key is missing adds none.
 */
function labelsOf(language: Translated): Labels {
  return {
    isLabel: (english) => places.has(labelOf(english)),
    translated: (english) =>
      (places.get(labelOf(english)) ?? []).flatMap(({ folder, file, key }) => {
        const text = read(`${folder}/${language}/${file}`)?.get(key)
        return text === undefined ? [] : text.replace(/…$/, '')
      }),
  }
}

/** Removes the ellipsis of labels that open a dialog. */
function labelOf(text: string): string {
  // “Settings…” and “settings” both become “settings”, so a label is found however it is written.
  // The index and the lookups must both use this form.
  return text.replace(/…$/, '').toLowerCase()
}

/** The five translated parts of each help entry. */
function helpTexts(): Texts {
  // Keys have the form id.part, so an entry x with just a label and a summary gives x.label and
  // x.summary. Parts that are undefined are left out, or each language would have to translate
  // them.
  return new Map(
    Object.entries<FieldHelpEntry>(FIELD_HELP).flatMap(
      ([id, { label, summary, default: standard, example, caution }]) =>
        Object.entries({ label, summary, default: standard, example, caution }).flatMap(
          ([part, text]): [string, string][] => (text === undefined ? [] : [[`${id}.${part}`, text]]),
        ),
    ),
  )
}

function read(file: string): Texts | undefined {
  // Asks has() and not get(), so that a missing file is also looked for just once.
  if (!known.has(file)) known.set(file, readTexts(file))
  return known.get(file)
}

function readTexts(file: string): Texts | undefined {
  const path = join(ROOT, file)
  // A missing file is a normal answer, which the caller reports, but a file that cannot be parsed
  // throws with its name.
  if (!existsSync(path)) return undefined
  try {
    return textsOf(JSON.parse(readFileSync(path, 'utf8')))
  } catch (error) {
    throw new Error(`${file} is no JSON`, { cause: error })
  }
}

function textsOf(tree: object, prefix = ''): Texts {
  // Nested objects are flattened: { a: { b: 'x' } } becomes the one entry a.b with the text x. The
  // prefix carries the path so far, with its final dot.
  return new Map(
    Object.entries(tree).flatMap(([name, value]): [string, string][] =>
      typeof value === 'string' ? [[prefix + name, value]] : [...textsOf(value, `${prefix}${name}.`)],
    ),
  )
}
