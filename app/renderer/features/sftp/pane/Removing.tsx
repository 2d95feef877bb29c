import { useTranslation } from 'react-i18next'
import { Button } from '../../../kit/controls/Button.tsx'
import { Notice } from '../../../kit/display/Notice.tsx'
import { type PaneModel, usePane } from './pane-model.ts'

/** The progress of a deletion that takes a while, with a button to stop it. */
export function Removing({ pane }: { pane: PaneModel }) {
  const { t } = useTranslation('sftp')
  const removing = usePane(pane, (state) => state.removing)
  if (!removing) return null
  return (
    <div className="px-2 pb-2">
      <Notice
        action={
          <Button size="sm" onClick={removing.stop}>
            {t('removing.stop')}
          </Button>
        }
      >
        {t('removing.progress', { count: removing.removed })}
      </Notice>
    </div>
  )
}
