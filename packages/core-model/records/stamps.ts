import { sha256 } from '@noble/hashes/sha2.js'
import { toHex, utf8 } from '../bytes.ts'
import { canonicalJson } from '../canonical-json.ts'
import type { Entity } from './entities.ts'

/** Where a device keeps the stamps of what its user saved, by record id. */
export const OWN_WRITES_META = 'teamHosts.ownWrites'
export const STAMPED_TYPES: ReadonlySet<string> = new Set(['host', 'group', 'snippet', 'identity'])

/** What storing and synchronising write into a record; its author did not. */
const NOT_CONTENT = ['revision', 'dirty', 'localOnly', 'seq', 'updatedBy']

/** Tells one version of a record from every other, stored passwords aside. */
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
