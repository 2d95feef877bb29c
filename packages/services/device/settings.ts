import { isSame } from '#core-model/canonical-json'
import { errorWithText } from '#core-model/error-text'
import { Emitter } from '#core-model/emitter'
import { internalError } from '#core-model/errors'
import { defaultFontSize, type DeviceKind, normalizeFontSize, normalizeLineHeight } from '#core-model/appearance/fonts'
import { createLogger } from '#core-model/logger'
import { comparePolicy, effectiveFor, type EffectivePolicy, floorSettings } from '#core-model/policy/policy'
import { type DevicePolicies, NO_POLICIES, type PolicyScope, policySetting } from '#core-model/policy/policy-catalogue'
import { TaskQueue } from '#core-model/task-queue'
import { readSettings, type SettingKey, type Settings, settingsSchema } from '#core-model/settings/settings'
import { splitShortcutOverrides } from '#core-model/settings/shortcuts'
import { SETTINGS_META } from '#core-model/settings/synced-settings'
import type { ServiceContext } from '../context.ts'
import { readStoredSettings, storeSettings } from './settings-storage.ts'

const logger = createLogger('core-services:settings')

/**
 * The scope of the member's own data: the security requirements of every team, and the data policies that the member
 * accepted for it.
 */
export const OWN_SCOPE: PolicyScope = { teams: [], personal: true }

/** Only the dialog for the app lock, which asks for the current PIN, may change these. */
const PROTECTED_KEYS: readonly string[] = ['security.appLock'] satisfies SettingKey[]

type Context = Pick<ServiceContext, 'store' | 'clock'>

/** The settings of a profile. Kept in memory, stored on the device or in the vault, and limited by team policies. */
export class SettingsService {
  /** Awaited within each write that changes the settings, before other listeners are called. */
  afterSet: ((previous: Settings, next: Settings) => Promise<void>) | undefined

  readonly #context: Context
  readonly #deviceKind: DeviceKind
  readonly #queue = new TaskQueue()
  readonly #changes = new Emitter<[Settings]>(logger.warn, 'settings listener failed')
  #policies = () => NO_POLICIES
  #own: Settings
  #ownKeys: ReadonlySet<string> = new Set()
  #current: Settings

  constructor(context: Context, deviceKind: DeviceKind = 'desktop') {
    this.#context = context
    this.#deviceKind = deviceKind
    this.#own = this.#current = readSettings({ fontSize: defaultFontSize(deviceKind) })
  }

  /** The settings that apply to the member's own data. */
  get(): Settings {
    return this.#current
  }

  /** The person's own values, without any policy. */
  own(): Settings {
    return this.#own
  }

  /** The settings that the person has set explicitly. A team's suggested values only replace the others. */
  ownKeys(): ReadonlySet<string> {
    return this.#ownKeys
  }

