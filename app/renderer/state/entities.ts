import { queryOptions, skipToken, useQuery } from '@tanstack/react-query'
import { useCallback } from 'react'
import { useTranslation } from 'react-i18next'
import type { EntityInput, EntityView, OpenedEntity } from '#contract/ipc/views/entities'
import type { EntityType } from '#core-model/base'
import { newRecord } from '#core-model/ids'
import { isVelmarchError } from '#core-model/errors'
import { isSharedVault } from '#core-model/records/approvals'
import type { Vault } from '#core-model/records/entities'
import { FIRST_VAULT_NAME, personalVault } from '#core-model/records/personal-vault'
import { isEditable } from '#core-model/records/rights'
import { invoke } from '../bridge.ts'
import { i18n } from '../i18n/i18n.ts'
import { oncePerList } from './once-per-list.ts'
import { entitiesQuery, queryKeys, useAccountStatus, useEntities } from './queries.ts'

/** These list the records of all vaults, or of the given one. */
export const useHosts = (vaultId?: string) => useEntities('host', vaultId)
export const useGroups = (vaultId?: string) => useEntities('group', vaultId)
export const useTags = (vaultId?: string) => useEntities('tag', vaultId)
export const useIdentities = () => useEntities('identity')
export const useKeysList = () => useEntities('key')
export const useCertificates = () => useEntities('certificate')
export const useKnownHosts = () => useEntities('known_host')
export const useSnippetsList = () => useEntities('snippet')
export const useConnectionHistory = () => useEntities('connection_history')

export function useVaults() {
  const nameOf = useVaultName()
  const select = useCallback(
    (vaults: Vault[]) => vaults.map((vault) => ({ ...vault, name: nameOf(vault.name, isSharedVault(vault)) })),
    [nameOf],
  )
  return useQuery({ ...vaultsQuery, select })
}

export const vaultsQuery = queryOptions({ queryKey: queryKeys.vaults, queryFn: () => invoke('vaults.list') })

/** A person's own vault is made with an English name, and shown in the window's language until it gets another one. */
export const vaultName = (name: string, isShared: boolean, t = i18n.t): string =>
  name === FIRST_VAULT_NAME && !isShared ? t('common:vault.personal') : name

export function useVaultName() {
  const { t } = useTranslation()
  return useCallback((name: string, isShared: boolean) => vaultName(name, isShared, t), [t])
}

/** The person's own logins for hosts in shared vaults. */
export function usePersonalCredentials() {
  const { data: vaults } = useVaults()
  const home = personalVault(vaults ?? [])
  return useQuery({ ...entitiesQuery('personal_credential', home?.id), enabled: home !== undefined })
}

/** Tells the person's own records in shared vaults from those of teammates, by whom the account server names. */
export function useIsOwn(): (record: { vaultId: string; updatedBy?: string | undefined }) => boolean {
  const home = personalVault(useVaults().data ?? [])?.id
  const me = useAccountStatus().data?.user?.id
  return useCallback(
    ({ vaultId, updatedBy }) => vaultId === home || updatedBy === undefined || updatedBy === me,
    [home, me],
  )
}

/** The common fields of a new record in the personal vault. */
export async function newPersonalRecord() {
  const vault = personalVault(await invoke('vaults.list'))
  if (!vault) throw new Error(i18n.t('errors:VAULT_NOT_FOUND_gone'))
  return newRecord(vault.id, Date.now())
}

export function isViewOnly(vaults: readonly Vault[] | undefined, vaultId: string | null | undefined): boolean {
  const vault = vaults?.find(({ id }) => id === vaultId)
  return vault !== undefined && !isEditable(vault)
}

export const useViewOnly = (vaultId: string | null | undefined): boolean => isViewOnly(useVaults().data, vaultId)

const NONE: never[] = []
const indexOf = oncePerList(
  (rows: readonly { id: string }[]): ReadonlyMap<string, unknown> => new Map(rows.map((row) => [row.id, row])),
)

/** The same index for all who ask: a detail is mounted anew for every row that a cursor passes. */
export function byId<Row extends { id: string }>(rows: readonly Row[] = NONE): ReadonlyMap<string, Row> {
  // The index has exactly the rows that it was made from.
  return indexOf(rows) as ReadonlyMap<string, Row>
}

interface EntityOf<Type extends EntityType> {
  id: string
  type: Type
}

/**
 * The one way to change a stored record. `opened` is the version that the person has seen. What others have changed
 * since is kept, and if it is the same field, both versions are.
 */
export async function updateEntity<Type extends EntityType>(
  opened: OpenedEntity<Type>,
  edited: EntityInput & { type: Type },
): Promise<EntityView<Type>> {
  return (await invoke('entities.save', { entity: edited, opened })) as EntityView<Type>
}

/** For what a person has written in a form: if the record was deleted meanwhile, it is created again. */
export async function saveWritten<Type extends EntityType>(
  opened: OpenedEntity<Type>,
  edited: EntityInput & { type: Type },
): Promise<EntityView<Type>> {
  try {
    return await updateEntity(opened, edited)
  } catch (error) {
    if (!isVelmarchError(error, 'NOT_FOUND')) throw error
    return (await invoke('entities.save', { entity: edited })) as EntityView<Type>
  }
}

/**
 * The newest version of the record that a form edits, from whichever vault it is in by now. Undefined until it is
 * loaded, null once it was deleted.
 */
export function useNewest<Type extends EntityType>(edited: EntityOf<Type> | null | undefined) {
  return useQuery({
    queryKey: ['entities', edited?.type, 'newest', edited?.id],
    queryFn: edited
      ? () => invoke('entities.get', { id: edited.id, isFollowed: true }) as Promise<EntityView<Type> | null>
      : skipToken,
    // A form that opens later must not begin with what this one has seen.
    gcTime: 0,
  }).data
}
