/*
 * Shows one fixed, translated text as a notice.
 */
import { useTranslation } from 'react-i18next'
import { Notice } from '../display/Notice.tsx'

export function ViewOnlyNotice() {
  const { t } = useTranslation()
  return <Notice>{t('vault.viewOnly')}</Notice>
}
