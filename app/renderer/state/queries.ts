import {
  type Query,
  QueryClient,
  type QueryKey,
  queryOptions,
  replaceEqualDeep,
  skipToken,
  useQuery,
} from '@tanstack/react-query'
import type { InvokeAnswer } from '#contract/ipc/invoke'
import type { EntityView } from '#contract/ipc/views/entities'
import type { EntityType } from '#core-model/base'
import type { Host } from '#core-model/hosts/hosts'
import { TaskQueue } from '#core-model/task-queue'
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

/** Tells the lists of records from what else depends on records of a type. */
export const RECORDS = {}

export function entitiesQuery<Type extends EntityType>(type: Type, vaultId?: string) {
  return queryOptions({
    queryKey: queryKeys.entityList(type, vaultId),
    queryFn: async () => (await invoke('entities.list', { type, ...(vaultId && { vaultId }) })) as EntityView<Type>[],
    // The main process reports every change.
    staleTime: Infinity,
    structuralSharing: (old, next) => keepEqual(old as EntityView[] | undefined, next as EntityView[]),
    meta: RECORDS,
  })
}

/** Comparing all members of 20,000 hosts that have moved, and so have new ids, would take several frames. */
function keepEqual(old: readonly EntityView[] | undefined, next: EntityView[]): readonly EntityView[] {
  if (!old) return next
  const kept = next.map((record, at) => (old[at]?.id === record.id ? replaceEqualDeep(old[at], record) : record))
  return kept.length === old.length && kept.every((record, at) => record === old[at]) ? old : kept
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

/** Sixty tabs may ask for their hosts at once, and the next key would wait for all of the answers. */
const resolving = new TaskQueue()

export const resolvedHostQuery = (hostId: string | null) =>
  queryOptions({
    queryKey: ['hosts.resolve', hostId],
    queryFn: hostId ? () => resolving.run(() => invoke('hosts.resolve', { hostId })) : skipToken,
    staleTime: Infinity,
  })

/** The inherited and own settings of a host. Disabled without an id. */
export const useResolvedHost = (hostId: string | null) => useQuery(resolvedHostQuery(hostId))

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
  function invalidate(queryKey: QueryKey = [], predicate: (query: Query) => boolean = () => true): void {
    for (const query of findUnanswered(client, queryKey).filter(predicate))
      void query.fetch().then(
        () => client.invalidateQueries({ queryKey: query.queryKey, exact: true }),
        () => {},
      )
    void client.invalidateQueries({ queryKey, predicate })
  }
  const refreshList = listRefresher(client)
  let lastStatus: string | undefined
  return stopAll(
    on('sync.state', ({ status }) => {
      invalidate(queryKeys.vaults)
      if (status !== lastStatus && status !== 'syncing') {
        invalidate(['teams'])
        // Another device may have changed the profile.
        invalidate(ACCOUNT_STATUS_KEY)
      }
      lastStatus = status
    }),
    on('account.changed', () => {
      // Removed at once: the safety number of another account would be read out as one's own.
      const isStatus = ([, part]: QueryKey) => part === ACCOUNT_STATUS_KEY[1]
      void client.resetQueries({ predicate: ({ queryKey }) => OF_ACCOUNT.includes(queryKey[0]) && !isStatus(queryKey) })
      invalidate(ACCOUNT_STATUS_KEY)
    }),
    on('entities.changed', ({ types, ids }) => {
      invalidate(queryKeys.vaults)
      for (const type of new Set(types)) void refreshList(type, ids)
      if (types.includes('session_log')) invalidate(['logs.list'])
      const inputs = types.filter((type) => RESOLVE_INPUTS.has(type))
      const areHosts = ids.length > 0 && inputs.every((type) => type === 'host')
      if (inputs.length > 0) invalidate(['hosts.resolve'], areHosts ? dependsOn(ids) : undefined)
    }),
    onAppUnblocked(() => invalidate()),
  )
}

