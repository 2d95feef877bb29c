import { useTranslation } from 'react-i18next'
import type { ProfileStatus } from '#contract/ipc/views/profiles'
import { Button } from '../../kit/controls/Button.tsx'
import { Notice } from '../../kit/display/Notice.tsx'
import { WarningIcon } from '../../kit/icons.tsx'
import { captionClass } from '../../kit/styles.ts'
import { forgetRecovered, useProfileState } from '../../state/lock.ts'
import { Cover } from '../lock/Cover.tsx'
import { RecoveryOptions } from './RecoveryOptions.tsx'

export function ProfileOverlay() {
  const status = useProfileState((state) => state.status)
  if (status?.state === 'unavailable') return <Unavailable {...status} />
  return status?.recovered ? <Recovered {...status.recovered} /> : null
}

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
      <RecoveryOptions />
    </Cover>
  )
}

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

function Fact({ label, text }: { label: string; text: string }) {
  return (
    <div className="flex flex-col gap-1">
      <dt className={captionClass}>{label}</dt>
      <dd className="font-mono text-sm wrap-anywhere select-text">{text}</dd>
    </div>
  )
}
