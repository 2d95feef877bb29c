/*
 * Offers to reset or delete the account, each behind a dialog that asks for a typed word. One
 * state value names the open dialog, so the two can't be open together. Each dialog passes its
 * action through a shared guard that ignores a second submission while the first is running, and
 * it can't be dismissed during that time. A reset goes through the account keys helper, whose own
 * dialog is drawn beside the form, while a deletion sends the password along with the word.
 */
import { useState } from 'react'
import { useTranslation } from 'react-i18next'
import { invoke } from '../../../bridge.ts'
import { DATE_AND_TIME, formatDate } from '../../../format/dates.ts'
import { Button } from '../../../kit/controls/Button.tsx'
import { useDraft } from '../../../kit/forms/draft.ts'
import { FormDialog } from '../../../kit/forms/FormDialog.tsx'
import { TextField } from '../../../kit/forms/TextField.tsx'
import { attempt, toast } from '../../../kit/layers/toast.ts'
import { sectionTitleClass } from '../../../kit/styles.ts'
import { refreshAccountStatus } from '../../../state/queries.ts'
import { useAccountKeys } from '../signed-in/UnlockDialog.tsx'

/**
 * Compared exactly, without trimming or changing case: "delete" or "DELETE " keeps the submit
 * button disabled. The same constant is sent with both requests, so the word asked for and the
 * word sent can't drift apart.
 */
const CONFIRM_WORD = 'DELETE'

export function DangerZone() {
  const { t } = useTranslation('account')
  const [question, setQuestion] = useState<'reset' | 'delete'>()
  const close = () => setQuestion(undefined)
  return (
    <section className="mt-3 flex flex-col gap-3 rounded-lg border border-danger/35 bg-surface px-3 py-2.5">
      <div className="flex flex-col gap-0.5">
        <h2 className={`${sectionTitleClass} text-danger`}>{t('danger.title')}</h2>
        <p className="text-sm text-muted">{t('danger.hint')}</p>
      </div>
      <div className="flex flex-wrap gap-2">
        <Button variant="caution" onClick={() => setQuestion('reset')}>
          {t('danger.resetAccount')}
        </Button>
        <Button variant="caution" onClick={() => setQuestion('delete')}>
          {t('danger.deleteAccount')}
        </Button>
      </div>
      {question === 'reset' && <ResetDialog onClose={close} />}
      {question === 'delete' && <DeleteDialog onClose={close} />}
    </section>
  )
}

function ResetDialog({ onClose }: { onClose: () => void }) {
  const { t } = useTranslation('account')
  const [word, setWord] = useState('')
  const { isBusy, run } = useOneAtATime()
  // The helper may have to show a dialog of its own while it runs the reset, so `keys.dialog` must
  // stay in the output below.
  const keys = useAccountKeys()

  async function reset() {
    // A rejection skips the two lines below, so the dialog stays open and no success is reported.
    await keys.run(() => invoke('account.reset', { confirm: CONFIRM_WORD }))
    onClose()
    toast({ title: t('danger.resetDone'), variant: 'success' })
  }

  return (
    <>
      <FormDialog
        open
        submitVariant="danger"
        title={t('danger.resetTitle')}
        description={t('danger.resetDescription')}
        submitLabel={t('danger.resetConfirm')}
        submitDisabled={word !== CONFIRM_WORD}
        busy={isBusy}
        onSubmit={() => run(reset)}
        onOpenChange={() => !isBusy && onClose()}
      >
        <WordField value={word} onValueChange={setWord} />
      </FormDialog>
      {keys.dialog}
    </>
  )
}

function DeleteDialog({ onClose }: { onClose: () => void }) {
  const { t } = useTranslation('account')
  // The password lives in this dialog's state and goes when the dialog is unmounted.
  const { values, bind } = useDraft({ word: '', password: '' })
  const { isBusy, run } = useOneAtATime()

  async function remove() {
    const { restorableUntil } = await invoke('account.delete', { confirm: CONFIRM_WORD, password: values.password })
    onClose()
    // A toast, because the page disappears with the account.
    const date = formatDate(restorableUntil, DATE_AND_TIME)
    toast({ title: t('danger.restorableUntil', { date }), variant: 'success' })
    // Comes last, since the refreshed status takes this page away. The toast already holds the
    // date by then.
    refreshAccountStatus()
  }

  return (
    <FormDialog
      open
      submitVariant="danger"
      title={t('danger.deleteTitle')}
      description={t('danger.deleteDescription')}
      submitLabel={t('danger.deleteConfirm')}
      submitDisabled={values.word !== CONFIRM_WORD || values.password === ''}
      busy={isBusy}
      onSubmit={() => run(remove)}
      onOpenChange={() => !isBusy && onClose()}
    >
      <WordField {...bind('word')} />
      <TextField
        type="password"
        autoComplete="current-password"
        label={t('security.oldPassword')}
        help="account.currentPassword"
        {...bind('password')}
      />
    </FormDialog>
  )
}

function WordField(props: { value: string; onValueChange: (word: string) => void }) {
  const { t } = useTranslation('account')
  return <TextField label={t('danger.typeDelete')} help="danger.typeDelete" {...props} />
}

/** Two resets at once could leave the server and this device with different keys. */
function useOneAtATime() {
  const [isBusy, setBusy] = useState(false)
  function run(act: () => Promise<unknown>) {
    // A second call is dropped, not queued.
    if (isBusy) return
    setBusy(true)
    // Busy is cleared in `then` alone, which relies on `attempt` resolving even when the action
    // fails.
    void attempt(act).then(() => setBusy(false))
  }
  return { isBusy, run }
}
