import { useTranslation } from 'react-i18next'
import { openSettingsSection } from '../../frame/navigation.ts'
import { Button } from '../../kit/controls/Button.tsx'
import { Notice } from '../../kit/display/Notice.tsx'
import { describeAiError } from './errors.ts'
import { showAiPanel } from './panel.ts'

export interface AiErrorNoticeProps {
  /** From the `AiRequestHandle`. Null renders nothing. */
  error: unknown
  onRetry?: () => void
  /** Set if something must close before the settings can open. */
  onOpenSettings?: () => void
}

export function AiErrorNotice({ error, onRetry, onOpenSettings = openAiSettings }: AiErrorNoticeProps) {
  const { t } = useTranslation('terminal')
  if (!error) return null
  const { message, needsSetup, retryable } = describeAiError(t, error)
  return (
    <Notice
      tone="danger"
      action={
        <div className="flex flex-col items-stretch gap-1.5">
          {onRetry && retryable && (
            <Button size="sm" onClick={onRetry}>
              {t('ai.retry')}
            </Button>
          )}
          {needsSetup && (
            <Button size="sm" onClick={onOpenSettings}>
              {t('ai.openSettings')}
            </Button>
          )}
        </div>
      }
    >
      <p className="whitespace-pre-wrap">{message}</p>
    </Notice>
  )
}

function openAiSettings(): void {
  showAiPanel(null)
  openSettingsSection('ai')
}
