import { isSame } from '#core-model/canonical-json'
import type { Vault } from '#core-model/records/entities'
import { Emitter } from '#core-model/emitter'
import { createLogger } from '#core-model/logger'
import { comparePolicy, type EffectivePolicy } from '#core-model/policy/policy'
import {
  type DevicePolicies,
  NO_POLICIES,
  type PolicyLockView,
  type PolicyScope,
  policyScope,
  policySetting,
  ROWS,
} from '#core-model/policy/policy-catalogue'
import { TaskQueue } from '#core-model/task-queue'
import type { SettingsService } from './settings.ts'

const logger = createLogger('core-services')

/** The team policies, as this device last read them. */
export class PolicyService {
  readonly #settings: SettingsService
  readonly #source: () => Promise<DevicePolicies>
  readonly #listVaults: () => Promise<Vault[]>
  /** Ensures that a slow response does not replace a newer one. */
  readonly #readings = new TaskQueue()
  readonly #changes = new Emitter(logger.warn, 'policy listener failed')
  #policies = NO_POLICIES

  constructor(settings: SettingsService, source: () => Promise<DevicePolicies>, listVaults: () => Promise<Vault[]>) {
    this.#settings = settings
    this.#source = source
    this.#listVaults = listVaults
    settings.usePolicies(() => this.#policies)
  }

  current(): DevicePolicies {
    return this.#settings.devicePolicies()
  }

  onChange(listener: () => void): () => void {
    return this.#changes.on(listener)
  }

  refresh(): Promise<void> {
    return this.#readings.run(async () => {
      const before = this.#policies
      try {
        this.#policies = await this.#source()
      } catch {
        // Whatever the reason, data of a team whose policy is unknown is refused until it can be read.
        const teamVaults = (await this.#listVaults()).filter(({ kind }) => kind === 'team')
        this.#policies = { ...NO_POLICIES, unavailable: [...policyScope(teamVaults).teams] }
      }
      this.#settings.reapplyPolicies()
      if (!isSame(before, this.#policies)) this.#changes.emit()
    })
  }

  effectiveFor(scope: PolicyScope): EffectivePolicy {
    return this.#settings.policyFor(scope)
  }

  /** The settings that teams manage, whether or not that applies to the member's own data. */
  locks(): PolicyLockView[] {
    const [own, ownKeys] = [this.#settings.own(), this.#settings.ownKeys()]
    return this.current().teams.flatMap(({ teamId, teamName, items }) =>
      items.flatMap((item) => {
        const [setting, row] = [policySetting(item.key), ROWS.get(item.key)]
        if (!setting || !row) return []
        const ownIsStricter = ownKeys.has(setting) && comparePolicy(item.key, own[setting], item.value) < 0
        return { setting, teamId, teamName, ...item, enforcement: row.enforcement, scope: row.scope, ownIsStricter }
      }),
    )
  }
}
