/*
 * Listens for the event that reports a leaked password and floats a banner with its count over the
 * window. The count is the whole state: zero means hidden, and both buttons set it back to zero.
 */
import { useEffect, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { on } from '../../../bridge.ts'
import { openAccountPage } from '../../../frame/navigation.ts'
import { uiLocale } from '../../../i18n/i18n.ts'
import { Button } from '../../../kit/controls/Button.tsx'
import { WarningIcon } from '../../../kit/icons.tsx'

/** Warns that the account's new password is in a known leak. */
export function LeakedPasswordBanner() {
  const { t } = useTranslation('account')
  const [count, setCount] = useState(0)
  // Subscribes once per mount. The function that `on` returns becomes the effect's cleanup, so the
  // subscription ends with the banner.
  useEffect(() => on('security.passwordLeaked', (leak) => setCount(leak.count)), [])
  if (count === 0) return null
  const close = () => setCount(0)

  function changePassword() {
    // The banner floats above the pages and doesn't go away by navigation, so it is closed before
    // the security page opens.
    close()
    openAccountPage('security')
  }
  return (
    <div
      role="status"
      data-toast
      className="pointer-events-auto fixed top-titlebar left-1/2 z-floating mt-3 flex w-dialog-md max-w-[calc(100vw-2rem)] -translate-x-1/2 gap-3 rounded-lg border border-warning/35 bg-warning-surface p-3 shadow-floating"
    >
      <WarningIcon className="mt-0.5 text-warning" />
      <div className="flex min-w-0 flex-1 flex-col gap-1">
        <p className="font-semibold">{t('leaked.title')}</p>
        <p className="text-sm">{t('leaked.body', { count, formatted: count.toLocaleString(uiLocale()) })}</p>
        <div className="mt-1 flex flex-wrap gap-2">
          <Button size="sm" onClick={changePassword}>
            {t('leaked.change')}
          </Button>
          <Button size="sm" variant="text" onClick={close}>
            {t('leaked.dismiss')}
          </Button>
        </div>
      </div>
    </div>
  )
}
