import type { EntityInput, EntityView } from '#contract/ipc/views/entities'
import type { SettingsPatch, SettingsView } from '#contract/ipc/views/settings'
import type { Entity } from '#core-model/records/entities'
import { SECRET_PLACEHOLDER } from '#core-model/records/entity-secrets'
import type { ConfigOverrides } from '#core-model/hosts/host-config'
import type { ResolvedHostConfig } from '#core-model/hosts/resolve-host'
import type { Settings } from '#core-model/settings/settings'
import type { AiProviderConfig } from '#core-model/settings/settings-records'
import type { StoredRecord } from '#store/types'

/** A record as windows see it: a flag or a placeholder replaces each stored secret. */
export function redactEntity(record: StoredRecord): EntityView {
  switch (record.type) {
    case 'key': {
      const { privateKey, passphrase, ...shown } = record
      return { ...shown, hasPrivateKey: Boolean(privateKey), hasPassphrase: Boolean(passphrase) }
    }
    case 'identity':
    case 'personal_credential': {
      const { password, ...shown } = record
      return { ...shown, hasPassword: Boolean(password) }
    }
    case 'host':
    case 'group':
      return { ...record, config: maskConfig(record.config) }
    default:
      return record
  }
}

/** Completes a record from a window with the stored secrets that the window could not see. */
export function restoreSecrets(sent: EntityInput, stored: Entity | undefined): Entity {
  switch (sent.type) {
    case 'key': {
      const saved = stored?.type === sent.type ? stored : { privateKey: '', passphrase: null }
      const { hasPrivateKey: _key, hasPassphrase: _passphrase, ...key } = sent
      const { privateKey = saved.privateKey, passphrase = saved.passphrase } = key
      return { ...key, privateKey, passphrase }
    }
    case 'identity': {
      const { hasPassword: _, password = stored?.type === sent.type ? stored.password : null, ...identity } = sent
      return { ...identity, password }
    }
    case 'personal_credential': {
      const { hasPassword: _, password = stored?.type === sent.type ? stored.password : undefined, ...rest } = sent
      return password === undefined ? rest : { ...rest, password }
    }
    case 'host':
    case 'group':
      return { ...sent, config: restoreConfig(sent.config, stored?.type === sent.type ? stored.config : undefined) }
    default:
      return sent
  }
}

function maskConfig(config: ConfigOverrides): ConfigOverrides {
  const { password, proxy } = config
  return {
    ...config,
    ...(password && { password: SECRET_PLACEHOLDER }),
    ...(proxy?.password && { proxy: { ...proxy, password: SECRET_PLACEHOLDER } }),
  }
}

function restoreConfig(sent: ConfigOverrides, stored: ConfigOverrides | undefined): ConfigOverrides {
  const config = restored(sent, 'password', stored?.password)
  return config.proxy ? { ...config, proxy: restored(config.proxy, 'password', stored?.proxy?.password) } : config
}

/** The sources stay, so that a window can show where a password comes from. */
export function maskResolved(resolved: ResolvedHostConfig): ResolvedHostConfig {
  const masked = ({ value, source }: ResolvedHostConfig['password']) => ({
    value: value ? SECRET_PLACEHOLDER : null,
    source,
  })
  const proxy = resolved.proxy.value && { ...resolved.proxy.value }
  delete proxy?.password
  return {
    ...resolved,
    password: masked(resolved.password),
    effectivePassword: masked(resolved.effectivePassword),
    proxy: { ...resolved.proxy, value: proxy },
  }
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
  return provider ? { ...patch, 'ai.provider': restored(provider, 'apiKey', current['ai.provider']?.apiKey) } : patch
}

/** Replaces the placeholder by the stored secret, or removes the member if nothing is stored any more. */
function restored<Name extends string, Sent extends { [_ in Name]?: string | null | undefined }>(
  sent: Sent,
  name: Name,
  saved: string | null | undefined,
): Sent {
  if (sent[name] !== SECRET_PLACEHOLDER) return sent
  const record = { ...sent, [name]: saved }
  if (!saved) delete record[name]
  return record
}
