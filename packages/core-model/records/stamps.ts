import { sha256 } from '@noble/hashes/sha2.js'
import { toHex, utf8 } from '../bytes.ts'
import { canonicalJson } from '../canonical-json.ts'
import type { Entity } from './entities.ts'

/** Metadata from storing and syncing, which the author did not write. */
const NOT_CONTENT = ['revision', 'dirty', 'localOnly', 'seq', 'updatedBy']

/** A hash that identifies this version of a record. Ignores stored passwords. */
export function entityStamp(entity: Entity): string {
  const content = contentOf(entity)
  if ('config' in entity) {
    const { proxy } = entity.config
    content.config = { ...entity.config, password: undefined, proxy: proxy && { ...proxy, password: undefined } }
  }
  return textHash(canonicalJson(content))
}

export function contentOf(record: object): Record<string, unknown> {
  return Object.fromEntries(Object.entries(record).filter(([field]) => !NOT_CONTENT.includes(field)))
}

export function textHash(text: string): string {
  return toHex(sha256(utf8(text)))
}

/** An id that every device derives from the same text. */
export function idFromText(text: string): string {
  const hash = textHash(text)
  const parts = [
    hash.slice(0, 8),
    hash.slice(8, 12),
    `8${hash.slice(13, 16)}`,
    `8${hash.slice(17, 20)}`,
    hash.slice(20, 32),
  ]
  return parts.join('-')
}
