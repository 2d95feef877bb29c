import type { ConfigOverrides } from '#core-model/hosts/host-config'
import { BASIC_CONFIG_KEYS } from './fields.ts'

export interface EnvRow {
  name: string
  value: string
}

/** A host's or group's own settings while they are edited. An absent key inherits; no key is ever `undefined`. */
export interface ConfigDraft {
  /** Without `env`, which is edited as rows: a map cannot hold an unfinished row or a duplicate name. */
  config: ConfigOverrides
  envOverride: boolean
  envRows: readonly EnvRow[]
}

export function splitConfig({ env, ...config }: ConfigOverrides = {}): ConfigDraft {
  const envRows = Object.entries(env ?? {}).map(([name, value]) => ({ name, value }))
  return { config, envOverride: env !== undefined, envRows }
}

export function joinConfig({ config, envOverride, envRows }: ConfigDraft): ConfigOverrides {
  const env = Object.fromEntries(filledRows(envRows).map(({ name, value }) => [name, value]))
  const joined = envOverride ? { ...config, env } : { ...config }
  // Spaces from pasting are not reported as an error, but must not be saved.
  for (const key of ['wakeMac', 'wakeAddress', 'knockSequence'] as const)
    if (typeof joined[key] === 'string') joined[key] = joined[key].trim() || null
  return joined
}

export const filledRows = (rows: readonly EnvRow[]): EnvRow[] => rows.filter(({ name, value }) => name || value)

export const advancedHasContent = ({ config, envOverride }: ConfigDraft): boolean =>
  envOverride || Object.keys(config).some((key) => !BASIC_CONFIG_KEYS.includes(key))
