/*
 * Lets a person enter, replace or remove the API key of the provider. Typed text lives only in a
 * local draft; leaving the field or pressing Enter commits it through one function, which empties
 * the draft and passes a real key upwards. Removal has its own button, since an empty field means
 * no change.
 */
import { useState } from 'react'
import { useTranslation } from 'react-i18next'
import { aiAddressHost } from '#core-model/ai/ai-endpoint'
import { SECRET_PLACEHOLDER } from '#core-model/records/entity-secrets'
import type { AiProviderConfig } from '#core-model/settings/settings-records'
import { isComposing } from '../../../../commands/accelerators.ts'
import { joinSentences } from '../../../../format/sentences.ts'
import { Button } from '../../../../kit/controls/Button.tsx'
import { Input } from '../../../../kit/controls/Input.tsx'
import { choiceRowClass } from '../../../../kit/styles.ts'
import { Row } from '../../rows/Row.tsx'

/** Sets a new key, and never shows the stored one. The typed text is dropped with the field. */
export function ApiKeyRow(props: { provider: AiProviderConfig; onChange: (apiKey: string | undefined) => void }) {
  const { provider, onChange } = props
  const { t } = useTranslation('settings')
  const [draft, setDraft] = useState('')
  // Only the presence of a key matters here; it selects the hint, the placeholder and whether the
  // remove button exists.
  const isSaved = Boolean(provider.apiKey)

  function commit(): void {
    const apiKey = draft.trim()
    // Emptied before the check, so rejected text disappears as well. It also means that the blur
    // after an Enter finds an empty draft and does not save a second time.
    setDraft('')
    // Blank text leaves the stored key alone, so tabbing through the field is harmless. The
    // placeholder only stands in for a key and must not be saved as one.
    if (apiKey !== '' && apiKey !== SECRET_PLACEHOLDER) onChange(apiKey)
  }

  return (
    <Row
      settingKey="ai.provider.apiKey"
      label={t('ai.apiKey')}
      help="settings.ai.apiKey"
      className={choiceRowClass}
      // The key is kept when the address changes, and the next request sends it there.
      description={
        isSaved
          ? joinSentences(t('ai.apiKeySaved'), t('ai.apiKeySentTo', { host: aiAddressHost(provider.baseUrl) }))
          : t('ai.apiKeyHint')
      }
    >
      <div className="flex w-80 max-w-full items-center gap-2 @max-lg/settings:w-full">
        <Input
          type="password"
          autoComplete="off"
          spellCheck={false}
          aria-label={t('ai.apiKey')}
          placeholder={isSaved ? SECRET_PLACEHOLDER : t('ai.apiKeyNone')}
          value={draft}
          onChange={({ target }) => setDraft(target.value)}
          onBlur={commit}
          onKeyDown={(event) => {
            // While an input method is composing, Enter accepts the suggested text and must not
            // commit the draft.
            if (event.key === 'Enter' && !isComposing(event.nativeEvent)) commit()
          }}
        />
        {isSaved && <Button onClick={() => onChange(undefined)}>{t('ai.apiKeyRemove')}</Button>}
      </div>
    </Row>
  )
}
