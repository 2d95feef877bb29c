/*
 * Shows the error of a pane as a danger notice and, when the pane is not connected, offers a way
 * out of it. Without an error it renders nothing, even if a lost notice is passed.
 */
import { useTranslation } from 'react-i18next'
import { shownName } from '../../../format/file-name.ts'
import { Button } from '../../../kit/controls/Button.tsx'
import { Notice } from '../../../kit/display/Notice.tsx'
import { type PaneModel, usePane } from './pane-model.ts'

/** Replaces the error of a pane that cannot just reconnect. */
export interface LostNotice {
  message: string
  action?: { label: string; run: () => void }
}

export function PaneError({ pane, lost }: { pane: PaneModel; lost?: LostNotice }) {
  const { t } = useTranslation('sftp')
  const error = usePane(pane, (state) => state.error)
  const isConnected = usePane(pane, ({ path, isChannelLost }) => path !== '' && !isChannelLost)
  if (error === null) return null

  const reconnect = { label: t('actions.reconnect'), run: () => pane.reconnect() }
  // A connected pane shows just the error, without a button. Otherwise lost replaces message and
  // action together, so a lost notice without an action hides the reconnect button too.
  const { message, action }: LostNotice = isConnected
    ? { message: error }
    : (lost ?? { message: error, action: reconnect })
  return (
    <Notice
      tone="danger"
      action={
        action && (
          <Button size="sm" onClick={action.run}>
            {action.label}
          </Button>
        )
      }
    >
      {shownName(message)}
    </Notice>
  )
}