/**
 * Whether a resolved host depends on one of these hosts: on itself, or on a jump host. Each host is saved after its first
 * connect, and sixty may be open. The key of a route also has an address, and the jump hosts have their own.
 */
const dependsOn =
  (hostIds: readonly string[]) =>
  ({ queryKey: [, hostId, address], state }: Query): boolean => {
    const { hostChain } = (state.data ?? {}) as Partial<InvokeAnswer<'hosts.resolve'>>
    return address !== undefined || [hostId, ...(hostChain?.value ?? [])].some((id) => hostIds.includes(id as string))
  }

/**
 * Queries whose answer may be from before a change, but would pass for current: the client does not ask again before the
 * first answer is there, nor for what nothing shows. `fetch` returns the running request.
 */
const findUnanswered = (client: QueryClient, queryKey: QueryKey) =>
  client.getQueryCache().findAll({
    queryKey,
    fetchStatus: 'fetching',
    predicate: (query) => query.state.data === undefined || !query.isActive(),
  })

/** Reading more of them would take as long as reading the whole list. */
const FETCHED_ALONE = 500

/**
 * Fetches what has changed in a list, one request at a time and once more for all changes that happened meanwhile. The
 * main process finishes a request even if nobody waits for it any more, so a stream of changes would pile up requests
 * and never show a result. Without ids, all records have changed.
 */
function listRefresher(client: QueryClient): (type: EntityType, ids: readonly string[]) => Promise<void> {
  const reading = new Set<EntityType>()
  const changed = new Map<EntityType, readonly string[]>()
  return async (type, ids) => {
    const waiting = changed.get(type) ?? ids
    changed.set(type, waiting.length > 0 && ids.length > 0 ? [...new Set([...waiting, ...ids])] : [])
    if (reading.has(type)) return
    reading.add(type)
    for (let next = changed.get(type); next; next = changed.get(type)) {
      changed.delete(type)
      await Promise.allSettled(findUnanswered(client, ['entities', type]).map((query) => query.fetch()))
      const isDone = await fetchRecords(client, type, next)
      await client.invalidateQueries({
        queryKey: ['entities', type],
        predicate: ({ meta }) => !isDone || meta !== RECORDS,
      })
    }
    reading.delete(type)
  }
}

/**
 * Puts single records into the cached lists: reading 20,000 again for each of them would keep the window busy for
 * several frames. Returns false if the lists have to be read as a whole.
 */
async function fetchRecords(client: QueryClient, type: EntityType, ids: readonly string[]): Promise<boolean> {
  const lists = client
    .getQueryCache()
    .findAll({ queryKey: ['entities', type], predicate: ({ meta }) => meta === RECORDS })
  const isCurrent = lists.every(
    ({ state }) => state.status === 'success' && state.fetchStatus === 'idle' && !state.isInvalidated,
  )
  if (!isCurrent || ids.length === 0 || ids.length > FETCHED_ALONE) return false
  if (lists.length === 0) return true
  const records = await invoke('entities.list', { type, ids: [...ids] }).catch(() => undefined)
  if (!records) return false
  const gone = new Set(ids)
  for (const { queryKey } of lists) {
    const [, , vaultId] = queryKey
    client.setQueryData<EntityView[]>(
      queryKey,
      (list) =>
        list && withRecords(list, vaultId ? records.filter((record) => record.vaultId === vaultId) : records, gone),
    )
  }
  return true
}

/** Replaces records in their places, adds new ones at the end, and removes those of `ids` that no longer exist. */
function withRecords(
  list: readonly EntityView[],
  records: readonly EntityView[],
  ids: ReadonlySet<string>,
): EntityView[] {
  const newest = new Map(records.map((record) => [record.id, record]))
  const kept = list.flatMap((record) => {
    const replacement = newest.get(record.id)
    newest.delete(record.id)
    return replacement ?? (ids.has(record.id) ? [] : record)
  })
  return [...kept, ...newest.values()]
}
