/*
 * Checks the help texts against what they describe: the limits and defaults in the schemas, the
 * lists of policies and highlighting sets, and the pages in the documentation folder. Some tests
 * read `FIELD_HELP` through a map, others ask `fieldHelp` by id.
 */
import { readdirSync } from 'node:fs'
import { expect, test } from 'vitest'
import { z } from 'zod'
import { CATALOGUE_1_ROWS } from '../policy/policy-catalogue.ts'
import { SMART_HIGHLIGHT_SETS } from '../settings/settings-records.ts'
import { settingsSchema } from '../settings/settings.ts'
import { FIELD_HELP, fieldHelp } from './field-help.ts'
import { maxLen, range, settingDefaultNum } from './limits.ts'

/**
 * A map accepts ids composed at run time, which the type of `FIELD_HELP` would reject.
 */
const entries = new Map(Object.entries(FIELD_HELP))

test.each([
  ['host.port', 'summary', 'listens on, 1 to 65535.'],
  ['host.notes', 'summary', 'Up to 10,000 characters.'],
  ['host.startupCommand', 'summary', 'Up to 4096 characters.'],
  ['host.lineHeight', 'summary', ', 0.8 to 2.'],
  ['settings.scrollback', 'summary', '1,000 to 100,000'],
  ['settings.scrollback', 'default', '10,000 lines.'],
  ['settings.terminal.backgroundOpacity', 'summary', '5 to 100 percent'],
  ['policy.share.maxHours', 'summary', '1 to 168 hours'],
] as const)('the %s help takes its %s from the model', (id, part, words) => {
  expect(fieldHelp(id)[part]).toContain(words)
})

test.each([
  [() => range(z.number().max(5)), 'the schema has no minimum'],
  [() => range(z.int().min(1).nullable().default(1).optional()), 'the schema has no maximum'],
  [() => maxLen(z.string()), 'the schema has no maximum length'],
  [() => settingDefaultNum('appTheme'), 'appTheme has no numeric default'],
])('a limit that is missing in the schema throws an error (%#)', (compute, message) => {
  // Given an Error, `toThrow` compares the whole message; a plain string would also match a part
  // of it.
  expect(compute).toThrow(new Error(`field help: ${message}`))
})

test('every policy and every highlighting set has an entry', () => {
  const ids = [
    ...CATALOGUE_1_ROWS.map(({ key }) => `policy.${key}`),
    ...SMART_HIGHLIGHT_SETS.map((set) => `settings.smartSet.${set}`),
  ]
  expect(ids.filter((id) => !entries.has(id))).toEqual([])
})

test('every documentation page that the help refers to exists', () => {
  // The listing is not recursive, so `learnMore` must name an entry directly in `docs`, without an
  // anchor.
  const pages = readdirSync(new URL('../../../docs', import.meta.url)).map((name) => `docs/${name}`)
  const named = [...entries.values()].flatMap(({ learnMore }) => learnMore ?? [])
  expect(named.filter((page) => !pages.includes(page))).toEqual([])
})

test('no id is a prefix of another, because translations are nested at the dots', () => {
  const ids = [...entries.keys()]
  // The added dot keeps an id from matching itself or a mere longer word. With
  // `policy.share.maxHours` present, an id `policy.share` would be reported, since it would have
  // to be a text and a group at once.
  expect(ids.filter((id) => ids.some((other) => id.startsWith(`${other}.`)))).toEqual([])
})

test('the help of a switch states the actual default of the setting', () => {
  const untrue = Object.entries(settingsSchema.parse({})).filter(([key, value]) => {
    const stated = entries.get(`settings.${key}`)?.default
    // Only the first word is compared, so an explanation may follow `On` or `Off`. Settings
    // without an entry or a stated default are passed over.
    return typeof value === 'boolean' && stated !== undefined && !stated.startsWith(value ? 'On' : 'Off')
  })
  expect(untrue).toEqual([])
})
