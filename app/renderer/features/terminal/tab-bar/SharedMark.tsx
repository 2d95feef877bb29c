/*
 * Shows a badge if one of the given panes has a hosted share, and opens the share dialog for that
 * pane on click.
 */
import { useTranslation } from 'react-i18next'
import { PointerButton } from '../../../kit/controls/PointerButton.tsx'
import { sessionIdOf } from '../../../workspace/panes.ts'
import { hostedShareOf, openShareDialog, useShares } from '../../../workspace/share/shares.ts'
import { useTabsStore } from '../../../workspace/tabs-store.ts'

/** Shown while others can see one of the tab's terminals. */
export function SharedMark({ paneIds }: { paneIds: string[] }) {
  const { t } = useTranslation('terminal')
  const panes = useTabsStore((workspace) => workspace.panes)
  // The first shared pane in the order of `paneIds` wins, so with several shares the dialog opens
  // for that one.
  const sharedPaneId = useShares((state) =>
    paneIds.find((id) => {
      // A pane without a session gives null and is passed over.
      const sessionId = sessionIdOf(panes[id])
      return sessionId !== null && hostedShareOf(state, sessionId)
    }),
  )
  if (!sharedPaneId) return null
  return (
    <PointerButton
      label={t('share.sharedBadge')}
      onClick={() => openShareDialog(sharedPaneId)}
      className="h-5 w-auto bg-primary px-1.5 text-xs font-semibold text-on-primary hover:bg-primary hover:brightness-110"
    >
      {t('share.sharedShort')}
    </PointerButton>
  )
}
