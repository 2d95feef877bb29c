/*
 * Checks that a value the Host schema refuses yields a message at the matching form field, even
 * when it is nested in the record's config.
 */
import { expect, test } from 'vitest'
import { Host } from '#core-model/hosts/hosts'
import { hostIn, vaultWith } from '../../../test/profile/records.ts'
import { withSchemaErrors } from './schema-errors.ts'

/**
 * Only the username is too long here, so the error must arrive under the combined name
 * "proxyUsername".
 */
const proxy = { type: 'http', host: 'proxy', port: 1, username: 'x'.repeat(70_000) } as const

test.each([
  ['notes', { notes: 'x'.repeat(10_001) }],
  ['startupCommand', { config: { startupCommand: 'x'.repeat(4097) } }],
  ['proxyUsername', { config: { proxy } }],
  ['env', { config: { env: { NAME: 'x'.repeat(4097) } } }],
  ['hostChain', { config: { hostChain: Array.from({ length: 9 }, () => crypto.randomUUID()) } }],
])('what the schema refuses is reported at the field %s, unless the form has found more', (name, fields) => {
  const record = hostIn(vaultWith('owner'), fields)
  expect(withSchemaErrors({ label: undefined, [name]: undefined }, Host, record)).toEqual({
    label: undefined,
    [name]: expect.any(String),
  })
  // An error the form found itself must survive unchanged.
  expect(withSchemaErrors({ [name]: 'own' }, Host, record)).toEqual({ [name]: 'own' })
})
