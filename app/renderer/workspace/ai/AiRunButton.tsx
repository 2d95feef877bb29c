/*
 * Draws the button that starts an AI request, along with its progress. It keeps no request state
 * of its own: `pending` from the handle swaps the label, adds Cancel and fills the status text
 * with the elapsed seconds.
 */
import { useTranslation } from 'react-i18next'
import { Button, type ButtonVariant } from '../../kit/controls/Button.tsx'
import type { AiRequestHandle } from './request.ts'

export interface AiRunButtonProps {
  request: AiRequestHandle
  label: string
  /** Shown while waiting for the model. */
  busyLabel: string
  disabled?: boolean
  variant?: ButtonVariant
  /**
   * The parent has to start the request here, since this component only calls `cancel` on the
   * handle.
   */
  onRun: () => void
}

/** Sends the request. While waiting, it shows the elapsed time and a Cancel button. */
export function AiRunButton(props: AiRunButtonProps) {
  const { request, label, busyLabel, disabled = false, variant = 'primary', onRun } = props
  const { t } = useTranslation('terminal')
  return (
    <div className="flex flex-wrap items-center gap-2">
      <Button variant={variant} busy={request.pending} disabled={disabled} onClick={onRun}>
        {request.pending ? busyLabel : label}
      </Button>
      {request.pending && <Button onClick={request.cancel}>{t('ai.cancel')}</Button>}
      <span role="status" className="text-sm text-muted tabular-nums">
        {request.pending && t('ai.waiting', { seconds: request.seconds })}
      </span>
    </div>
  )
}
