/*
 * Tests that a record is parsed by the schema of its type, and that the schemas limit what others
 * can send. For the limits, the schemas are converted to JSON Schema and searched, so a new field
 * without a limit fails the test and is named by its path.
 */
import { expect, test } from 'vitest'
import { z } from 'zod'
import { ENTITY_TYPES } from '../base.ts'
import { Entity, ENTITY_SCHEMAS } from './entities.ts'
import { newId } from '../ids.ts'
import { PaneSpec } from './workspace.ts'

/**
 * `newer` is a field that the schema does not know. It is dropped, while the name is trimmed.
 */
const tag = { id: newId(), vaultId: newId(), createdAt: 1, updatedAt: 1, type: 'tag', name: ' prod ', newer: 1 }

test('a record is parsed with the schema of its type', () => {
  expect(Object.keys(ENTITY_SCHEMAS)).toEqual(ENTITY_TYPES)
  expect(Entity.parse(tag)).toEqual({ ...tag, name: 'prod', newer: undefined })
  // Reports only the errors for that type, not those for every other one.
  expect(Entity.safeParse({ ...tag, name: undefined }).error?.issues).toMatchObject([{ path: ['name'] }])
})

// Every plain object inherits 'toString', so a simple lookup by type would find something for it.
test.each(['server', 'toString', undefined])('a record of type %s is refused as a whole', (type) => {
  expect(Entity.safeParse({ ...tag, type }).error?.issues).toMatchObject([{ path: ['type'] }])
})

test('no text or list that a teammate can send is endless', () => {
  // Only the devices of one person write the settings.
  const { synced_settings: _, ...shared } = ENTITY_SCHEMAS
  const schemas = Object.entries({ ...shared, PaneSpec }).map(([name, schema]) => [
    name,
    z.toJSONSchema(schema, { io: 'input', unrepresentable: 'any' }),
  ])
  expect(endlessIn(Object.fromEntries(schemas))).toEqual([])
})

/** The places in a JSON schema that allow values of any length. */
function endlessIn(schema: object, place = ''): string[] {
  const { type, maxLength, maxItems, pattern, format, ...rest } = schema as Record<string, unknown>
  const isText = type === 'string' && !('enum' in rest || 'const' in rest)
  // A pattern with + or * can match a text of any length, so it does not count as a limit.
  const hasEnd = maxLength ?? maxItems ?? format ?? (typeof pattern === 'string' && !/[+*]/.test(pattern))
  return [
    ...((isText || type === 'array') && !hasEnd ? [place] : []),
    ...Object.entries(rest).flatMap(([name, part]) =>
      typeof part === 'object' && part !== null ? endlessIn(part, `${place}/${name}`) : [],
    ),
  ]
}
