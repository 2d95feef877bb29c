import { createHmac, randomBytes } from 'node:crypto'
import type { EntityInput, EntityView, OpenedEntity } from '#contract/ipc/views/entities'
import type { SettingsPatch, SettingsView } from '#contract/ipc/views/settings'
import type { Entity } from '#core-model/records/entities'
import {
  mapSecrets,
  RESOLVED_SECRETS,
  type Secret,
  SECRET_PLACEHOLDER,
  secretIn,
  secretFieldsOf,
  type SecretValue,
} from '#core-model/records/entity-secrets'
import type { ResolvedHostConfig } from '#core-model/hosts/resolve-host'
import type { Settings } from '#core-model/settings/settings'
import type { AiProviderConfig } from '#core-model/settings/settings-records'
import type { StoredRecord } from '#store/types'

/** Windows do not outlive the process. */
const STAMP_KEY = randomBytes(32)
/** Differs from record to record, so that a window does not learn which of them have the same password. */
const stampOf = (recordId: string, { name }: Secret, value: string): string =>
  createHmac('sha256', STAMP_KEY).update(`${recordId} ${name} ${value}`).digest('base64')

/** A record as windows see it: a flag replaces each of its secrets, and a placeholder those within its objects. */
export function redactEntity(record: StoredRecord): EntityView {
  const secrets = secretFieldsOf(record.type)
  if (secrets.length === 0) return record
  const shown: EntityView = mapSecrets({ ...record }, secrets, masked)
  for (const secret of secrets) {
    const { name, path } = secret
    const value = secretIn(record, secret)
    if (value) shown.secretStamps = { ...shown.secretStamps, [name]: stampOf(record.id, secret, value) }
    if (path.length > 1) continue
    Reflect.set(shown, `has${name[0]!.toUpperCase()}${name.slice(1)}`, Boolean(Reflect.get(shown, name)))
    Reflect.deleteProperty(shown, name)
  }
  return shown
}

/** Completes the version that a window has opened. A secret that was replaced since is no longer known, and empty. */
export function openedVersion({ secretStamps = {}, ...view }: OpenedEntity, stored: Entity): Entity {
  const opened = mapSecrets(view, secretFieldsOf(view.type), (shown, secret) => {
    const stamp = secretStamps[secret.name]
    if (!stamp) return secret.path.length > 1 ? shown : null
    const value = secretIn(stored, secret)
    return value && stampOf(view.id, secret, value) === stamp ? value : ''
  })
  return restoreSecrets(opened, undefined)
}

/** Completes a record from a window with the secrets that the window could not see. */
export function restoreSecrets(input: EntityInput, current: Entity | undefined): Entity {
  const stored = current?.type === input.type ? current : undefined
  const sent = mapSecrets(input, secretFieldsOf(input.type), (value, secret) => {
    if (value === SECRET_PLACEHOLDER) return secretIn(stored, secret) ?? undefined
    // Windows get no placeholder for a record's own secrets. Within an object, a missing one was removed.
    return value === undefined && secret.path.length === 1 ? secretIn(stored, secret) : value
  })
  if (sent.type === 'key') return { ...sent, privateKey: sent.privateKey ?? '', passphrase: sent.passphrase ?? null }
  return sent.type === 'identity' ? { ...sent, password: sent.password ?? null } : sent
}

const masked = (secret: SecretValue): SecretValue => (secret ? SECRET_PLACEHOLDER : secret)

/** The sources stay, so that a window can show where a password comes from. */
export function maskResolved(resolved: ResolvedHostConfig): ResolvedHostConfig {
  const { effectivePassword } = resolved
  const effective = { ...effectivePassword, value: effectivePassword.value && SECRET_PLACEHOLDER }
  const shown = mapSecrets(resolved, RESOLVED_SECRETS, (value, { path }) =>
    path.length > 2 ? undefined : masked(value),
  )
  return { ...shown, effectivePassword: effective }
}

export function rendererSettings(settings: Settings): SettingsView {
  return {
    ...settings,
    'security.appLock': { enabled: settings['security.appLock'].enabled },
    'ai.provider': maskAiProvider(settings['ai.provider']),
  }
}

function maskAiProvider(provider: AiProviderConfig | null): AiProviderConfig | null {
  return provider?.apiKey ? { ...provider, apiKey: SECRET_PLACEHOLDER } : provider
}

export function restoreAiProvider(patch: SettingsPatch, current: Settings): SettingsPatch {
  const provider = patch['ai.provider']
  if (provider?.apiKey !== SECRET_PLACEHOLDER) return patch
  const { apiKey: _, ...others } = provider
  const apiKey = current['ai.provider']?.apiKey
  return { ...patch, 'ai.provider': { ...others, ...(apiKey && { apiKey }) } }
}
