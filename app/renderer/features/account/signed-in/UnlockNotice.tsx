import { useState } from 'react'
import { useTranslation } from 'react-i18next'
import { Button } from '../../../kit/controls/Button.tsx'
import { Notice } from '../../../kit/display/Notice.tsx'
import { UnlockDialog } from './UnlockDialog.tsx'

/** The password was changed on another device: sync is stopped here until the new one is typed. */
export function UnlockNotice() {
  const { t } = useTranslation(['account', 'notify'])
  const [isOpen, setOpen] = useState(false)
  return (
    <>
      <Notice
        tone="warning"
        action={
          <Button size="sm" variant="primary" onClick={() => setOpen(true)}>
            {t('login.submit')}
          </Button>
        }
      >
        {t('notify:sync.failed.PASSWORD_CHANGED')}
      </Notice>
      {isOpen && <UnlockDialog onConfirmed={async () => setOpen(false)} onClose={() => setOpen(false)} />}
    </>
  )
}
