import { sha256 } from '@noble/hashes/sha2.js'
import { z } from 'zod'
import { toHex, utf8 } from '../bytes.ts'
import { canonicalJson } from '../canonical-json.ts'
import type { Entity } from './entities.ts'

/** The name under which a device stores the edits that its user made to shared records, by record id. */
export const OWN_EDITS_META = 'teamHosts.ownWrites'
export const STAMPED_TYPES: ReadonlySet<string> = new Set(['host', 'group', 'snippet', 'identity'])

/** More edits between two connections to a host only mean that the person is asked about them. */
const MAX_SINCE = 32

/** Only the person's own edits lie between the versions `since` and this one. An empty text is the time before it. */
const OwnEdits = z.object({ version: z.string(), since: z.array(z.string()) })
type OwnEdits = z.infer<typeof OwnEdits>

/** Adds an edit. Those before it count only if nobody else has changed the record in between. */
export function withOwnEdit(known: unknown, before: string | undefined, version: string): OwnEdits {
  const { data: last } = OwnEdits.safeParse(known)
  const earlier = last?.version === before ? last?.since : undefined
  return { version, since: [before ?? '', ...(earlier ?? [])].slice(0, MAX_SINCE) }
}

/** Whether only the person has changed a record since an earlier version, or since it was created. */
export function isOwnWork(known: unknown, before: string | undefined, version: string | undefined): boolean {
  const { data: last } = OwnEdits.safeParse(known)
  return last !== undefined && last.version === version && last.since.includes(before ?? '')
}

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
