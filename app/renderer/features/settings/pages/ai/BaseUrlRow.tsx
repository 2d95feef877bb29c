/*
 * Edits the address of the AI provider. Typed text is checked as part of the whole provider, then
 * normalised before it is handed on. The description under the field depends on the saved address,
 * not on the text being typed.
 */
import { useTranslation } from 'react-i18next'
import { type AiProviderProblem, aiProviderProblem, normalizeAiBaseUrl } from '#core-model/ai/ai-endpoint'
import type { AiProviderConfig } from '#core-model/settings/settings-records'
import { aiBaseUrlIsListenAddress, aiBaseUrlUnencrypted } from '../../ai-provider.ts'
import { TextFieldRow } from '../../rows/TextFieldRow.tsx'
import type { LabelKey } from '../../tables.ts'

/**
 * The `Exclude` leaves out the one problem this field cannot solve, and the `Record` forces a text
 * for each of the others.
 */
const PROBLEMS: Readonly<Record<Exclude<AiProviderProblem, 'model'>, LabelKey>> = {
  'missing-url': 'ai.baseUrlMissing',
  'invalid-url': 'ai.baseUrlInvalid',
  'insecure-url': 'ai.baseUrlInsecure',
  'credentials-in-url': 'ai.baseUrlCredentials',
}

export function BaseUrlRow(props: { provider: AiProviderConfig; onChange: (baseUrl: string) => unknown }) {
  const { provider, onChange } = props
  const { t } = useTranslation('settings')

  function problemOf(baseUrl: string): string | undefined {
    // A `model` problem counts as valid here, so an address can be saved before a model has been
    // chosen.
    const problem = aiProviderProblem({ ...provider, baseUrl })
    return problem && problem !== 'model' ? t(PROBLEMS[problem]) : undefined
  }

  return (
    <TextFieldRow
      settingKey="ai.provider.baseUrl"
      label={t('ai.baseUrl')}
      help="settings.ai.baseUrl"
      description={t(noteOn(provider.baseUrl))}
      value={provider.baseUrl}
      validate={problemOf}
      onSubmit={(text) => onChange(normalizeAiBaseUrl(text))}
    />
  )
}

function noteOn(baseUrl: string): LabelKey {
  // Checked first, so this note wins when an address is also unencrypted.
  if (aiBaseUrlIsListenAddress(baseUrl)) return 'ai.baseUrlListenAddress'
  return aiBaseUrlUnencrypted(baseUrl) ? 'ai.baseUrlUnencrypted' : 'ai.baseUrlHint'
}
