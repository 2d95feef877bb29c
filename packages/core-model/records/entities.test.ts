import { expect, test } from 'vitest'
import { ENTITY_TYPES } from '../base.ts'
import { Entity, ENTITY_SCHEMAS } from './entities.ts'
import { newId } from '../ids.ts'

const tag = { id: newId(), vaultId: newId(), createdAt: 1, updatedAt: 1, type: 'tag', name: ' prod ', newer: 1 }

test('a record is parsed with the schema of its type', () => {
  expect(Object.keys(ENTITY_SCHEMAS)).toEqual(ENTITY_TYPES)
  expect(Entity.parse(tag)).toEqual({ ...tag, name: 'prod', newer: undefined })
  // Reports only the errors for that type, not those for every other one.
  expect(Entity.safeParse({ ...tag, name: undefined }).error?.issues).toMatchObject([{ path: ['name'] }])
})

test.each(['server', 'toString', undefined])('a record of type %s is refused as a whole', (type) => {
  expect(Entity.safeParse({ ...tag, type }).error?.issues).toMatchObject([{ path: ['type'] }])
})
