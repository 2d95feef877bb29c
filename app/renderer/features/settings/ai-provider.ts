/*
 * Creates AI provider settings and answers questions about their base address. Typed text is first
 * normalized or completed by the endpoint helpers and then parsed, so both checks accept an
 * address without a scheme.
 */
import {
  connectBaseUrl,
  isListenAddress,
  isPrivateHost,
  normalizeAiBaseUrl,
  parseTyped,
} from '#core-model/ai/ai-endpoint'
import { isLoopbackHost } from '#core-model/account/server-url'
import type { AiProviderConfig } from '#core-model/settings/settings-records'

type AiKind = AiProviderConfig['kind']

const AI_DEFAULT_BASE_URL: Readonly<Record<AiKind, string>> = {
  anthropic: 'https://api.anthropic.com',
  openai: 'https://api.openai.com',
  server: '',
}

export function newAiProvider(kind: AiKind = 'anthropic'): AiProviderConfig {
  return { kind, baseUrl: AI_DEFAULT_BASE_URL[kind], model: '' }
}

/** Keeps a custom address when the kind changes. */
export function withAiKind(provider: AiProviderConfig, kind: AiKind): AiProviderConfig {
  // Compared with the default of the old kind, before the kind is replaced. An untouched default
  // therefore follows the new kind.
  const isTyped = provider.baseUrl !== '' && provider.baseUrl !== AI_DEFAULT_BASE_URL[provider.kind]
  return { ...provider, kind, baseUrl: isTyped ? provider.baseUrl : AI_DEFAULT_BASE_URL[kind] }
}

export function aiBaseUrlIsListenAddress(baseUrl: string): boolean {
  return isListenAddress(parseTyped(normalizeAiBaseUrl(baseUrl))?.hostname ?? '')
}

/** Whether requests would cross the local network unencrypted. */
export function aiBaseUrlUnencrypted(baseUrl: string): boolean {
  const url = parseTyped(connectBaseUrl(baseUrl))
  return url?.protocol === 'http:' && isPrivateHost(url.hostname) && !isLoopbackHost(url.hostname)
}
