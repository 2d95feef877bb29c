/*
 * Sends a test notification on request and shows how it went. Before sending it waits for settled
 * from the settings page. Whatever is thrown on the way becomes a failed result, so the text below
 * the button has one source.
 */
import { useState } from 'react'
import { useTranslation } from 'react-i18next'
import type { InvokeAnswer } from '#contract/ipc/invoke'
import { messageOf } from '#core-model/errors'
import { invoke } from '../../../../bridge.ts'
import { Button } from '../../../../kit/controls/Button.tsx'
import { useSettingsPage } from '../../context.ts'

export function TestNotification() {
  const { t } = useTranslation('settings')
  const { settled } = useSettingsPage()
  const [isSending, setSending] = useState(false)
  const [result, setResult] = useState<InvokeAnswer<'notifications.test'>>()

  async function send() {
    setSending(true)
    try {
      // Inside the try, so a rejection here is also shown as a failure and no test is sent.
      await settled()
      setResult(await invoke('notifications.test'))
    } catch (error) {
      setResult({ outcome: 'failed', detail: messageOf(error) })
    }
    // Reached after success and failure alike because the catch turns errors into a result;
    // otherwise the button would stay busy.
    setSending(false)
  }

  return (
    <div className="flex flex-col items-start gap-2">
      <Button busy={isSending} onClick={() => void send()}>
        {t(isSending ? 'notifications.testing' : 'notifications.test')}
      </Button>
      <p role="status" className="text-sm wrap-anywhere text-muted select-text empty:hidden">
        {result?.outcome === 'failed' && result.detail
          ? t('notifications.testResult.failedDetail', { detail: result.detail })
          : result && t(`notifications.testResult.${result.outcome}`)}
      </p>
    </div>
  )
}
