import { expect, test } from 'vitest'
import { ENTITY_TYPES } from '#core-model/base'
import * as labels from './labels.ts'

test('no two purposes share a text', () => {
  const texts = Object.values(labels).flatMap((label) => (typeof label === 'string' ? label : Object.values(label)))
  const all = [...texts, ...ENTITY_TYPES]
  expect(all.filter((text, index) => all.indexOf(text) !== index)).toEqual([])
})
