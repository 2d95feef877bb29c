import { useEffect } from 'react'
import { useTranslation } from 'react-i18next'
import { on } from '../../bridge.ts'
import { toast } from '../../kit/layers/toast.ts'

/** Asks for the touch that a login waits for, whichever screen is shown. It draws nothing but toasts. */
export function TouchNotice() {
  const { t } = useTranslation('keychain')
  useEffect(
    () =>
      on('auth.touch', ({ keyLabel: label }) => {
        toast({ title: t('touch.title'), description: label ? t('touch.bodyNamed', { label }) : t('touch.body') })
      }),
    [t],
  )
  return null
}
