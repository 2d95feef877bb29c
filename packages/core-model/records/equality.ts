import { canonicalJson } from '../canonical-json.ts'
import type { Host } from '../hosts/hosts.ts'
import type { Entity } from './entities.ts'
import { textHash, writingOf } from './stamps.ts'

const IDS = /[0-9a-f]{8}(?:-[0-9a-f]{4}){3}-[0-9a-f]{12}/gi

/** Ids are random, so no other text is mistaken for one. */
export const replaceIds = (text: string, change: (id: string) => string): string => text.replace(IDS, change)

/**
 * Two records are one only if nothing differs that a person has set. Gives equal records the same key, and others never,
 * so that they are found among thousands. Ids and vaults do not matter: what a record refers to is compared by its own key.
 * Only what leads nowhere, into another vault or in a circle is compared by its id, because in doubt there are two.
 *
 * `placeOf` returns what matters about a jump host to those behind it: a note on one must not make all of them differ.
 */
export function equalityKeys(
  find: (id: string) => Readonly<Entity> | undefined,
  placeOf?: (jumpHost: Readonly<Host>) => string | undefined,
): (record: Readonly<Entity>) => string {
  const keys = new Map<string, string>()
  return function keyOf(record) {
    const known = keys.get(record.id)
    if (known !== undefined) return known
    // For references that lead back here.
    keys.set(record.id, record.id)
    const written = { ...writingOf(record), id: undefined, vaultId: undefined }
    const keyOfTarget = (id: string): string => {
      const target = find(id)
      if (target?.vaultId !== record.vaultId) return id
      const isJumpHost = target.type === 'host' && 'config' in record && record.config.hostChain?.includes(id)
      const place = isJumpHost ? placeOf?.(target) : undefined
      if (place === undefined) return keyOf(target)
      // A password that stays on another computer is known there as the id of the jump host itself.
      return replaceIds(place, (other) => (other === id ? id : keyOfTarget(other)))
    }
    const text = replaceIds(canonicalJson(written), keyOfTarget)
    const key = textHash(text)
    keys.set(record.id, key)
    return key
  }
}
