import { useQuery } from '@tanstack/react-query'
import type { Vault } from '#core-model/records/entities'
import { personalVault } from '#core-model/records/personal-vault'
import { invoke } from '../bridge.ts'
import { entitiesQuery, queryKeys, useEntities } from './queries.ts'

/** Each of these lists every vault, unless one is named. */
export const useHosts = (vaultId?: string) => useEntities('host', vaultId)
export const useGroups = (vaultId?: string) => useEntities('group', vaultId)
export const useTags = (vaultId?: string) => useEntities('tag', vaultId)
export const useIdentities = () => useEntities('identity')
export const useKeysList = () => useEntities('key')
export const useSnippetsList = () => useEntities('snippet')
export const useConnectionHistory = () => useEntities('connection_history')

export const useVaults = () => useQuery({ queryKey: queryKeys.vaults, queryFn: () => invoke('vaults.list') })

/** The person's own logins for the hosts of shared vaults. */
export function usePersonalCredentials() {
  const { data: vaults } = useVaults()
  const home = personalVault(vaults ?? [])
  return useQuery({ ...entitiesQuery('personal_credential', home?.id), enabled: home !== undefined })
}

export function isViewOnly(vaults: readonly Vault[] | undefined, vaultId: string | null | undefined): boolean {
  return vaults?.find(({ id }) => id === vaultId)?.permission === 'view'
}

export const useViewOnly = (vaultId: string | null | undefined): boolean => isViewOnly(useVaults().data, vaultId)

export function byId<Row extends { id: string }>(rows: readonly Row[] | undefined): Map<string, Row> {
  return new Map(rows?.map((row) => [row.id, row]))
}
