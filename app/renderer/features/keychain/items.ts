import { recordName } from '#core-model/records/record-name'
import { findIn } from '#core-model/records/vault-records'
import { compareNames } from '../../format/collate.ts'
import { type CertificateView, type IdentityView, type KeyView, keyTypeLabel } from '../../keys/key-facts.ts'
import type { Searchable } from '../../kit/screens/record-list.ts'
import type { Intents } from '../../state/intents.ts'

export type KeychainTab = NonNullable<Intents['keychain']['tab']>
export type ListTab = Exclude<KeychainTab, 'hardware'>
export type KeychainItem = KeyView | IdentityView | CertificateView
export type KeysById = ReadonlyMap<string, KeyView>

export const TAB_OF = { key: 'keys', identity: 'identities', certificate: 'certificates' } as const

/** In list order. */
export function searchableItems(items: readonly KeychainItem[], keys: KeysById): Searchable<KeychainItem>[] {
  return items
    .toSorted((a, b) => compareNames(recordName(a), recordName(b)))
    .map((row) => ({ row, text: searchFields(row, keys).join(' ') }))
}

function searchFields(item: KeychainItem, keys: KeysById): (string | undefined)[] {
  if (item.type === 'key') return [item.label, item.comment, item.fingerprintSha256, keyTypeLabel(item), item.keyType]
  const keyLabel = findIn(item.vaultId, keys, item.keyId)?.label
  return item.type === 'identity'
    ? [item.label, item.username, keyLabel]
    : [item.keyIdField, item.serial, ...item.principals, keyLabel]
}
