/*
 * Shows whether a recovery kit is enabled and lets the person create, replace or disable it. A
 * first kit is created at once, while replacing and disabling need a confirmation first; these
 * actions then go through `run`, which marks what is in progress and refreshes the status
 * afterwards. A new kit stays in state only until `KitSheet` closes, and what the sheet reports
 * decides whether a warning about a lost kit appears.
 */
import { useQueryClient } from '@tanstack/react-query'
import { useState } from 'react'
import { useTranslation } from 'react-i18next'
import { isVelmarchError, messageOf } from '#core-model/errors'
import { invoke } from '../../../../bridge.ts'
import { DATE, formatDate } from '../../../../format/dates.ts'
import { Button } from '../../../../kit/controls/Button.tsx'
import { LoadFailure } from '../../../../kit/display/LoadFailure.tsx'
import { Notice } from '../../../../kit/display/Notice.tsx'
import { StateDot } from '../../../../kit/display/StateDot.tsx'
import { Group } from '../../../../kit/forms/Group.tsx'
import { InfoRow } from '../../../../kit/forms/InfoRow.tsx'
import { ConfirmDialog } from '../../../../kit/layers/ConfirmDialog.tsx'
import { attempt, toast } from '../../../../kit/layers/toast.ts'
import { useMounted } from '../../../../kit/mounted.ts'
import { useAccountKeys } from '../../signed-in/UnlockDialog.tsx'
import type { SubPageProps } from '../../sub-page.ts'
import { KitSheet, type RecoveryKit } from './KitSheet.tsx'
import { RECOVERY_STATUS_KEY, useRecoveryStatus } from './recovery-status.ts'

export function RecoveryKitSection({ isKitInvalidated }: Pick<SubPageProps, 'isKitInvalidated'>) {
  const { t } = useTranslation('account')
  const client = useQueryClient()
  const { data: status, error, refetch } = useRecoveryStatus()
  // Holds which confirmation is open. `run` clears it before it marks the action as running, so
  // the dialog is gone while the request is under way.
  const [question, setQuestion] = useState<'replace' | 'disable'>()
  const [running, setRunning] = useState<'create' | 'disable'>()
  const [kit, setKit] = useState<RecoveryKit>()
  // `lost` means that a kit was made but its sheet closed unconfirmed, `unanswered` that the
  // request failed with NETWORK and may still have taken effect. The values are also the last part
  // of a translation key, so renaming one means renaming its text. The warning shows only while a
  // kit is enabled.
  const [loss, setLoss] = useState<'lost' | 'unanswered'>()
  const isMounted = useMounted()
  const keys = useAccountKeys()
  // Also false while the status is loading. Code that must tell "off" from "not known yet" checks
  // `status` as well.
  const isOn = status?.enabled === true

  // `create` catches its own failures, so it does not reject here, while a refused disable is left
  // to `attempt`.
  async function run(kind: 'create' | 'disable', act: () => Promise<unknown>) {
    setQuestion(undefined)
    setRunning(kind)
    await attempt(act)
    setRunning(undefined)
    // Follows a failed `create` too: a request without an answer may still have changed the
    // server, and the `unanswered` warning depends on the status. It is not awaited, so the
    // buttons do not wait for the new status.
    void client.invalidateQueries({ queryKey: RECOVERY_STATUS_KEY })
  }

  async function create() {
    try {
      const made = await keys.run(() => invoke('recovery.create'))
      // If the person has left the page, the old kit is invalid and the new one was never shown.
      if (!isMounted.current) toast({ title: t('recovery.lost'), variant: 'warning' })
      setKit(made)
      // A new kit settles an earlier warning. If this one is closed unconfirmed, `onDone` below
      // sets `lost` again.
      setLoss(undefined)
    } catch (failure) {
      // Only this code leaves the outcome open. Other failures are reported by the toast alone and
      // keep `loss` as it was.
      if (isVelmarchError(failure, 'NETWORK')) setLoss('unanswered')
      toast({ title: t('recovery.createFailed'), description: messageOf(failure), variant: 'error' })
    }
  }

  // A failed refresh does not replace the page as long as an earlier status is still there to
  // show.
  if (error && !status) return <LoadFailure error={error} onRetry={refetch} />
  return (
    <>
      <p className="text-muted">{t('recovery.hint')}</p>
      {isKitInvalidated && status && !isOn && <Notice tone="warning">{t('recovery.invalidated')}</Notice>}
      {loss && isOn && <Notice tone="warning">{t(`recovery.${loss}`)}</Notice>}
      <Group>
        <InfoRow
          label={t('recovery.statusLabel')}
          value={
            !status ? (
              '…'
            ) : (
              <StateDot
                tone={isOn ? 'on' : 'off'}
                label={
                  isOn
                    ? t('recovery.statusOn', {
                        date: status.createdAt === null ? '' : formatDate(status.createdAt, DATE),
                      })
                    : t('recovery.statusOff')
                }
              />
            )
          }
        />
      </Group>
      <div className="flex flex-wrap gap-2">
        <Button
          variant={isOn ? 'secondary' : 'primary'}
          busy={running === 'create'}
          disabled={!status || running !== undefined}
          onClick={() => (isOn ? setQuestion('replace') : void run('create', create))}
        >
          {t(isOn ? 'recovery.replace' : 'recovery.create')}
        </Button>
        {isOn && (
          <Button
            variant="caution"
            busy={running === 'disable'}
            disabled={running !== undefined}
            onClick={() => setQuestion('disable')}
          >
            {t('recovery.disable')}
          </Button>
        )}
      </div>
      <ConfirmDialog
        open={question === 'replace'}
        title={t('recovery.replaceTitle')}
        description={t('recovery.replaceBody')}
        confirmLabel={t('recovery.replace')}
        onConfirm={() => void run('create', create)}
        onCancel={() => setQuestion(undefined)}
      />
      <ConfirmDialog
        open={question === 'disable'}
        destructive
        title={t('recovery.disableTitle')}
        description={t('recovery.disableBody')}
        confirmLabel={t('recovery.disable')}
        onConfirm={() => void run('disable', () => keys.run(() => invoke('recovery.disable')))}
        onCancel={() => setQuestion(undefined)}
      />
      {keys.dialog}
      {kit && (
        <KitSheet
          kit={kit}
          onDone={(isStored) => {
            // The key goes out of this component's state here, whether or not it was stored, so
            // the sheet cannot be opened again for the same kit.
            setKit(undefined)
            setLoss(isStored ? undefined : 'lost')
          }}
        />
      )}
    </>
  )
}
