/*
 * Covers the window when the profile could not be opened, or after it was recovered. Which cover
 * appears depends only on the shared profile status. The first states the reason and offers ways
 * out, each a request to the main process of which one runs at a time; the second reports what was
 * done and waits to be acknowledged.
 */
import { useState } from 'react'
import { useTranslation } from 'react-i18next'
import type { ProfileStatus } from '#contract/ipc/views/profiles'
import { messageOf } from '#core-model/errors'
import { invoke } from '../../bridge.ts'
import { Button } from '../../kit/controls/Button.tsx'
import { Input } from '../../kit/controls/Input.tsx'
import { ErrorText } from '../../kit/display/ErrorText.tsx'
import { Notice } from '../../kit/display/Notice.tsx'
import { Field } from '../../kit/forms/Field.tsx'
import { Fields } from '../../kit/forms/Fields.tsx'
import { Form } from '../../kit/forms/Form.tsx'
import { WarningIcon, CopyIcon, FolderIcon, RefreshIcon } from '../../kit/icons.tsx'
import { captionClass } from '../../kit/styles.ts'
import { forgetRecovered, useProfileState } from '../../state/lock.ts'
import { Cover } from '../lock/Cover.tsx'
import { backupError } from '../settings/backup-file.ts'
import { ProfileSwitch } from './ProfileSwitch.tsx'

export function ProfileOverlay() {
  const status = useProfileState((state) => state.status)
  // Checked first, so an unavailable profile hides any report of an earlier recovery.
  if (status?.state === 'unavailable') return <Unavailable {...status} />
  return status?.recovered ? <Recovered {...status.recovered} /> : null
}

/**
 * `failure` may be missing: the reason is then given as unknown and the row with details is left
 * out. `recoveryError` is shown in addition to the reason, not in its place.
 */
function Unavailable({ dir, failure, recoveryError }: ProfileStatus) {
  const { t } = useTranslation('profile')
  return (
    <Cover label={t('title')} state="unavailable" className="max-w-xl">
      <h1 className="flex items-center gap-2.5 text-xl font-semibold">
        <WarningIcon className="size-5 text-warning" />
        {t('title')}
      </h1>
      <div className="flex flex-col gap-2">
        <p>{t(`reason.${failure?.reason ?? 'unknown'}`)}</p>
        <p className="text-muted">{t('intact')}</p>
      </div>
      <dl className={factsClass}>
        <Fact label={t('folder')} text={dir} />
        {failure && <Fact label={t('details')} text={`${failure.code}: ${failure.detail}`} />}
      </dl>
      {recoveryError && <Notice tone="danger">{t('moveFailed', { error: recoveryError })}</Notice>}
      <RecoveryOptions isDamaged={failure?.reason === 'database-corrupt'} />
      <ProfileSwitch />
    </Cover>
  )
}

/**
 * `backup` chooses between two notices, and any other value shows neither. `error` is independent
 * of it, so a pending backup and an error can appear together.
 */
function Recovered({ backupDir, backup, error }: NonNullable<ProfileStatus['recovered']>) {
  const { t } = useTranslation('profile')
  return (
    <Cover label={t('recovered.title')} state="locked" className="max-w-xl">
      <h1 className="text-xl font-semibold">{t('recovered.title')}</h1>
      <p>{t('recovered.moved')}</p>
      <dl className={factsClass}>
        <Fact label={t('folder')} text={backupDir} />
      </dl>
      {backup === 'restored' && <Notice>{t('recovered.restored')}</Notice>}
      {backup === 'pending' && <Notice tone="warning">{t('recovered.pending')}</Notice>}
      {error && <Notice tone="danger">{t('recovered.failed', { error })}</Notice>}
      <Button variant="primary" autoFocus className="self-start" onClick={forgetRecovered}>
        {t('recovered.continue')}
      </Button>
    </Cover>
  )
}

const factsClass = 'flex flex-col gap-3 rounded-lg border bg-surface p-3'

/**
 * The text can be selected, so that a path or an error code can be copied, and it breaks anywhere,
 * as a long path may have no spaces.
 */
function Fact({ label, text }: { label: string; text: string }) {
  return (
    <div className="flex flex-col gap-1">
      <dt className={captionClass}>{label}</dt>
      <dd className="font-mono text-sm wrap-anywhere select-text">{text}</dd>
    </div>
  )
}

/**
 * Names the button that shows "working". Opening the logs and copying diagnostics share `other`,
 * as their labels do not change.
 */
type Action = 'retry' | 'repair' | 'startEmpty' | 'restore' | 'other'

const BACKUP_FILES = [{ name: 'Velmarch backup', extensions: ['velmarchbackup', 'json'] }]
const buttonsClass = 'flex flex-wrap gap-2'

