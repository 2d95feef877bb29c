/*
 * Turns a group's stored cloud sync settings into form values, checks those values, and builds the
 * settings to store from them. Typed credentials take a separate path: they go over the bridge
 * with the group id and are not copied into the config. Setting or clearing them invalidates one
 * query, so that the status hook asks again whether the group has any.
 */
import { skipToken, useQuery } from '@tanstack/react-query'
import { AWS_REGION_RE, type CloudSyncConfig } from '#core-model/hosts/hosts'
import { invoke } from '../../../../bridge.ts'
import { queryClient } from '../../../../state/queries.ts'

/** Windows never get stored credentials: their three fields start empty, and stay unchanged if left empty. */
export type CloudDraft = ReturnType<typeof initialCloudDraft>

const DEFAULT_REFRESH_MINUTES = 60

export const initialCloudDraft = (stored: CloudSyncConfig | undefined) => ({
  enabled: stored?.enabled ?? false,
  provider: stored?.provider ?? 'aws-ec2',
  region: stored?.regions?.[0] ?? '',
  filter: stored?.filter ?? '',
  refreshMinutes: stored?.refreshMinutes ?? DEFAULT_REFRESH_MINUTES,
  accessKeyId: '',
  secretAccessKey: '',
  sessionToken: '',
})

/** `isSupplied`: syncing works without new credentials. */
export function cloudDraftError(draft: CloudDraft, isSupplied: boolean) {
  if (!draft.enabled) return undefined
  if (!AWS_REGION_RE.test(draft.region)) return 'cloud.errors.region'
  // The id is trimmed because it is sent trimmed, while the secret counts exactly as typed. An id
  // of only spaces beside a secret is therefore an incomplete pair.
  const [hasId, hasSecret] = [draft.accessKeyId.trim() !== '', draft.secretAccessKey !== '']
  if (hasId !== hasSecret) return 'cloud.errors.credentialsIncomplete'
  return hasId || isSupplied ? undefined : 'cloud.errors.credentialsRequired'
}

/** Turning sync off keeps its settings. */
export function cloudSyncFromDraft(
  draft: CloudDraft,
  stored: CloudSyncConfig | undefined,
): CloudSyncConfig | undefined {
  if (!draft.enabled && !stored) return undefined
  const { enabled, provider, region, refreshMinutes } = draft
  // Validation skips a draft that is turned off, so its region may be invalid here. The stored
  // regions then stay as they are.
  const config = {
    ...stored,
    enabled,
    provider,
    refreshMinutes,
    ...(AWS_REGION_RE.test(region) && { regions: [region] }),
  }
  // The config began as a copy of the stored one, so an emptied filter has to be deleted or the
  // old one would come back.
  if (draft.filter.trim()) config.filter = draft.filter.trim()
  else delete config.filter
  return config
}

export async function saveCloudCredentials(groupId: string, draft: CloudDraft): Promise<void> {
  const { enabled, secretAccessKey, sessionToken, region } = draft
  const accessKeyId = draft.accessKeyId.trim()
  // Empty credential fields mean no change, so nothing is sent.
  if (!enabled || !accessKeyId || !secretAccessKey) return
  // An empty token spreads to nothing, which leaves the key out of the request.
  const token = sessionToken && { sessionToken }
  await invoke('cloud.credentials.set', { groupId, accessKeyId, secretAccessKey, region, ...token })
  await refreshStatus(groupId)
}

export async function clearCloudCredentials(groupId: string): Promise<void> {
  await invoke('cloud.credentials.clear', { groupId })
  await refreshStatus(groupId)
}

/** Whether this device has credentials for the group. */
export function useCloudCredentialStatus(groupId: string | undefined): boolean {
  // Without a group id no request is made. The result is false then, and also while the first
  // answer is pending.
  const { data } = useQuery({
    queryKey: statusKey(groupId),
    queryFn: groupId ? () => invoke('cloud.credentials.status', { groupId }) : skipToken,
  })
  return data?.configured ?? false
}

const statusKey = (groupId: string | undefined) => ['cloud', 'credentials', groupId]
const refreshStatus = (groupId: string) => queryClient.invalidateQueries({ queryKey: statusKey(groupId) })
