/*
 * Shows the state of folder sync, the folder's details, the devices that use it and any problems
 * found in it, and lets the person turn it off. The details come from the status prop, while the
 * sync state is also updated by events from the bridge. Turning off goes through a confirmation
 * and then a request; the card doesn't hide itself afterwards, since what it shows depends on its
 * parent.
 */
import { useEffect, useState } from 'react'
import { useTranslation } from 'react-i18next'
import type { FolderSyncDevice, FolderSyncStatus, SyncState } from '#core-model/account/sync-records'
import { invoke, on } from '../../../bridge.ts'
import { DATE_AND_TIME, formatDate } from '../../../format/dates.ts'
import { i18n } from '../../../i18n/i18n.ts'
import { Button } from '../../../kit/controls/Button.tsx'
import { Notice } from '../../../kit/display/Notice.tsx'
import { Group } from '../../../kit/forms/Group.tsx'
import { InfoRow } from '../../../kit/forms/InfoRow.tsx'
import { helpScope } from '../../../kit/help/help-scope.ts'
import { InfoTip } from '../../../kit/help/InfoTip.tsx'
import { ConfirmDialog } from '../../../kit/layers/ConfirmDialog.tsx'
import { attempt, toast } from '../../../kit/layers/toast.ts'
import { rowClass } from '../../../kit/styles.ts'
import { SyncStatusRow } from '../sync/SyncStatusRow.tsx'

export function FolderSyncCard({ status }: { status: FolderSyncStatus }) {
  const { t } = useTranslation('account')
  const [isTurningOff, setTurningOff] = useState(false)
  const [live, setLive] = useState<SyncState>()
  // The prop supplies the state until the first event arrives; from then on the event's state wins
  // for as long as the card is mounted. A null in the prop becomes undefined, the one empty value
  // that folderProblem accepts.
  const state = live ?? status.state ?? undefined
  // The effect returns what the subscription returns, so React calls it as the cleanup on unmount.
  useEffect(() => on('sync.state', setLive), [])

  function turnOff() {
    // Closes the dialog before the request starts, so it can't be confirmed a second time while
    // the first request is running.
    setTurningOff(false)
    void attempt(async () => {
      // A failure leaves the function here, so the success message appears only after the request
      // has been answered.
      await invoke('folderSync.disable')
      toast({ title: t('folder.turnedOff'), variant: 'success' })
    })
  }

  return (
    <>
      <Group title={t('folder.cardTitle')} description={t('folder.hint')}>
        <SyncStatusRow
          title={t('folder.on')}
          state={state}
          problem={folderProblem(state)}
          hasProblems={({ errors }) => errors.length > 0}
        >
          <span className="flex items-center gap-1" {...helpScope}>
            <Button size="sm" onClick={() => setTurningOff(true)}>
              {t('folder.turnOff')}
            </Button>
            <InfoTip help="folderSync.turnOff" label={t('folder.turnOff')} />
          </span>
        </SyncStatusRow>
        <InfoRow label={t('folder.folder')} value={status.label} />
        <InfoRow label={t('folder.items')} value={status.items} />
        <InfoRow label={t('folder.lastRead')} value={timeText(status.lastReadAt)} />
        <InfoRow label={t('folder.lastWrite')} value={timeText(status.lastWriteAt)} />
      </Group>
      {status.devices.length > 0 && (
        <Group title={t('folder.devicesTitle')}>
          {status.devices.map((device) => (
            <DeviceRow key={device.id} device={device} />
          ))}
        </Group>
      )}
      <ProblemsNotice problems={status.problems} />
      <ConfirmDialog
        open={isTurningOff}
        title={t('folder.turnOffTitle')}
        description={t('folder.turnOffBody')}
        confirmLabel={t('folder.turnOff')}
        onConfirm={turnOff}
        onCancel={() => setTurningOff(false)}
      />
    </>
  )
}

/**
 * Describes one device by its last write and last read, either of which may be null and then reads
 * as never. The warning about the clock depends on null as well, not on the size of the value.
 */
function DeviceRow({ device }: { device: FolderSyncDevice }) {
  const { t } = useTranslation('account')
  // The clock difference is rounded to whole minutes for display: 150000 ms is 2.5 minutes and is
  // shown as 3, while 20000 ms is shown as 0.
  const { name, current, lastWriteAt, lastReadAt, clockAheadMs } = device
  return (
    <div className={rowClass}>
      <div className="flex min-w-0 flex-1 flex-col gap-0.5">
        <span className="truncate">{current ? t('folder.thisDevice', { name }) : name}</span>
        <span className="text-sm text-muted">
          {t('folder.deviceLine', { write: timeText(lastWriteAt), read: timeText(lastReadAt) })}
        </span>
        {clockAheadMs !== null && (
          <span className="text-sm text-warning">
            {t('folder.clockAhead', { minutes: Math.round(clockAheadMs / 60_000) })}
          </span>
        )}
      </div>
    </div>
  )
}

/**
 * Turns the problem counts into one list of warnings, and renders nothing if no count is high
 * enough.
 */
function ProblemsNotice({ problems }: Pick<FolderSyncStatus, 'problems'>) {
  const { t } = useTranslation('account')
  const { partial, unreadable, duplicates, keyFiles } = problems
  // The first three kinds are reported from a count of one. A single key file is no problem, so
  // that line needs at least two. Each condition that doesn't hold leaves false in the list, which
  // the filter removes. The texts also serve as React keys below, so they must differ from each
  // other.
  const lines = [
    partial > 0 && t('folder.problemPartial', { count: partial }),
    unreadable > 0 && t('folder.problemUnreadable', { count: unreadable }),
    duplicates > 0 && t('folder.problemDuplicates', { count: duplicates }),
    keyFiles > 1 && t('folder.problemKeyFiles'),
  ].filter((line) => line !== false)
  if (lines.length === 0) return null
  return (
    <Notice tone="warning">
      <ul className="list-disc pl-5">
        {lines.map((line) => (
          <li key={line}>{line}</li>
        ))}
      </ul>
    </Notice>
  )
}

/** The folder is synced by another program, which can have problems of its own. */
function folderProblem(state: SyncState | undefined): string | undefined {
  // A running sync hides the error that the state may still carry, so the message doesn't
  // contradict the progress shown.
  if (state?.status === 'syncing') return undefined
  // These two codes have a text of their own here. With any other error the result is undefined,
  // and the row has only the state itself to go by.
  if (state?.error === 'FOLDER_BUSY') return i18n.t('account:folder.busy')
  return state?.error === 'FOLDER_UNAVAILABLE' ? i18n.t('account:folder.unavailable') : undefined
}

/**
 * Compares with null rather than testing for a falsy value, so a time of 0 would still be
 * formatted as a date. As a plain function it can't use the translation hook and reads from i18n
 * directly.
 */
const timeText = (at: number | null): string =>
  at === null ? i18n.t('account:folder.never') : formatDate(at, DATE_AND_TIME)
