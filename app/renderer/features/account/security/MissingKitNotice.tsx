import type { ReactNode } from 'react'
import { useTranslation } from 'react-i18next'
import { openAccountPage } from '../../../frame/navigation.ts'
import { Button } from '../../../kit/controls/Button.tsx'
import { Notice } from '../../../kit/display/Notice.tsx'
import { useRecoveryStatus } from './RecoveryKitSection.tsx'

/** Offers a recovery kit to whoever has none. The children say what it is good for. */
export function MissingKitNotice({ children }: { children: ReactNode }) {
  const { t } = useTranslation('account')
  const { data: status } = useRecoveryStatus()
  if (status?.enabled !== false) return null
  return (
    <Notice
      action={
        <Button size="sm" onClick={() => openAccountPage('recovery')}>
          {t('recovery.setUp')}
        </Button>
      }
    >
      {children}
    </Notice>
  )
}