  /** The settings that apply to this data. Throws if the policy of a team cannot be determined now. */
  for(scope: PolicyScope): Settings {
    return floorSettings(this.#own, this.policyFor(scope), this.#ownKeys)
  }

  policyFor(scope: PolicyScope): EffectivePolicy {
    return effectiveFor(this.devicePolicies(), scope)
  }

  devicePolicies(): DevicePolicies {
    const { teams, personalOptIn, unavailable = [] } = this.#policies()
    return {
      teams,
      personalOptIn: [...new Set([...personalOptIn, ...this.#own['policy.personalOptIn']])],
      ...(unavailable.length > 0 && { unavailable }),
    }
  }

  usePolicies(source: () => DevicePolicies): void {
    this.#policies = source
    this.reapplyPolicies()
  }

  /** Applies the policies again after they have changed. */
  reapplyPolicies(): void {
    const previous = this.#current
    this.#current = this.for(OWN_SCOPE)
    if (!isSame(previous, this.#current)) this.#changes.emit(this.#current)
  }

  onChange(listener: (settings: Settings) => void): () => void {
    return this.#changes.on(listener)
  }

  /** Must not be awaited from within a write, such as in `afterSet`, because it waits for that write to end. */
  reload(): Promise<void> {
    return this.#queue.run(async () => {
      const stored = await readStoredSettings(this.#context)
      this.#own = readSettings({
        ...stored,
        fontSize: normalizeFontSize(stored.fontSize, this.#deviceKind),
        lineHeight: normalizeLineHeight(stored.lineHeight),
      })
      this.#ownKeys = new Set(Object.keys(stored))
      this.reapplyPolicies()

      // An earlier version synced the shortcuts of device-specific actions.
      const { shortcuts, shortcutsLocal } = splitShortcutOverrides(this.#own.shortcuts)
      if (Object.keys(shortcutsLocal).length > 0)
        await this.#write({ shortcuts, shortcutsLocal: { ...shortcutsLocal, ...this.#own.shortcutsLocal } })
    })
  }

  /** Sets values on behalf of a window. Throws for settings that windows may not change. */
  async set(patch: Partial<Settings>): Promise<Settings> {
    for (const key of Object.keys(patch)) {
      if (!SETTINGS_META.has(key)) throw internalError('VALIDATION', `Unknown setting "${key}"`)
      if (PROTECTED_KEYS.includes(key)) throw internalError('PERMISSION_DENIED', `"${key}" is managed by app lock`)
    }
    assertWithinPolicy(patch, this.policyFor(OWN_SCOPE))
    return this.setInternal(patch)
  }

  setInternal(patch: Partial<Settings>): Promise<Settings> {
    return this.#queue.run(() => this.#write(patch))
  }

  /** The file browser's last folders stay with hosts that have moved to another vault, where they have new ids. */
  followMoves(newIds: ReadonlyMap<string, string>): Promise<void> {
    return this.#queue.run(async () => {
      const { lastSftpPaths } = this.#own
      const moved = Object.entries(lastSftpPaths).flatMap(([id, paths]) => {
        const newId = newIds.get(id)
        return newId === undefined ? [] : [[newId, paths] as const]
      })
      if (moved.length > 0) await this.#write({ lastSftpPaths: { ...lastSftpPaths, ...Object.fromEntries(moved) } })
    })
  }

  /** Waits until all previous changes are stored. */
  settled(): Promise<void> {
    return this.#queue.settled()
  }

  async #write(given: Partial<Settings>): Promise<Settings> {
    const patch = this.#normalize(given)
    const { success, data: own, error } = settingsSchema.safeParse({ ...this.#own, ...patch })
    if (!success) throw internalError('VALIDATION', 'Invalid settings', { issues: error.issues })
    await storeSettings(this.#context, Object.fromEntries(Object.entries(own).filter(([key]) => key in patch)))

    const previous = this.#current
    this.#own = own
    this.#ownKeys = new Set([...this.#ownKeys, ...Object.keys(patch)])
    this.#current = this.for(OWN_SCOPE)
    if (!isSame(previous, this.#current)) {
      await this.afterSet?.(previous, this.#current)
      this.#changes.emit(this.#current)
    }
    return this.#current
  }

  #normalize(given: Partial<Settings>): Partial<Settings> {
    const patch = { ...given }
    if (Number.isFinite(patch.fontSize)) patch.fontSize = normalizeFontSize(patch.fontSize, this.#deviceKind)
    if (Number.isFinite(patch.lineHeight)) patch.lineHeight = normalizeLineHeight(patch.lineHeight)
    if (patch.shortcuts) {
      const { shortcuts, shortcutsLocal } = splitShortcutOverrides(patch.shortcuts)
      patch.shortcuts = shortcuts
      if (Object.keys(shortcutsLocal).length > 0)
        patch.shortcutsLocal = { ...(patch.shortcutsLocal ?? this.#own.shortcutsLocal), ...shortcutsLocal }
    }
    return patch
  }
}

function assertWithinPolicy(patch: Partial<Settings>, policy: EffectivePolicy): void {
  for (const { key, locked } of Object.values(policy)) {
    const setting = policySetting(key)
    if (!locked || setting === null || !(setting in patch)) continue
    if (comparePolicy(key, patch[setting], locked.value) <= 0) continue
    throw errorWithText('POLICY_LOCKED_setting', { key, teams: locked.teams })
  }
}
