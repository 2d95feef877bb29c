import type { Vault } from './entities.ts'

/** The vault of the person's own data: the account's, or else the first local one. */
export function personalVault(vaults: readonly Vault[]): Vault | undefined {
  return vaults.find(({ kind }) => kind === 'personal') ?? vaults.find(({ kind }) => kind === 'local')
}
