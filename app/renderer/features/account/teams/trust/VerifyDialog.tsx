/*
 * Shows another person's safety number beside one's own and, on submit, sends the request that the
 * mode calls for. The mode selects both the texts and the commands, so the two must agree. The
 * teams are refreshed whether the request succeeds or fails, but the toast and closing follow
 * success alone.
 */
import { useTranslation } from 'react-i18next'
import { invoke } from '../../../../bridge.ts'
import { Fact } from '../../../../kit/display/Fact.tsx'
import { FormDialog } from '../../../../kit/forms/FormDialog.tsx'
import { useSubmit } from '../../../../kit/forms/submit.ts'
import { toast } from '../../../../kit/layers/toast.ts'
import { SafetyNumber } from './trust-controls.tsx'
import { refreshTeams, useMySafetyNumber } from '../team-queries.ts'

/**
 * Shared by both key changes, which read the same and differ only in the command that accept
 * sends.
 */
const NEW_KEY = {
  title: 'trust.keyChangeTitle',
  body: 'trust.keyChangeBody',
  confirm: 'trust.verifyAndContinue',
} as const
const TEXTS = {
  verify: { title: 'trust.verifyTitle', body: 'trust.verifyBody', confirm: 'trust.markVerified' },
  confirm: { title: 'trust.confirmTitle', body: 'trust.confirmBody', confirm: 'trust.confirm' },
  'owner-key': NEW_KEY,
  'member-key': NEW_KEY,
} as const

/** Whose number to compare, and what a match confirms. */
export interface Comparison {
  mode: keyof typeof TEXTS
  userId: string
  name: string
  safetyNumber: string
  /**
   * Sent with every request in accept, and never displayed.
   */
  fingerprint: string
  /** What to say afterwards. By default, that the number is now verified. */
  done?: string
}

export function VerifyDialog({ teamId, onClose, ...comparison }: Comparison & { teamId: string; onClose: () => void }) {
  const { t } = useTranslation('account')
  // Undefined until loaded; SafetyNumber then shows its placeholder for a missing value.
  const { data: mine } = useMySafetyNumber()
  const { mode, name, safetyNumber, done = t('trust.markedVerified', { name }) } = comparison
  const texts = TEXTS[mode]
  const { submit, isBusy, error } = useSubmit(true, async () => {
    // Also after an error: the number may have changed again.
    await accept(teamId, comparison).finally(refreshTeams)
    toast({ title: done, variant: 'success' })
    onClose()
  })
  return (
    <FormDialog
      open
      onOpenChange={onClose}
      title={t(texts.title, { name })}
      description={t(texts.body, { name })}
      submitLabel={t(texts.confirm)}
      busy={isBusy}
      error={error}
      onSubmit={submit}
    >
      <dl className="flex flex-col gap-3 text-lg">
        <Fact label={t('trust.theirNumber', { name })}>
          <SafetyNumber value={safetyNumber} />
        </Fact>
        <Fact label={t('trust.yourSafetyNumber')}>
          <SafetyNumber value={mine?.safetyNumber} />
        </Fact>
      </dl>
    </FormDialog>
  )
}

/**
 * The first two modes accept a changed key and return early. The others record the verification,
 * and 'confirm' goes on to confirmMember only once verifyMember has resolved, so a failed
 * verification confirms nobody.
 */
async function accept(teamId: string, { mode, userId, fingerprint }: Comparison): Promise<void> {
  if (mode === 'owner-key') return invoke('teams.acceptOwnerKey', { teamId, fingerprint })
  if (mode === 'member-key') return invoke('teams.acceptMemberKey', { teamId, userId, fingerprint })
  await invoke('teams.verifyMember', { userId, fingerprint })
  if (mode === 'confirm') await invoke('teams.confirmMember', { teamId, userId, fingerprint })
}
