import { z } from 'zod'
import type { InvokeAnswer } from '#contract/ipc/invoke'
import { errorWithText } from '#core-model/error-text'
import { newRecord } from '#core-model/ids'
import { internalError, messageOf } from '#core-model/errors'
import type { CloudSyncConfig, Group, Host } from '#core-model/hosts/hosts'
import { createLogger } from '#core-model/logger'
import { TaskQueue } from '#core-model/task-queue'
import { cutText } from '#core-model/text/cut-text'
import { globMatches } from '#core-model/text/glob'
import { idFromText } from '#core-model/records/stamps'
import { claimIds } from '#store/claim-ids'
import { cloudCredentialSecretNames } from '#services/credentials/cloud-secrets'
import type { EntityService } from '#services/context'
import { subtreeOf } from '#services/hosts/hosts'
import type { AwsCredentials } from './aws-signature.ts'
import { assertAwsRegion, describeInstances, type Ec2Instance } from './ec2.ts'

export const PROVIDERS: InvokeAnswer<'cloud.providers.list'> = [
  { id: 'aws-ec2', name: 'AWS EC2', available: true },
  { id: 'aws-lightsail', name: 'AWS Lightsail', available: false },
  { id: 'digitalocean', name: 'DigitalOcean', available: false },
  { id: 'azure', name: 'Azure', available: false },
]

const DEFAULT_REGION = 'us-east-1'
const DEFAULT_REFRESH_MINUTES = 15
const TICK_MS = 60_000

/**
 * The name under which a device stores when it has last refreshed each group. In the synced groups themselves, each
 * refresh would be an edit, which wakes all other devices and conflicts with theirs.
 */
const REFRESHED_META = 'cloud.refreshedAt'
const RefreshTimes = z.record(z.string(), z.number())

const logger = createLogger('cloud')

type PassResult = InvokeAnswer<'cloud.group.sync'>

interface Listed {
  regions: readonly string[]
  /** All that exist there, by id. */
  instances: ReadonlyMap<string, Ec2Instance & { region: string }>
}

/**
 * Keeps the hosts of cloud groups in sync with the instances of their accounts. Never changes anything in the cloud.
 */
export class CloudSyncService {
  readonly #entities: EntityService
  readonly #fetch: typeof fetch
  /** By group id. */
  readonly #passes = new Map<string, TaskQueue>()
  readonly #ending = new AbortController()
  #timer: NodeJS.Timeout | undefined
  #lastFailedId: string | undefined

  constructor(entities: EntityService, http: typeof fetch) {
    this.#entities = entities
    this.#fetch = http
  }

