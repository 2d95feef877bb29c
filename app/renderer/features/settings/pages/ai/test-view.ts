import type { InvokeAnswer } from '#contract/ipc/invoke'
import type { AiProviderConfig } from '#core-model/settings/settings-records'

export type AiTestReport = InvokeAnswer<'ai.test'>
export type AiTestStatus = AiTestReport['status']

export const TEST_TONE: Readonly<Record<AiTestStatus, 'info' | 'warning' | 'danger'>> = {
  ok: 'info',
  'ok-unlisted': 'info',
  'no-model': 'warning',
  'model-missing': 'warning',
  unauthorized: 'danger',
  'not-ai': 'danger',
  unreachable: 'danger',
  timeout: 'danger',
  failed: 'danger',
  'not-configured': 'danger',
}

/** Identifies what was tested. Without the model, since the report lists all models. */
export const aiTestKey = (provider: AiProviderConfig | null): string =>
  provider ? `${provider.kind}|${provider.baseUrl}|${provider.apiKey ?? ''}` : ''

/** The report's result for the provider on screen; undefined if another provider was tested. */
export function statusNow(
  { status, models }: AiTestReport,
  testedFor: string,
  provider: AiProviderConfig,
): AiTestStatus | undefined {
  if (testedFor !== aiTestKey(provider)) return undefined
  if (models.length === 0 || TEST_TONE[status] === 'danger') return status
  const model = provider.model.trim()
  if (model === '') return 'no-model'
  return models.includes(model) ? 'ok' : 'model-missing'
}
