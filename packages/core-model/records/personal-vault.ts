import type { Vault } from './entities.ts'

/** The vault for the person's own data: the account's personal vault, or otherwise the first local one. */
export function personalVault(vaults: readonly Vault[]): Vault | undefined {
  return vaults.find(({ kind }) => kind === 'personal') ?? vaults.find(({ kind }) => kind === 'local')
}
