import { createHash } from 'node:crypto'
import { utf8 } from '#core-model/bytes'
import { canonicalJson } from '#core-model/canonical-json'
import { openEnvelope, sealEnvelope } from '#crypto/envelope'
import { CONTEXTS } from '#crypto/labels'
import { isCryptoError } from '#crypto/provider'
import { mapInSlices } from '#store/time-slice'
import type { ServiceContext } from '../context.ts'
import type { BackupPayload } from './payload.ts'

// Everybody who has seen a backup knows the ids of its vaults. Only the key of a vault proves that its content comes
// from somebody who can write there anyway.

type Content = BackupPayload['vaults'][number]

/** Adds the proof of where the content comes from. A vault in a synced folder has no key, and uses the profile's. */
export async function withOrigin<Vault extends Content>(
  { store, crypto }: ServiceContext,
  content: Vault,
  device: unknown,
): Promise<Vault & { origin: string }> {
  const { id } = content.vault
  const digest = await digestOf(content, device)
  const [keyVersion, key] = [...(await store.getVaultKeys(id))].sort(([a], [b]) => a - b).at(-1) ?? [0, undefined]
  const sealed = key
    ? sealEnvelope(crypto, key, keyVersion, originAd(id), digest)
    : await store.sealSnapshot(rowIdOf(id), [digest])
  return { ...content, origin: Buffer.from(sealed).toString('base64') }
}

/** False for backups of earlier versions, which have no proof. */
export async function hasOwnOrigin(
  { store, crypto }: ServiceContext,
  content: Content,
  device: unknown,
): Promise<boolean> {
  const { vault, origin } = content
  if (origin === undefined) return false
  const keys = await store.getVaultKeys(vault.id)
  const keyFor = (version: number) => {
    const key = keys.get(version)
    return key && { key, ad: originAd(vault.id) }
  }
  const sealed = Buffer.from(origin, 'base64')
  try {
    const digest = keys.size > 0 ? openEnvelope(crypto, sealed, keyFor) : store.openSnapshot(rowIdOf(vault.id), sealed)
    return Buffer.from(digest).equals(await digestOf(content, device))
  } catch (error) {
    if (isCryptoError(error)) return false
    throw error
  }
}

const originAd = (vaultId: string) => utf8(`${CONTEXTS.backupOrigin}|${vaultId}`)
const rowIdOf = (vaultId: string) => `backup-origin|${vaultId}`

async function digestOf({ vault, entities }: Content, device: unknown): Promise<Buffer> {
  const hash = createHash('sha256').update(canonicalJson([vault.id, device ?? null]))
  await mapInSlices(entities, (entity) => void hash.update(`\n${canonicalJson(entity)}`))
  return hash.digest()
}
