import { EnvName } from '#core-model/base'
import { ConfigOverrides } from '#core-model/hosts/host-config'
import type { Host } from '#core-model/hosts/hosts'
import { validateHostChain } from '#core-model/records/entity-rules'
import { mapSecrets, SECRET_PLACEHOLDER, secretIn, SETTING_SECRETS } from '#core-model/records/entity-secrets'
import { i18n } from '../../../../i18n/i18n.ts'
import { editedFields } from '../../../../kit/forms/form-state.ts'
import { errorText } from '../../../../validation/error-text.ts'
import { errorIf, validateHostAddress, validatePortText } from '../../../../validation/fields.ts'
import { validateKnockFields, validateWakeFields } from '../../../../validation/forms.ts'
import { ADVANCED_FIELDS, BASIC_FIELDS, NUMBERS } from './fields.ts'
import type { EditorRecords } from './records.ts'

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

/**
 * What the person has edited, on top of the stored version, which may have changed since the form was opened. Settings
 * are edited one by one.
 */
export function rebaseDraft<Draft extends ConfigDraft>(draft: Draft, opened: Draft, stored: Draft): Draft {
  const config: ConfigOverrides = { ...stored.config, ...editedFields(draft.config, opened.config) }
  for (const key of keysOf(opened.config)) if (!(key in draft.config)) delete config[key]
  return { ...stored, ...editedFields(draft, opened), config }
}

/** For the lock. What was typed in place of a stored secret becomes empty, and has to be entered again. */
export function withoutTypedSecrets(config: ConfigOverrides): ConfigOverrides {
  return mapSecrets(config, SETTING_SECRETS, (secret) => secret && (secret === SECRET_PLACEHOLDER ? secret : ''))
}

const keysOf = (config: ConfigOverrides) => ConfigOverrides.keyof().options.filter((key) => key in config)

const filledRows = (rows: readonly EnvRow[]): EnvRow[] => rows.filter(({ name, value }) => name || value)

export const advancedHasContent = ({ config, envOverride }: ConfigDraft): boolean =>
  envOverride || Object.keys(config).some((key) => !BASIC_FIELDS.includes(key))

/** Translated messages by error slot, in the order of the form. */
export type Errors = Readonly<Partial<Record<string, string>>>

/** All errors except those of the jump hosts, which depend on other records. Their slot is in its place, too. */
export function configErrors({ config, envOverride, envRows }: ConfigDraft, opened: ConfigDraft): Errors {
  const { sshPort, username, proxy, moshPortRange } = config
  const wake = validateWakeFields({ wakeMac: config.wakeMac ?? '', wakeAddress: config.wakeAddress ?? '' })
  const isMoshRange = ConfigOverrides.shape.moshPortRange.safeParse(moshPortRange).success
  const errors: Errors = {
    ...rangeErrors(config),
    ...clearedErrors(config, opened.config),
    sshPort: portNumberError(sshPort),
    username: errorText(errorIf(username != null && username !== username.trim(), 'forms:errors.usernameInvalid')),
    proxyHost: proxy ? errorText(validateHostAddress(proxy.host, 'forms:errors.proxyHostRequired')) : undefined,
    proxyPort: portNumberError(proxy?.port),
    telnetPort: portNumberError(config.telnetPort),
    knockSequence: errorText(validateKnockFields({ knockSequence: config.knockSequence ?? '' }).knockSequence),
    wakeMac: errorText(wake.wakeMac),
    wakeAddress: errorText(wake.wakeAddress),
    moshPortRange: isMoshRange ? undefined : i18n.t('hosts:editor.errors.moshPortRange'),
    env: envOverride ? envRowsError(envRows) : undefined,
  }
  return Object.fromEntries([...BASIC_FIELDS, ...ADVANCED_FIELDS].map((name) => [name, errors[name]]))
}

/** The first error in the chain of jump hosts of a host or group with this id. */
export function chainError(id: string, chain: readonly string[], hosts: ReadonlyMap<string, Host>): string | undefined {
  const checked = validateHostChain({ id }, chain, hosts)
  if (checked.ok) return undefined
  return i18n.t(checked.errors[0]?.code === 'CHAIN_MISSING' ? 'hosts:editor.chainMissing' : 'hosts:editor.chainCycle')
}

/** For a record that is new in this group, which may have been deleted since the form was opened. */
export const goneGroupError = (groupId: string | null, { groups, isLoading }: EditorRecords): string | undefined =>
  groupId === null || isLoading || groups.has(groupId) ? undefined : i18n.t('hosts:editor.staleGroupDeleted')

function clearedErrors(config: ConfigOverrides, opened: ConfigOverrides): Errors {
  const cleared = SETTING_SECRETS.filter((secret) => secretIn(config, secret) === '' && secretIn(opened, secret) !== '')
  const slotOf = (name: string) => (name === 'proxy.password' ? 'proxyPassword' : name)
  return Object.fromEntries(cleared.map(({ name }) => [slotOf(name), i18n.t('forms:errors.clearedByLock')]))
}
const portNumberError = (port: number | undefined) => errorText(validatePortText(String(port ?? ''), true))

function rangeErrors(config: ConfigOverrides): Errors {
  return Object.fromEntries(
    NUMBERS.filter(({ key, min, max }) => (config[key] ?? min) < min || (config[key] ?? max) > max).map(
      ({ key, min, max }) => [key, i18n.t('hosts:editor.errors.range', { min, max })],
    ),
  )
}

function envRowsError(rows: readonly EnvRow[]): string | undefined {
  const seen = new Set<string>()
  for (const { name } of filledRows(rows)) {
    if (!EnvName.safeParse(name).success) return i18n.t('hosts:editor.errors.envName')
    if (seen.has(name)) return i18n.t('hosts:editor.errors.envDuplicate')
    seen.add(name)
  }
  return undefined
}
