import type { Entity, Vault } from '#core-model/records/entities'
import type { EffectivePolicy } from '#core-model/policy/policy'
import type { PolicyScope } from '#core-model/policy/policy-catalogue'
import type { PromptKind, PromptPayload, PromptResponse } from '#core-model/connect/prompts'
import type { ConnectContext } from '#core-model/hosts/resolve-host'
import type { Settings } from '#core-model/settings/settings'
import { isRecord } from '#crypto/envelope'
import type { CoreClient } from '#rpc/client'
import type { KeyMaterial } from '#rpc/types'
import type { EntityService, SaveOptions } from '#services/context'
import type { People } from '#services/people'

/** All that the session services reach outside themselves. Its answers are never kept: they are asked anew. */
export interface SessionDeps {
  core: CoreClient
  entities: Pick<EntityService, 'get' | 'list'>
  writer: {
    save(entity: Entity, options?: Pick<SaveOptions, 'approve'>): Promise<unknown>
    /** Nothing comes between the reading and the writing. A change that gives nothing writes nothing. */
    update(
      id: string,
      change: (stored: Entity) => Entity | undefined,
      options?: Pick<SaveOptions, 'approve'>,
    ): Promise<void>
  }
  prompts: Prompts
  /** JSON values of this device. */
  meta: { get(key: string): Promise<unknown>; set(key: string, value: unknown): Promise<void> }
  people: People
  clock(this: void): number
  settings(): Settings
  vaults(): Promise<Vault[]>
  /** Fails for a team whose policy cannot be read on this device. */
  policy(scope: PolicyScope): EffectivePolicy
  connectContext(hostId: string): Promise<ConnectContext>
  linkedConnect?(hostId: string): Promise<LinkedConnect | null>
  /** Nothing stands for the system's own agent. */
  agentPath?(): string | undefined
}

export interface Prompts {
  /** Fails with "PROMPT_TIMEOUT" or "PROMPT_CANCELLED". The signal withdraws the question. */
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

/** A value of this device that holds something for each id. Empty when there is none. */
export async function readRecord(meta: SessionDeps['meta'], key: string): Promise<Record<string, unknown>> {
  const value = await meta.get(key)
  return isRecord(value) ? value : {}
}
