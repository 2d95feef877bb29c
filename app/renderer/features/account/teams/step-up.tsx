import { type ReactNode, useEffect, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { isVelmarchError } from '#core-model/errors'
import { invoke } from '../../../bridge.ts'
import { FormDialog } from '../../../kit/forms/FormDialog.tsx'
import { useSubmit } from '../../../kit/forms/submit.ts'
import { useAccountStatus } from '../../../state/queries.ts'
import { type Proof, useReauth } from '../security/reauth.tsx'

/** An action that was refused until the person has confirmed who they are. */
interface Waiting {
  /** Settles its caller's promise, and never fails itself. */
  retry: () => Promise<void>
  giveUp: () => void
}

export interface StepUp {
  /** Runs a change to a team, and once more if the server first wants to know who asks. */
  run: <Result>(action: () => Promise<Result>) => Promise<Result>
  /** Belongs among the caller's elements. */
  dialog: ReactNode
}

export function useStepUp(): StepUp {
  const [waiting] = useState<Waiting[]>(() => [])
  const [isAsking, setAsking] = useState(false)

  function giveUp() {
    for (const action of waiting.splice(0)) action.giveUp()
    setAsking(false)
  }
  // A caller that has gone must not wait for ever, nor may its change still be made.
  useEffect(() => () => waiting.splice(0).forEach((action) => action.giveUp()), [waiting])

  async function retryAll() {
    // Another change may be refused while these are on their way.
    while (waiting.length > 0) await Promise.all(waiting.splice(0).map(({ retry }) => retry()))
    setAsking(false)
  }

  async function run<Result>(action: () => Promise<Result>): Promise<Result> {
    try {
      return await action()
    } catch (refusal) {
      if (!isVelmarchError(refusal, 'STEP_UP_REQUIRED')) throw refusal
      return new Promise<Result>((resolve, reject) => {
        waiting.push({ retry: () => action().then(resolve, reject), giveUp: () => reject(refusal) })
        setAsking(true)
      })
    }
  }

  return { run, dialog: isAsking && <StepUpDialog onConfirmed={retryAll} onClose={giveUp} /> }
}

function StepUpDialog({ onConfirmed, onClose }: { onConfirmed: () => Promise<void>; onClose: () => void }) {
  const { t } = useTranslation('teamPolicy')
  const { data: status } = useAccountStatus()
  const reauth = useReauth(status?.user?.totpEnabled === true)
  const { submit, isBusy, error } = useSubmit(true, async (proof: Proof) => {
    try {
      await invoke('account.stepUp', proof)
    } catch (failure) {
      throw reauth.explain(failure)
    }
    await onConfirmed()
  })
  return (
    <FormDialog
      open
      title={t('stepUp.title')}
      description={t('stepUp.body')}
      submitLabel={t('stepUp.confirm')}
      busy={isBusy}
      error={error}
      dirty={reauth.dirty && !isBusy}
      onSubmit={() => {
        const proof = reauth.take()
        if (proof) submit(proof)
      }}
      // Once the password is on its way, the change may be made at any moment.
      onOpenChange={() => !isBusy && onClose()}
    >
      {reauth.fields}
    </FormDialog>
  )
}
