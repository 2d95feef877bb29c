import type { Entity, Vault } from '#core-model/records/entities'
import type { EffectivePolicy } from '#core-model/policy/policy'
import type { PolicyScope } from '#core-model/policy/policy-catalogue'
import type { PromptKind, PromptPayload, PromptResponse } from '#core-model/connect/prompts'
import type { ConnectContext } from '#core-model/hosts/resolve-host'
import type { Settings } from '#core-model/settings/settings'
import { TaskQueue } from '#core-model/task-queue'
import { isRecord } from '#crypto/envelope'
import type { CoreClient } from '#rpc/client'
import type { KeyMaterial } from '#rpc/types'
import type { EntityService, SaveOptions } from '#services/context'
import type { HistoryService } from '#services/history'
import type { People } from '#services/people'

/**
 * Everything outside that the session services use. The results must not be cached, because they can change at any
 * time.
 */
export interface SessionDeps {
  core: CoreClient
  entities: Pick<EntityService, 'exists' | 'find' | 'get' | 'list' | 'listAll'>
  writer: {
    save(entity: Entity, options?: Pick<SaveOptions, 'ownEdit'>): Promise<unknown>
    /**
     * Reads, changes and writes in one step. Returns false if the record is gone or `change` returned nothing: nothing
     * is then written.
     */
    update(
      id: string,
      change: (stored: Entity) => Entity | undefined,
      options?: Pick<SaveOptions, 'ownEdit'>,
    ): Promise<boolean>
  }
  history: Pick<HistoryService, 'addCommand' | 'addConnection' | 'commandsOf'>
  prompts: Prompts
  /** JSON values that are stored on this device only. */
  meta: { get(key: string): Promise<unknown>; set(key: string, value: unknown): Promise<void> }
  people: People
  clock(this: void): number
  /** See `SettledTime`: what is too old by this may be deleted. */
  settledTime(this: void): Promise<number>
  settings(): Settings
  vaults(): Promise<Vault[]>
  /** Throws if the policy of a team cannot be determined on this device. */
  policy(scope: PolicyScope): EffectivePolicy
  connectContext(hostId: string): Promise<ConnectContext>
  /** Null for a host that is not linked to the person's ssh config. */
  linkedConnect(hostId: string): Promise<LinkedConnect | null>
  /** Undefined means the system's own agent. */
  agentPath?(): string | undefined
}

export interface Prompts {
  /** Rejects with "PROMPT_TIMEOUT" or "PROMPT_CANCELLED". Aborting the signal withdraws the question. */
  request<Kind extends PromptKind>(
    kind: Kind,
    payload: PromptPayload<Kind>,
    signal?: AbortSignal,
  ): Promise<PromptResponse<Kind>>
}

/** What the person's ssh config adds to a host that is linked to it. */
export interface LinkedConnect {
  defaultUsername: string
  proxyCommand?: string
  identitiesOnly?: boolean
  keys?: KeyMaterial[]
}

/** Reads a stored object with an entry for each id. Empty if there is none. */
export async function readRecord(meta: SessionDeps['meta'], key: string): Promise<Record<string, unknown>> {
  const value = await meta.get(key)
  return isRecord(value) ? value : {}
}

const changes = new TaskQueue()

/** One change at a time: all entries are stored as one value, so simultaneous changes would overwrite each other. */
export function changeRecord(
  meta: SessionDeps['meta'],
  key: string,
  change: (entries: Record<string, unknown>) => Promise<Record<string, unknown>>,
): Promise<void> {
  return changes.run(async () => meta.set(key, await change(await readRecord(meta, key))))
}

/** The entries of records that still exist. */
export async function withoutDeleted(
  entities: Pick<SessionDeps['entities'], 'exists'>,
  entries: Record<string, unknown>,
): Promise<Record<string, unknown>> {
  const kept: Record<string, unknown> = {}
  for (const [id, entry] of Object.entries(entries)) if (await entities.exists(id)) kept[id] = entry
  return kept
}
