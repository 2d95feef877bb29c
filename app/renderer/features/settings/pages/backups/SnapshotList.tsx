/*
 * Renders the snapshots as a table-like grid with one row each and one button per action. It
 * performs nothing itself: a click passes the action and the snapshot to the parent, unless a
 * request is running.
 */
import { useTranslation } from 'react-i18next'
import type { SnapshotView } from '#contract/ipc/views/data'
import { formatBytes } from '../../../../format/logs.ts'
import { Button } from '../../../../kit/controls/Button.tsx'
import { RowText } from '../../../../kit/forms/RowText.tsx'
import { helpScopeOf } from '../../../../kit/help/help-scope.ts'
import { InfoTip } from '../../../../kit/help/InfoTip.tsx'
import { countsLabel, reasonAndTime } from './labels.ts'

/**
 * Sets the order of the headings and of the buttons, which must match. The grid below reserves
 * exactly three columns for them, so another action needs another column there.
 */
const ACTIONS = ['restore', 'export', 'delete'] as const
export type SnapshotAction = (typeof ACTIONS)[number]

interface SnapshotListProps {
  snapshots: SnapshotView[]
  busy: boolean
  onAction: (action: SnapshotAction, snapshot: SnapshotView) => void
}

export function SnapshotList({ snapshots, busy, onAction }: SnapshotListProps) {
  const { t } = useTranslation('settings')
  // The heading and the rows use subgrid, so they share the outer columns and the buttons line up
  // under their headings. The first heading starts in column 2, above the buttons, as column 1
  // holds the text.
  return (
    <div className="grid grid-cols-[1fr_repeat(3,auto)] gap-x-1.5 gap-y-2">
      <div className="col-span-full grid grid-cols-subgrid px-3 text-sm text-muted">
        {ACTIONS.map((action) => (
          <span key={action} className="flex items-center justify-center gap-1 first:col-start-2">
            {t(`backups.${action}`)}
            <InfoTip help={`backups.${action}`} />
          </span>
        ))}
      </div>
      <ul
        aria-label={t('backups.title')}
        className="col-span-full grid grid-cols-subgrid divide-y rounded-lg border bg-surface"
      >
        {snapshots.map((snapshot) => {
          // Also goes into each button's label, so a screen reader can tell the same action on
          // different snapshots apart.
          const names = reasonAndTime(t, snapshot)
          // The no-break space keeps the size and its unit on one line when the facts wrap.
          const facts = [names.when, countsLabel(t, snapshot.counts), formatBytes(snapshot.size).replace(' ', '\u00A0')]
          return (
            <li key={snapshot.id} className="col-span-full grid min-h-row grid-cols-subgrid items-center px-3 py-2">
              <RowText label={names.reason} description={facts.join(' · ')} />
              {ACTIONS.map((action) => (
                // Not `disabled`, which would lose the focus that a closing dialog returns to this button.
                <Button
                  key={action}
                  {...helpScopeOf(`backups.${action}`)}
                  size="sm"
                  variant={action === 'delete' ? 'caution' : 'secondary'}
                  aria-label={t(`backups.${action}Of`, names)}
                  aria-keyshortcuts="F1"
                  aria-disabled={busy}
                  className="aria-disabled:opacity-50"
                  onClick={() => !busy && onAction(action, snapshot)}
                >
                  {t(`backups.${action}`)}
                </Button>
              ))}
            </li>
          )
        })}
      </ul>
    </div>
  )
}
