/*
 * Holds the field table against the redaction by name, so that a field which redaction would hide
 * is also marked secret, and pins which approvals come first.
 */
import { expect, test } from 'vitest'
import { redact } from '../redaction.ts'
import { APPROVED_FIELDS, type FieldRow, RECORD_FIELDS } from './record-fields.ts'

/** Fields that are named like a secret, but are none in the table. */
function openSecrets(rows: Readonly<Record<string, FieldRow>>, place: string): string[] {
  return Object.entries(rows).flatMap(([name, { secret, members = {} }]) => {
    // Redaction changes the object only if it takes the name for a secret's.
    const isNamedSecret = JSON.stringify(redact({ [name]: 'text' })) !== JSON.stringify({ [name]: 'text' })
    // A "login" counts as secret here, as any value but false does.
    return [...(isNamedSecret && !secret ? [`${place}.${name}`] : []), ...openSecrets(members, `${place}.${name}`)]
  })
}

test('whatever is named like a secret is one', () => {
  // Shows that the search reaches nested members, as otherwise the empty result below would prove
  // nothing.
  expect(
    openSecrets({ host: { secret: false, merged: 'alone', members: { pin: { secret: false, merged: 'alone' } } } }, ''),
  ).toEqual(['.host.pin'])
  expect(Object.entries(RECORD_FIELDS).flatMap(([type, rows]) => openSecrets(rows, type))).toEqual([])
})

test('where a connection leads is the first thing that people approve', () => {
  expect(APPROVED_FIELDS.slice(0, 4)).toEqual(['address', 'port', 'proxy', 'chain'])
})
