import { useEffect } from 'react'
import { useTranslation } from 'react-i18next'
import { on } from '../../bridge.ts'
import { toast } from '../../kit/layers/toast.ts'

/** Shows a toast on any screen when a login waits for a touch of the security key. */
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