  /** Turns the group into a cloud group for this region. The credentials stay on this device. */
  setCredentials(groupId: string, credentials: AwsCredentials, region: string): Promise<void> {
    return this.#entities.transaction(async (inner) => {
      const group = await groupById(inner, groupId)
      const link = group.cloudSync ?? { provider: 'aws-ec2', enabled: true }
      assertAwsRegion(region)
      await inner.save({ ...group, cloudSync: { ...link, regions: [region] } })
      const { accessKeyId, secretAccessKey, sessionToken } = credentials
      await storeSecrets(inner, groupId, [accessKeyId, secretAccessKey, sessionToken])
    })
  }

  async hasCredentials(groupId: string): Promise<boolean> {
    await groupById(this.#entities, groupId)
    return (await this.#getCredentials(groupId)) !== undefined
  }

  /** When this device has last refreshed the group. */
  async refreshedAt(groupId: string): Promise<number | undefined> {
    return (await refreshTimes(this.#entities))[groupId]
  }

  async clearCredentials(groupId: string): Promise<void> {
    await groupById(this.#entities, groupId)
    await storeSecrets(this.#entities, groupId, [])
  }

  /** Changes no host unless all regions were listed completely. */
  syncGroup(groupId: string, signal?: AbortSignal): Promise<PassResult> {
    const passes = this.#passes.get(groupId) ?? new TaskQueue()
    this.#passes.set(groupId, passes)
    return passes.run(async () => {
      const listed = await this.#listInstances(await cloudGroup(this.#entities, groupId), signal)
      signal?.throwIfAborted()
      // Read again, because the person or another device may have changed the group and its hosts meanwhile.
      return this.#entities.transaction(async (inner) => mirror(inner, await cloudGroup(inner, groupId), listed))
    })
  }

  /** Stops at the first failure. The next call starts after that group, so that it cannot block the others. */
  async refreshDue(): Promise<void> {
    const now = this.#entities.context.clock()
    const groups = await this.#entities.listAll('group')
    const times = await refreshTimes(this.#entities)
    const start = groups.findIndex(({ id }) => id === this.#lastFailedId) + 1
    for (const { id, cloudSync } of [...groups.slice(start), ...groups.slice(0, start)]) {
      if (!cloudSync || !isDue(cloudSync, times[id], now)) continue
      await this.syncGroup(id).catch((error: unknown) => {
        this.#lastFailedId = id
        throw error
      })
    }
  }

  startAutoRefresh(intervalMs = TICK_MS): void {
    const tick = async () => {
      // Failures are shown only if the person starts the sync.
      await this.refreshDue().catch((error: unknown) => logger.debug('refresh failed', { error: messageOf(error) }))
      this.#timer?.refresh()
    }
    this.#timer ??= setTimeout(() => void tick(), intervalMs).unref()
  }

  async dispose(): Promise<void> {
    clearTimeout(this.#timer)
    this.#timer = undefined
    this.#ending.abort()
    await Promise.all(this.#passes.values().map((passes) => passes.settled()))
  }

  async #listInstances({ id, cloudSync }: CloudGroup, cancelled?: AbortSignal): Promise<Listed> {
    const credentials = await this.#getCredentials(id)
    if (!credentials) throw errorWithText('VALIDATION_cloudKeys')
    const regions = cloudSync.regions?.length ? cloudSync.regions : [DEFAULT_REGION]
    const signal = AbortSignal.any([this.#ending.signal, ...(cancelled ? [cancelled] : [])])
    const listed = []
    for (const region of regions)
      for (const instance of await describeInstances(this.#fetch, credentials, region, { signal }))
        listed.push({ ...instance, region })
    return { regions, instances: new Map(listed.map((instance) => [instance.instanceId, instance])) }
  }

  async #getCredentials(groupId: string): Promise<AwsCredentials | undefined> {
    const { secrets } = this.#entities.context.store
    const names = cloudCredentialSecretNames(groupId)
    const [accessKeyId, secretAccessKey, sessionToken] = await Promise.all(names.map((name) => secrets.get(name)))
    return accessKeyId && secretAccessKey
      ? { accessKeyId, secretAccessKey, ...(sessionToken && { sessionToken }) }
      : undefined
  }
}

type CloudGroup = Group & { cloudSync: CloudSyncConfig }

/**
 * Only hosts directly in the group are deleted: the person has sorted the others. A host stays while its instance exists,
 * even if the group's filter or region no longer includes it: it may hold work, and a filter may be mistyped.
 */
async function mirror(entities: EntityService, group: CloudGroup, { regions, instances }: Listed): Promise<PassResult> {
  const now = entities.context.clock()
  const { id: groupId, vaultId } = group
  const hosts = await entities.list('host', vaultId)
  const known = new Set(hosts.flatMap(({ id, cloudRef }) => [id, cloudRef?.instanceId]))
  const groups = await entities.list('group', vaultId)
  const own = subtreeOf(
    groupId,
    groups.filter(({ id, cloudSync }) => id === groupId || !cloudSync),
  )
  const addressOf = ({ publicIp, privateIp, instanceId }: Ec2Instance) => publicIp ?? privateIp ?? instanceId
  for (const host of hosts) {
    const instance = own.has(host.parentGroupId) ? instances.get(host.cloudRef?.instanceId ?? '') : undefined
    // The host of a stopped instance keeps what the person has written, for when it is started again.
    if (!instance || instance.isStopped || host.address === addressOf(instance)) continue
    await entities.save({ ...host, address: addressOf(instance) })
  }

  // Devices that find the same instance at the same time must not create two hosts.
  const sharedId = ({ instanceId }: Ec2Instance) => idFromText(`${vaultId} ${instanceId}`)
  const shared = [...instances.values()].map((instance) => ({ vaultId, id: sharedId(instance) }))
  const ids = await claimIds(entities.context.store, shared)

  const { filter } = group.cloudSync
  const added = []
  for (const instance of instances.values()) {
    const { instanceId, name, region, isStopped } = instance
    const id = ids.local(vaultId, sharedId(instance))
    const isWanted = !isStopped && (!filter || (name !== undefined && globMatches(filter, name)))
    if (!isWanted || known.has(instanceId) || known.has(id)) continue
    const host: Host = {
      ...newRecord(vaultId, now),
      id,
      type: 'host',
      label: cutText(name ?? instanceId, 256),
      address: addressOf(instance),
      parentGroupId: groupId,
      tagIds: [],
      notes: '',
      config: {},
      cloudRef: { provider: 'aws', instanceId, region },
    }
    await entities.save(host)
    added.push(id)
  }
  const isGone = ({ parentGroupId, cloudRef }: Host) =>
    parentGroupId === groupId &&
    cloudRef !== undefined &&
    regions.includes(cloudRef.region) &&
    !instances.has(cloudRef.instanceId)
  const removed = hosts.filter(isGone).map(({ id }) => id)
  await entities.delete(removed)
  await entities.context.store.meta.set(REFRESHED_META, { ...(await refreshTimes(entities)), [groupId]: now })
  return { added, removed }
}

/** By group id. */
async function refreshTimes({ context }: EntityService): Promise<Partial<Record<string, number>>> {
  return RefreshTimes.safeParse(await context.store.meta.get(REFRESHED_META)).data ?? {}
}

function isDue(
  { enabled, refreshMinutes = DEFAULT_REFRESH_MINUTES }: CloudSyncConfig,
  refreshedAt: number | undefined,
  now: number,
): boolean {
  return enabled && (refreshedAt === undefined || now - refreshedAt >= refreshMinutes * 60_000)
}

async function cloudGroup(entities: EntityService, id: string): Promise<CloudGroup> {
  const group = await entities.require(id)
  if (group.type !== 'group') throw internalError('VALIDATION', `${id} is not a group`)
  const { cloudSync } = group
  if (!cloudSync) throw internalError('VALIDATION', `Group ${id} has no cloudSync config`)
  if (cloudSync.provider !== 'aws-ec2')
    throw internalError('NOT_AVAILABLE', `Cloud provider '${cloudSync.provider}' is not implemented yet`)
  return { ...group, cloudSync }
}

async function groupById(entities: EntityService, id: string): Promise<Group> {
  const group = await entities.get(id)
  if (group?.type !== 'group') throw errorWithText('NOT_FOUND_record', { id })
  return group
}

/** Stores values in the order of their names. Undefined deletes one. */
async function storeSecrets({ context }: EntityService, groupId: string, values: (string | undefined)[]) {
  for (const [at, name] of cloudCredentialSecretNames(groupId).entries()) {
    const value = values[at]
    await (value ? context.store.secrets.set(name, value) : context.store.secrets.delete(name))
  }
}
