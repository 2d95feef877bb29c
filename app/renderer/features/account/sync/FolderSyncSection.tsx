/*
 * Lets the person turn on sync through a folder, and afterwards shows how that sync is doing. The
 * section picks its view from the folder sync status: a row that opens the setup dialog while sync
 * is off, or a card once it is on. Setup runs in two requests, first choosing a folder and then
 * enabling sync with its path and a passphrase. What the first one reports about the folder
 * decides whether the dialog joins or creates. Failures of both requests pass through one wrapper
 * that turns error codes into readable text.
 */
import { useState, useId, useEffect } from 'react'
import { useTranslation } from 'react-i18next'
import type { InvokeAnswer } from '#contract/ipc/invoke'
import { isLongSyncPassphrase, MIN_PASSPHRASE } from '#core-model/account/sync-passphrase'
import type { FolderSyncDevice, FolderSyncStatus, SyncState } from '#core-model/account/sync-records'
import { invoke, on } from '../../../bridge.ts'
import { DATE, formatDate, DATE_AND_TIME } from '../../../format/dates.ts'
import { i18n } from '../../../i18n/i18n.ts'
import { Button } from '../../../kit/controls/Button.tsx'
import { Notice } from '../../../kit/display/Notice.tsx'
import { Field } from '../../../kit/forms/Field.tsx'
import { useForm } from '../../../kit/forms/form-state.ts'
import { FormDialog } from '../../../kit/forms/FormDialog.tsx'
import { Group } from '../../../kit/forms/Group.tsx'
import { InfoRow } from '../../../kit/forms/InfoRow.tsx'
import { NavRow } from '../../../kit/forms/NavRow.tsx'
import { TextField } from '../../../kit/forms/TextField.tsx'
import { helpScope } from '../../../kit/help/help-scope.ts'
import { InfoTip } from '../../../kit/help/InfoTip.tsx'
import { ConfirmDialog } from '../../../kit/layers/ConfirmDialog.tsx'
import { toast, attempt } from '../../../kit/layers/toast.ts'
import { rowClass } from '../../../kit/styles.ts'
import { useFolderSyncStatus } from '../../../state/sync.ts'
import { textByCode } from '../error-text.ts'
import { SyncStatusRow } from './SyncStatusRow.tsx'

/** Offers to sync without an account, or shows the state of that sync. */
export function FolderSyncSection() {
  const { t } = useTranslation('account')
  const status = useFolderSyncStatus()
  const [isOpen, setOpen] = useState(false)
  // Without a status it is unknown whether sync is on, so neither the offer nor the card is shown.
  if (!status) return null
  if (status.enabled) return <FolderSyncCard status={status} />
  return (
    <Group title={t('folder.title')} description={t('folder.hint')}>
      <NavRow label={t('folder.open')} description={t('folder.openHint')} onSelect={() => setOpen(true)} />
      {isOpen && <SetupDialog onClose={() => setOpen(false)} />}
    </Group>
  )
}

/**
 * Used twice: spread into ERROR_TEXTS for failed requests in the setup dialog, and searched by
 * folderProblem for errors of a running sync. An entry added here therefore shows up in both
 * places.
 */
const FOLDER_TEXTS = {
  FOLDER_UNAVAILABLE: 'account:folder.unavailable',
  FOLDER_FULL: 'account:folder.full',
  FOLDER_READ_ONLY: 'account:folder.readOnly',
} as const
const ERROR_TEXTS = {
  ...FOLDER_TEXTS,
  FOLDER_SYNC_WRONG_PASSPHRASE: 'account:folder.wrongPassphrase',
} as const

/**
 * The answer to choosing a folder, with the path narrowed to a string. That holds because choose()
 * returns before storing anything when the path is null.
 */
type Folder = Pick<InvokeAnswer<'folderSync.choose'>, 'joins' | 'createdAt'> & { path: string }

