import type { Entity, Vault } from '#core-model/records/entities'
import type { EffectivePolicy } from '#core-model/policy/policy'
import type { PolicyScope } from '#core-model/policy/policy-catalogue'
import type { QuickAddress } from '#core-model/connect/connect-input'
import type { QuickHop } from '#core-model/connect/session-request'
import type { PromptKind, PromptPayload, PromptResponse } from '#core-model/connect/prompts'
import type { Host } from '#core-model/hosts/hosts'
import type { ConnectContext } from '#core-model/hosts/resolve-host'
import type { Settings } from '#core-model/settings/settings'
import type { CoreClient } from '#rpc/client'
import type { KeyMaterial } from '#rpc/types'
import type { DeviceMeta } from '#services/approvals/approvals'
import type { EntityService } from '#services/context'
import type { HistoryService } from '#services/history/history'
import type { KnownHostDraft } from '#services/known-hosts/known-host-drafts'
import type { People } from '#services/account/people'

/**
 * Everything outside that the session services use. The results must not be cached, because they can change at any
 * time.
 */
export interface SessionDeps {
  core: CoreClient
  entities: Pick<EntityService, 'find' | 'get' | 'list' | 'listAll'>
  /** Counts as this device's own work, which needs no approval later. */
  writer: {
    save(entity: Entity): Promise<unknown>
    /**
     * Reads, changes and writes in one step. Returns false if the record is gone or `change` returned nothing: nothing
     * is then written.
     */
    update(id: string, change: (stored: Entity) => Entity | undefined): Promise<boolean>
    /**
     * The same for what a connection has found out. In a shared vault, it stays on this device: the team's log would name
     * the person for an edit.
     */
    note(id: string, change: (stored: Entity) => Entity | undefined): Promise<boolean>
  }
  history: Pick<HistoryService, 'addCommand' | 'addConnection' | 'commandsOf'>
  prompts: Prompts
  meta: DeviceMeta
  people: People
  clock(this: void): number
  /** See `SettledTime`: what is too old by this may be deleted. */
  settledTime(this: void): Promise<number>
  settings(): Settings
  vaults(): Promise<Vault[]>
  /** Throws if the policy of a team cannot be determined on this device. */
  policy(scope: PolicyScope): EffectivePolicy
  connectContext(hostId: string): Promise<ConnectContext>
  /** What a saved host is called among others. */
  hostName(host: Pick<Host, 'id' | 'label'>): Promise<string>
  /** Null for a host that is not linked to the person's ssh config. */
  linkedConnect(hostId: string): Promise<LinkedConnect | null>
  typedConnect(hop: TypedHop): Promise<TypedConnect>
  /** The host keys that the person's `ssh` has accepted. They count as the person's own. */
  knownToSsh(): Promise<KnownHostDraft[]>
  readKeyFiles(paths: readonly string[]): Promise<KeyMaterial[]>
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
  defaultUsername?: string
  proxyCommand?: string
  keys?: KeyMaterial[]
  /** Leaves out the agent's other keys. */
  identitiesOnly?: boolean
  /** Instead of the agent in the settings. Null for none. */
  agentPath?: string | null
  legacyAlgorithms?: boolean
}

/** A name or address, and whoever logs in if that is known. */
export type TypedHop = Pick<QuickHop, 'address' | 'configName'> & Partial<Pick<QuickHop, 'username' | 'port'>>

/** Where `ssh` would go with a name that a person typed, and how it would log in there. */
export interface TypedConnect extends LinkedConnect {
  address: string
  username?: string
  port?: number
  jump: QuickAddress[]
}
