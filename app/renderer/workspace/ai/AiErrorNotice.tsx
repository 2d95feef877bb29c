import type { TFunction } from 'i18next'
import { useTranslation } from 'react-i18next'
import { isVelmarchError, messageOf } from '#core-model/errors'
import { openSettingsSection } from '../../frame/navigation.ts'
import { Button } from '../../kit/controls/Button.tsx'
import { Notice } from '../../kit/display/Notice.tsx'
import { reveal } from '../../kit/reveal.ts'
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
    <div ref={reveal}>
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
    </div>
  )
}

function openAiSettings(): void {
  showAiPanel(null)
  openSettingsSection('ai')
}

/** A failed AI request as displayed, with up to two actions. */
interface AiErrorView {
  message: string
  needsSetup: boolean
  retryable: boolean
}

/**
 * Codes whose message from the main process is shown as it is. The value tells whether the settings may be the cause.
 */
const WORDED_BY_MAIN: Readonly<Record<string, boolean>> = {
  AI_NOT_CONFIGURED: true,
  AI_UNREACHABLE: true,
  AI_BAD_RESPONSE: true,
  AI_REQUEST_FAILED: true,
  AI_REDIRECTED: true,
  AI_TIMEOUT: false,
  AI_EMPTY_RESPONSE: false,
  AI_TRUNCATED: false,
  AI_PREVIEW_STALE: false,
  AI_PREVIEW_REQUIRED: false,
}

function describeAiError(t: TFunction<'terminal'>, error: unknown): AiErrorView {
  const message = messageOf(error)
  const code = isVelmarchError(error) ? error.code : ''
  if (code === 'AI_DISABLED') return { message, needsSetup: false, retryable: false }
  const needsSetup = WORDED_BY_MAIN[code]
  if (needsSetup === undefined) return { message: t('ai.errorFailed', { message }), needsSetup: false, retryable: true }
  return { message, needsSetup: needsSetup && !passesByItself(error), retryable: true }
}

/** The provider is busy or failing, so no setting needs to change. */
function passesByItself(error: unknown): boolean {
  const { status } = (isVelmarchError(error, 'AI_REQUEST_FAILED') && (error.details as { status?: unknown })) || {}
  return typeof status === 'number' && (status === 429 || status >= 500)
}
