/*
 * Shows whether the account has a recovery kit and lets a person create, replace or disable it. A
 * button sets the question, the question's dialog collects the password, and the change then runs
 * through the account keys helper. A newly made kit is kept only in this component's state and
 * shown in a sheet that ends with a confirmation that it was stored. The status is fetched again
 * after every attempt, failed ones included, because a request may have taken effect although its
 * answer never came. The sheet can be printed or saved as text.
 */
import { useQuery, useQueryClient } from '@tanstack/react-query'
import { useState } from 'react'
import { useTranslation } from 'react-i18next'
import type { InvokeAnswer } from '#contract/ipc/invoke'
import { isVelmarchError, messageOf } from '#core-model/errors'
import { invoke } from '../../../bridge.ts'
import { DATE, formatDate, DATE_AND_TIME } from '../../../format/dates.ts'
import { useContentProtection } from '../../../kit/content-protection.ts'
import { Button } from '../../../kit/controls/Button.tsx'
import { Checkbox } from '../../../kit/controls/Checkbox.tsx'
import { HelpText } from '../../../kit/display/HelpText.tsx'
import { LoadFailure } from '../../../kit/display/LoadFailure.tsx'
import { Notice } from '../../../kit/display/Notice.tsx'
import { StateDot } from '../../../kit/display/StateDot.tsx'
import { pickSavePath } from '../../../kit/file-dialogs.ts'
import { useForm } from '../../../kit/forms/form-state.ts'
import { FormDialog } from '../../../kit/forms/FormDialog.tsx'
import { Group } from '../../../kit/forms/Group.tsx'
import { InfoRow } from '../../../kit/forms/InfoRow.tsx'
import { DialogFrame } from '../../../kit/layers/DialogFrame.tsx'
import { toast } from '../../../kit/layers/toast.ts'
import { useMounted } from '../../../kit/mounted.ts'
import { captionClass } from '../../../kit/styles.ts'
import { useCloseOnLock } from '../../../state/lock.ts'
import { useAccountKeys } from '../signed-in/UnlockDialog.tsx'
import type { SubPageProps } from '../sub-page.ts'
import { reauthentication } from './reauth.tsx'
import './print-area.css'

/**
 * Shared with the password dialog, which marks the status as stale after a change. Any other
 * reader of the status should use this same key.
 */
export const RECOVERY_STATUS_KEY = ['account', 'recovery']

export const useRecoveryStatus = () =>
  useQuery({ queryKey: RECOVERY_STATUS_KEY, queryFn: () => invoke('recovery.status'), refetchOnMount: 'always' })

export function RecoveryKitSection({ isKitInvalidated }: Pick<SubPageProps, 'isKitInvalidated'>) {
  const { t } = useTranslation('account')
  const client = useQueryClient()
  const { data: status, error, refetch } = useRecoveryStatus()
  const [question, setQuestion] = useState<KitChange>()
  // The kit as it came from the answer. Clearing this takes the sheet off the screen, and the key
  // can't be fetched again.
  const [kit, setKit] = useState<RecoveryKit>()
  // 'lost' means the sheet closed without confirmation, and 'unanswered' that the network failed
  // while a kit was being made. The values are also the last part of the translation keys, so
  // renaming one means renaming its text.
  const [loss, setLoss] = useState<'lost' | 'unanswered'>()
  const isMounted = useMounted()
  const keys = useAccountKeys()
  // Also false while the status is loading, so code that means "off" must check `status` as well.
  const isOn = status?.enabled === true

  async function create(password: string) {
    try {
      const made = await invoke('recovery.create', { password })
      // If the person has left the page, the old kit is invalid and the new one was never shown.
      if (!isMounted.current) toast({ title: t('recovery.lost'), variant: 'warning' })
      setKit(made)
      // A new kit makes the warning about the previous one pointless.
      setLoss(undefined)
    } catch (failure) {
      // The server may have made the kit before the connection broke. The warning shows only if
      // the status then says that a kit is on; if it is off, nothing was lost.
      if (isVelmarchError(failure, 'NETWORK')) setLoss('unanswered')
      // Still a failure for the dialog, which has to show it and stay open.
      throw failure
    }
  }

  async function change(password: string) {
    // Creating and replacing are the same request; they differ only in the wording of the
    // question. The action is a function so that the helper decides when to run it.
    const act = () => (question === 'disable' ? invoke('recovery.disable', { password }) : create(password))
    try {
      await keys.run(act)
    } catch (failure) {
      // They would not log in again.
      if (!isVelmarchError(failure, 'LOCKED')) throw failure
    } finally {
      // Runs on failure too. If creating ends in a network error, for example, this is what
      // reveals whether a kit is now on.
      void client.invalidateQueries({ queryKey: RECOVERY_STATUS_KEY })
    }
    // Reached after success and after a declined login. Any other failure has been thrown by now,
    // which keeps the question open with its error.
    setQuestion(undefined)
  }

  // With an earlier status at hand, a failed refetch leaves the page as it is.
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
          disabled={!status}
          onClick={() => setQuestion(isOn ? 'replace' : 'create')}
        >
          {t(isOn ? 'recovery.replace' : 'recovery.create')}
        </Button>
        {isOn && (
          <Button variant="caution" onClick={() => setQuestion('disable')}>
            {t('recovery.disable')}
          </Button>
        )}
      </div>
      {question && <KitQuestion kind={question} onConfirm={change} onClose={() => setQuestion(undefined)} />}
      {keys.dialog}
      {kit && (
        <KitSheet
          kit={kit}
          onDone={(isStored) => {
            setKit(undefined)
            // Closing without confirmation, as the lock can do, leaves a warning that the current
            // kit may never have been stored.
            setLoss(isStored ? undefined : 'lost')
          }}
        />
      )}
    </>
  )
}