/** The ways to recover a profile that did not open. After a success, the main process reloads the page. */
function RecoveryOptions({ isDamaged }: { isDamaged: boolean }) {
  const { t } = useTranslation('profile')
  // Undefined while idle. Any value also makes all the fields below busy, whichever action it
  // names.
  const [running, setRunning] = useState<Action>()
  const [error, setError] = useState<string>()
  const [isCopied, setCopied] = useState(false)
  // The choice that awaits confirmation. While undefined, the two buttons that lead to the choices
  // are shown instead.
  const [step, setStep] = useState<'startEmpty' | 'restore'>()
  const [password, setPassword] = useState('')

  // Failures of every action and of the file dialog end here, so they are all worded alike.
  const fail = (failure: unknown) => setError(t('actionFailed', { error: messageOf(backupError(failure)) }))
  const labelOf = (action: Action, label: string) => (running === action ? t('working') : label)

  // Clears the messages of the previous action first, so what is shown belongs to the latest one.
  // `running` is reset after a failure too, or the buttons would stay busy and nothing could be
  // tried again.
  function run(action: Action, request: () => Promise<unknown>): void {
    setRunning(action)
    setError(undefined)
    setCopied(false)
    request()
      .catch(fail)
      .finally(() => setRunning(undefined))
  }

  // The file is chosen before `run` starts, so nothing is marked as working while the dialog is
  // open. If it is cancelled, `paths` is empty, `path` is undefined and nothing is requested.
  // `fail` here covers only the dialog, as a failed restore is caught in `run`.
  function restore(): void {
    invoke('dialog.openFile', { title: t('restoreTitle'), filters: BACKUP_FILES }).then(({ paths: [path] }) => {
      if (path) run('restore', () => invoke('profile.restoreBackup', { path, password }))
    }, fail)
  }

  // Confirms only after the copy has succeeded. `run` has already removed an earlier confirmation
  // by then.
  const copyDiagnostics = () => invoke('profile.copyDiagnostics').then(() => setCopied(true))
  // Shared by both steps. It takes the focus only when starting empty, so that a hasty Enter
  // cancels instead of confirming; when restoring, the password field has the focus.
  const cancel = (
    <Button autoFocus={step === 'startEmpty'} onClick={() => setStep(undefined)}>
      {t('cancel')}
    </Button>
  )

  // `isDamaged` decides which button is primary and focused: repair if the database is corrupt,
  // otherwise retry, with repair left out. Starting empty and restoring need a second step,
  // because they do more than try the same profile again. A restore cannot be submitted without a
  // password.
  return (
    <Fields busy={running !== undefined} className="flex min-w-0 flex-col gap-4">
      {error && <ErrorText>{error}</ErrorText>}
      {isCopied && <output className="text-muted">{t('copied')}</output>}
      <div className={buttonsClass}>
        {isDamaged && (
          <Button variant="primary" autoFocus onClick={() => run('repair', () => invoke('profile.repair'))}>
            {labelOf('repair', t('repair'))}
          </Button>
        )}
        <Button
          variant={isDamaged ? 'secondary' : 'primary'}
          autoFocus={!isDamaged}
          onClick={() => run('retry', () => invoke('profile.retry'))}
        >
          <RefreshIcon />
          {labelOf('retry', t('retry'))}
        </Button>
        <Button onClick={() => run('other', () => invoke('log.openFolder'))}>
          <FolderIcon />
          {t('openLogs')}
        </Button>
        <Button onClick={() => run('other', copyDiagnostics)}>
          <CopyIcon />
          {t('copyDiagnostics')}
        </Button>
      </div>

      <section className="mt-1 flex flex-col gap-3 border-t pt-4">
        <h2 className="font-semibold">{t('otherWays')}</h2>
        {step === undefined && (
          <div className={buttonsClass}>
            <Button onClick={() => setStep('startEmpty')}>{t('startEmpty')}</Button>
            <Button onClick={() => setStep('restore')}>{t('restore')}</Button>
          </div>
        )}
        {step === 'startEmpty' && (
          <>
            <Notice tone="warning">{t('startEmptyBody')}</Notice>
            <div className={buttonsClass}>
              <Button variant="primary" onClick={() => run('startEmpty', () => invoke('profile.startEmpty'))}>
                {labelOf('startEmpty', t('startEmptyConfirm'))}
              </Button>
              {cancel}
            </div>
          </>
        )}
        {step === 'restore' && (
          <Form onSubmit={restore} className="flex flex-col gap-3">
            <p className="text-muted">{t('restoreBody')}</p>
            <Field label={t('restorePassword')} htmlFor="restore-password" help="restore.password">
              <Input
                id="restore-password"
                type="password"
                autoFocus
                value={password}
                onChange={(event) => setPassword(event.target.value)}
              />
            </Field>
            <div className={buttonsClass}>
              <Button type="submit" variant="primary" disabled={password === ''}>
                {labelOf('restore', t('restoreChoose'))}
              </Button>
              {cancel}
            </div>
          </Form>
        )}
      </section>
    </Fields>
  )
}
