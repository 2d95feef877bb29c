import type { ConfigOverrides } from '#core-model/hosts/host-config'
import { BASIC_CONFIG_KEYS } from './fields.ts'

export interface EnvRow {
  name: string
  value: string
}

/** What a host or a group sets itself, while it is edited. An absent key inherits; no key ever holds `undefined`. */
export interface ConfigDraft {
  /** Never with `env`: a map could hold neither an unfinished row nor a name twice. */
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
  // Blanks that were pasted with them are no error, but the record takes none.
  for (const key of ['wakeMac', 'wakeAddress', 'knockSequence'] as const)
    if (typeof joined[key] === 'string') joined[key] = joined[key].trim() || null
  return joined
}

export const filledRows = (rows: readonly EnvRow[]): EnvRow[] => rows.filter(({ name, value }) => name || value)

export const advancedHasContent = ({ config, envOverride }: ConfigDraft): boolean =>
  envOverride || Object.keys(config).some((key) => !BASIC_CONFIG_KEYS.includes(key))