function SetupDialog({ onClose }: { onClose: () => void }) {
  const { t } = useTranslation('account')
  const buttonId = useId()
  // Validation runs from the start, but its messages stay hidden until this is set, so an
  // untouched form does not open full of errors.
  const [isTried, setTried] = useState(false)
  const form = useForm({
    values: { folder: undefined as Folder | undefined, passphrase: '', repeated: '' },
    secrets: ['passphrase', 'repeated'],
    // An entry is false when its field is valid and a message otherwise. The repeated passphrase
    // is compared unless the folder is joined, so the comparison also applies before any folder is
    // chosen, when the second field is visible too.
    validate: ({ folder, passphrase, repeated }) => ({
      folder: !folder && t('folder.needFolder'),
      passphrase: passphraseError(passphrase, folder),
      repeated: !folder?.joins && repeated !== passphrase && t('folder.mismatch'),
    }),
    async submit({ folder, passphrase }) {
      // Narrows the type for the request below. The missing folder itself is reported to the
      // person by validate.
      if (!folder) return
      // If this rejects, neither the success toast nor onClose runs, so the dialog stays open with
      // what was entered.
      await explained(invoke('folderSync.enable', { path: folder.path, passphrase }))
      toast({ title: t('folder.turnedOn'), variant: 'success' })
      onClose()
    },
  })
  const { folder } = form.values
  // No folder yet counts as not joining: the confirmation field is shown and the submit button has
  // the text for creating.
  const isJoining = folder?.joins === true

  // When joining, any passphrase that is not empty passes, since the length rule applies only to
  // one that is being set now. An empty one is caught first, so it gets the "required" text
  // instead of "too short".
  function passphraseError(passphrase: string, chosen: Folder | undefined) {
    if (passphrase === '') return t('folder.required')
    return !chosen?.joins && !isLongSyncPassphrase(passphrase) && t('folder.tooShort', { min: MIN_PASSPHRASE })
  }

  async function choose() {
    const { canceled, path, ...found } = await explained(invoke('folderSync.choose'))
    // Cancelling leaves the form as it was, including a folder chosen earlier.
    if (canceled || path === null) return
    // An existing folder has no second field, and the lock may have cleared that.
    form.change({ folder: { path, ...found }, ...(found.joins && { repeated: '' }) })
  }

  /** Errors show only after the first attempt. */
  const check = (name: keyof typeof form.errors) => ({ ...form.check(name), error: isTried && form.errors[name] })
  // The onSubmit prop has to stay after the spread of form.dialog, because later props win in JSX.
  // Placed before it, a handler in the spread would replace this one and the attempt would not be
  // recorded.
  return (
    <FormDialog
      open
      onOpenChange={onClose}
      title={t('folder.setupTitle')}
      description={t('folder.setupDescription')}
      submitLabel={t(isJoining ? 'folder.turnOnJoin' : 'folder.turnOnCreate')}
      {...form.dialog}
      onSubmit={() => {
        // Reveals the messages of invalid fields through check(), even if the submit that follows
        // goes no further.
        setTried(true)
        form.submit()
      }}
    >
      <Field label={t('folder.folder')} htmlFor={buttonId} help="folderSync.folder" required {...check('folder')}>
        <div className="flex items-center gap-3">
          <Button
            id={buttonId}
            // Otherwise the field's label would be read as the button's name.
            aria-label={t('folder.choose')}
            size="sm"
            autoFocus
            {...form.button(choose, [])}
          >
            {t('folder.choose')}
          </Button>
          <span className="min-w-0 text-sm wrap-anywhere text-muted">{folder?.path ?? t('folder.chosenNone')}</span>
        </div>
      </Field>
      {folder && (
        <Notice>
          {isJoining
            ? t('folder.joins', { date: folder.createdAt === null ? '' : formatDate(folder.createdAt, DATE) })
            : t('folder.creates')}
        </Notice>
      )}
      <TextField
        label={t('folder.passphrase')}
        help="folderSync.passphrase"
        required
        type="password"
        autoComplete={isJoining ? 'current-password' : 'new-password'}
        {...form.bind('passphrase')}
        {...check('passphrase')}
      />
      {!isJoining && (
        <TextField
          label={t('folder.confirm')}
          help="folderSync.confirmPassphrase"
          required
          type="password"
          autoComplete="new-password"
          {...form.bind('repeated')}
          {...check('repeated')}
        />
      )}
    </FormDialog>
  )
}

/**
 * Replaces the rejection of a folder request with an error whose message can be shown to the
 * person. A successful answer passes through unchanged.
 */
const explained = <Result,>(request: Promise<Result>): Promise<Result> =>
  request.catch((error: unknown) => {
    // Keeping the first error as the cause preserves its code and stack for debugging.
    throw new Error(textByCode(error, ERROR_TEXTS), { cause: error })
  })

function FolderSyncCard({ status }: { status: FolderSyncStatus }) {
  const { t } = useTranslation('account')
  const [isTurningOff, setTurningOff] = useState(false)
  const [live, setLive] = useState<SyncState>()
  // A pushed state takes precedence over the one in the status, which only fills in until the
  // first event arrives. The final fallback turns null into undefined, the form SyncStatusRow
  // accepts for "not known yet".
  const state = live ?? status.state ?? undefined
  // The arrow function hands the return value of on() to React as the effect's cleanup, so the
  // subscription ends with the card. Adding braces without a return would leave the listener
  // behind after unmounting.
  useEffect(() => on('sync.state', setLive), [])

  function turnOff() {
    // Closes the question before the request starts, so it cannot be confirmed a second time while
    // sync is being turned off.
    setTurningOff(false)
    void attempt(async () => {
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

function DeviceRow({ device }: { device: FolderSyncDevice }) {
  const { t } = useTranslation('account')
  // The clock difference is in milliseconds and null when there is nothing to warn about. It is
  // shown in whole minutes: 150,000 ms is 2.5 minutes and is displayed as 3.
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

function ProblemsNotice({ problems }: Pick<FolderSyncStatus, 'problems'>) {
  const { t } = useTranslation('account')
  const { partial, unreadable, duplicates, keyFiles } = problems
  // Each condition yields either a text or false, and the filter drops the latter. One key file is
  // normal, so only a second one adds a line: with partial 2, unreadable 0, duplicates 0 and
  // keyFiles 1, the list has a single entry.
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
  // An error still present in the state is ignored during a new run, so the row shows that it is
  // syncing and not the old problem.
  if (state?.status === 'syncing') return undefined
  // Looks up the text for the state's error code. Without an error, or with a code not listed, the
  // result is undefined and SyncStatusRow falls back to its general status text.
  const key = Object.entries({ ...FOLDER_TEXTS, FOLDER_BUSY: 'account:folder.busy' as const }).find(
    ([code]) => code === state?.error,
  )?.[1]
  return key && i18n.t(key)
}

/**
 * Only null means "never". A timestamp of 0 would be formatted as a date like any other.
 */
const timeText = (at: number | null): string =>
  at === null ? i18n.t('account:folder.never') : formatDate(at, DATE_AND_TIME)
