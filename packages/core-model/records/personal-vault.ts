import type { Vault } from './entities.ts'

/** The stored name of a person's own vault until they choose one. Windows show it in their language. */
export const FIRST_VAULT_NAME = 'Personal'

/** The vault for the person's own data: the account's personal vault, or otherwise the first local one. */
export function personalVault(vaults: readonly Vault[]): Vault | undefined {
  return vaults.find(({ kind }) => kind === 'personal') ?? vaults.find(({ kind }) => kind === 'local')
}
