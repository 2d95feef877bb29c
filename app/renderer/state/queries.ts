import { QueryClient, type QueryKey, queryOptions, skipToken, useQuery } from '@tanstack/react-query'
import type { EntityView } from '#contract/ipc/views/entities'
import type { EntityType } from '#core-model/base'
import type { Host } from '#core-model/hosts/hosts'
import { invoke, on } from '../bridge.ts'
import { stopAll } from './subscriptions.ts'
import { onAppUnblocked } from './lock.ts'
import { sshRouteTo } from './ssh-route.ts'

const ACCOUNT_STATUS_KEY = ['account', 'status'] as const
export const TEAMS_KEY = ['teams', 'list'] as const
/** The first parts of the keys of everything that belongs to the signed-in account. */
const OF_ACCOUNT: readonly unknown[] = ['account', 'teams', 'teamReports', 'sync']
const TEAMS_STALE_MS = 10_000
/** How long team data stays fresh, so that opening a team screen fetches it only once. */
export const TEAMS_OPEN_STALE_MS = 2000

export const queryKeys = {
  entities: ['entities'] as const,
  entityList: (type: EntityType, vaultId?: string) => ['entities', type, vaultId ?? null] as const,
  vaults: ['vaults'] as const,
}

/** A change of one of these types can change the resolved settings of any host, or which references are missing. */
const RESOLVE_INPUTS: ReadonlySet<EntityType> = new Set([
  'host',
  'group',
  'identity',
  'key',
  'certificate',
  'personal_credential',
  'snippet',
] as const)

export function createQueryClient(): QueryClient {
  // The main process answers even if the machine is offline.
  const networkMode = 'always'
  return new QueryClient({
    defaultOptions: {
      queries: { staleTime: 30_000, retry: false, refetchOnWindowFocus: false, networkMode },
      mutations: { networkMode },
    },
  })
}

export const queryClient = createQueryClient()

export function entitiesQuery<Type extends EntityType>(type: Type, vaultId?: string) {
  return queryOptions({
    queryKey: queryKeys.entityList(type, vaultId),
    queryFn: async () => (await invoke('entities.list', { type, ...(vaultId && { vaultId }) })) as EntityView<Type>[],
  })
}

/** The records of all vaults, or of the given one. */
export const useEntities = <Type extends EntityType>(type: Type, vaultId?: string) =>
  useQuery(entitiesQuery(type, vaultId))

export const useAccountStatus = () =>
  useQuery({ queryKey: ACCOUNT_STATUS_KEY, queryFn: () => invoke('account.status') })

/** Call this after a request that has changed the account, or signed in or out. */
export const refreshAccountStatus = (): void => void queryClient.invalidateQueries({ queryKey: ACCOUNT_STATUS_KEY })

export const useTeams = (staleTime = TEAMS_STALE_MS) =>
  useQuery({ queryKey: TEAMS_KEY, queryFn: () => invoke('teams.list'), staleTime })

/** The inherited and own settings of a host. Disabled without an id. */
export const useResolvedHost = (hostId: string | null) =>
  useQuery({
    queryKey: ['hosts.resolve', hostId],
    queryFn: hostId ? () => invoke('hosts.resolve', { hostId }) : skipToken,
    staleTime: Infinity,
  })

/** The address is part of the key because a changed host arrives only after its route was fetched again. */
export const useSshRoute = (host: Pick<Host, 'id' | 'address'> | undefined) =>
  useQuery({
    queryKey: ['hosts.resolve', host?.id, host?.address],
    queryFn: host ? () => sshRouteTo(host) : skipToken,
    staleTime: Infinity,
  }).data

export const useAppInfo = (enabled = true) =>
  useQuery({ queryKey: ['app', 'info'], queryFn: () => invoke('app.info'), staleTime: 0, enabled })

/** Marks cached answers as stale when the main process reports a change, and all of them after an unlock. */
export function subscribeEntityInvalidation(client: QueryClient): () => void {
  const invalidate = (...queryKey: string[]) => void client.invalidateQueries({ queryKey })
  const refreshList = listRefresher(client)
  let lastStatus: string | undefined
  return stopAll(
    on('sync.state', ({ status }) => {
      invalidate('vaults')
      if (status !== lastStatus && status !== 'syncing') {
        invalidate('teams')
        // Another device may have changed the profile.
        invalidate(...ACCOUNT_STATUS_KEY)
      }
      lastStatus = status
    }),
    on('account.changed', () => {
      // Removed at once: the safety number of another account would be read out as one's own.
      const isStatus = ([, part]: QueryKey) => part === ACCOUNT_STATUS_KEY[1]
      void client.resetQueries({ predicate: ({ queryKey }) => OF_ACCOUNT.includes(queryKey[0]) && !isStatus(queryKey) })
      invalidate(...ACCOUNT_STATUS_KEY)
    }),
    on('entities.changed', ({ types }) => {
      invalidate('vaults')
      for (const type of new Set(types)) void refreshList(type)
      if (types.includes('session_log')) invalidate('logs.list')
      if (types.some((type) => RESOLVE_INPUTS.has(type))) invalidate('hosts.resolve')
    }),
    onAppUnblocked(() => invalidate()),
  )
}

/**
 * Fetches a list once at a time, and once more for all changes that happened meanwhile. The main process finishes a
 * request even if nobody waits for it any more, so a stream of changes would pile up requests and never show a result.
 */
function listRefresher(client: QueryClient): (type: EntityType) => Promise<void> {
  const reading = new Set<EntityType>()
  const changed = new Set<EntityType>()
  return async (type) => {
    changed.add(type)
    if (reading.has(type)) return
    reading.add(type)
    while (changed.delete(type)) await client.invalidateQueries({ queryKey: ['entities', type] })
    reading.delete(type)
  }
}