type KitChange = 'create' | 'replace' | 'disable'

/**
 * `as const` keeps the translation keys as literal types, and each `KitChange` needs an entry
 * because the dialog looks up its texts by kind.
 */
const QUESTIONS = {
  create: { title: 'recovery.create', body: 'recovery.hint', submit: 'recovery.create' },
  replace: { title: 'recovery.replaceTitle', body: 'recovery.replaceBody', submit: 'recovery.replace' },
  disable: { title: 'recovery.disableTitle', body: 'recovery.disableBody', submit: 'recovery.disable' },
} as const

interface KitQuestionProps {
  kind: KitChange
  onConfirm: (password: string) => Promise<void>
  onClose: () => void
}

/** Asks for the password: whoever passes an open window must neither take the account home nor void its kit. */
function KitQuestion({ kind, onConfirm, onClose }: KitQuestionProps) {
  const { t } = useTranslation('account')
  // Called with false, so no second factor is asked for; `onConfirm` takes nothing but the
  // password.
  const reauth = reauthentication(false)
  const form = useForm({
    ...reauth,
    submit: ({ password }) =>
      onConfirm(password).catch((failure: unknown) => {
        // The parent's failure is put into the form's terms and thrown again, so the submission
        // counts as failed.
        throw reauth.explain(failure)
      }),
  })
  const { title, body, submit } = QUESTIONS[kind]
  return (
    <FormDialog
      open
      title={t(title)}
      description={t(body)}
      submitLabel={t(submit)}
      submitVariant={kind === 'disable' ? 'danger' : 'primary'}
      onOpenChange={() => !form.isBusy && onClose()}
      {...form.dialog}
    >
      {reauth.fields(form.field)}
    </FormDialog>
  )
}

type RecoveryKit = InvokeAnswer<'recovery.create'>

interface KitSheetProps {
  kit: RecoveryKit
  /** `isStored` is false if the application locked before the person confirmed it. */
  onDone: (isStored: boolean) => void
}

/** The key is shown only once, so only "Done" closes this. */
function KitSheet({ kit, onDone }: KitSheetProps) {
  const { t } = useTranslation('account')
  // Set by the checkbox or by a successful save. Printing doesn't set it, since the code can't
  // tell whether a page came out.
  const [isStored, setStored] = useState(false)
  const isProtected = useContentProtection()
  const isMounted = useMounted()
  // Locking takes the key off the screen and passes on whether it had been confirmed by then.
  useCloseOnLock(() => onDone(isStored))

  async function save() {
    const path = await pickSavePath({
      title: t('recovery.saveTitle'),
      defaultPath: 'Velmarch Recovery Kit.txt',
      filters: [{ name: t('recovery.saveFilter'), extensions: ['txt'] }],
    })
    // The system's file dialog stays open when the lock closes this one.
    if (!path || !isMounted.current) return
    // Only the writing is covered: a cancelled file dialog has already returned above without any
    // message.
    try {
      await invoke('dialog.saveText', { path, text: kit.text })
      setStored(true)
      toast({ title: t('recovery.saved'), variant: 'success' })
    } catch (error) {
      // Leaves `isStored` as it was, so a failed save doesn't unlock "Done", but an earlier
      // confirmation still counts.
      toast({ title: t('recovery.saveFailed'), description: messageOf(error), variant: 'error' })
    }
  }

  return (
    <DialogFrame
      dismissible={false}
      onDismiss={() => onDone(isStored)}
      size="lg"
      title={t('recovery.kitTitle')}
      description={t('recovery.kitBody')}
      footer={
        <>
          <Button onClick={printArea}>{t('recovery.print')}</Button>
          <Button onClick={() => void save()}>{t('recovery.save')}</Button>
          <Button variant="primary" disabled={!isStored} onClick={() => onDone(true)}>
            {t('recovery.done')}
          </Button>
        </>
      }
    >
      {isProtected && <Notice tone="warning">{t('recovery.protected')}</Notice>}
      <div className="flex flex-col gap-1.5">
        <h3 className={captionClass}>{t('recovery.keyLabel')}</h3>
        <p className="rounded-md bg-hover px-4 py-3 text-center font-mono text-lg select-all">{kit.printable}</p>
        <HelpText>{t('recovery.createdAt', { date: formatDate(kit.createdAt, DATE_AND_TIME) })}</HelpText>
      </div>
      <pre data-print-area className="hidden font-mono text-base">
        {kit.text}
      </pre>
      <Checkbox
        label={t('recovery.storedConfirm')}
        help="recovery.stored"
        checked={isStored}
        onCheckedChange={setStored}
      />
    </DialogFrame>
  )
}

/** Prints only the element marked with `data-print-area`. */
function printArea(): void {
  const { classList } = document.documentElement
  // The class marks the whole document for the time of printing, so it has to be set before the
  // print call.
  classList.add('velmarch-printing')
  try {
    window.print()
  } finally {
    // Removed even if printing throws, or the document would stay marked as printing.
    classList.remove('velmarch-printing')
  }
}
