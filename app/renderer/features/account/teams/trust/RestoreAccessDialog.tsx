/*
 * Lets the person give members access to a team's vaults again, after checking whose key receives
 * it. The candidates come with a safety number, the vaults to be granted and a `verified` state
 * that decides what is possible: 'yes' can be restored at once, 'no' needs a tick that the number
 * was compared, and 'changed' is blocked. The button of the dialog and the button of a row lead to
 * the same submit function, with all verified candidates or just one. After each attempt the ticks
 * are cleared and the list is fetched again.
 */
import { useQuery } from '@tanstack/react-query'
import { useState } from 'react'
import { useTranslation } from 'react-i18next'
import type { RestoreAccessCandidate } from '#core-model/account/team-views'
import { messageOf } from '#core-model/errors'
import type { TeamView } from '#contract/api/teams'
import { invoke } from '../../../../bridge.ts'
import { Button } from '../../../../kit/controls/Button.tsx'
import { Checkbox } from '../../../../kit/controls/Checkbox.tsx'
import { ErrorText } from '../../../../kit/display/ErrorText.tsx'
import { HelpText } from '../../../../kit/display/HelpText.tsx'
import { FormDialog } from '../../../../kit/forms/FormDialog.tsx'
import { useSubmit } from '../../../../kit/forms/submit.ts'
import { toast } from '../../../../kit/layers/toast.ts'
import { ListSkeleton } from '../../../../kit/screens/ListSkeleton.tsx'
import { SafetyNumber, VerifiedBadge } from './trust-controls.tsx'
import { refreshTeams } from '../team-queries.ts'
import { nameOf } from '../team.ts'

/** The height of a candidate's row with a verified number. */
const ROW_HEIGHT = 76

/** Includes the key, so that a tick for one key never counts for another. */
const keyOf = ({ userId, fingerprint }: RestoreAccessCandidate): string => `${userId}:${fingerprint}`

export function RestoreAccessDialog({ team, onClose }: { team: TeamView; onClose: () => void }) {
  const { t } = useTranslation(['account', 'common'])
  // Holds the results of `keyOf`. The ticks live only as long as the dialog and are not stored
  // anywhere.
  const [ticked, setTicked] = useState<readonly string[]>([])
  const candidates = useQuery({
    queryKey: ['teams', 'restoreCandidates', team.id],
    queryFn: () => invoke('teams.restoreCandidates', { teamId: team.id }),
    // Not cached: the request contains what was shown, and an outdated list would be refused.
    gcTime: 0,
  })
  // Empty while loading and after a failed first request, so the code below needs no special case
  // and the dialog's button stays disabled.
  const list = candidates.data ?? []
  // The dialog's button restores only these. A ticked candidate is not among them: with one 'yes',
  // one ticked 'no' and one 'changed', it sends one member, and the ticked one needs the button in
  // its row.
  const verified = list.filter((candidate) => candidate.verified === 'yes')

  const { submit, isBusy, error } = useSubmit(true, async (chosen: RestoreAccessCandidate[]) => {
    // Sends the fingerprint and permissions exactly as they were listed, so the request states
    // which key and which access the person saw. Names and safety numbers are for display and are
    // left out.
    const members = chosen.map(({ userId, fingerprint, vaults }) => ({
      userId,
      fingerprint,
      vaults: vaults.map(({ vaultId, permission }) => ({ vaultId, permission })),
    }))
    // There is no `catch`: the error passes on to `useSubmit` after the cleanup, and the dialog
    // shows it.
    try {
      await invoke('teams.restoreAccess', { teamId: team.id, members })
      toast({ title: t('trust.restored', { count: members.length }), variant: 'success' })
    } finally {
      // Some may have been restored before one failed.
      refreshTeams()
      // Cleared after a failure too, so that an unverified number has to be confirmed again
      // against the new list.
      setTicked([])
      // Awaited, so the submit function ends only when the new list is there. `refetch` does not
      // throw by default, so it cannot replace an error from the restore.
      await candidates.refetch()
    }
  })

  return (
    <FormDialog
      open
      size="lg"
      onOpenChange={onClose}
      title={t('trust.restoreTitle')}
      description={t('trust.restoreBody')}
      cancelLabel={t('common:actions.close')}
      submitLabel={t('trust.restoreAll')}
      submitDisabled={verified.length === 0}
      busy={isBusy}
      error={error}
      onSubmit={() => submit(verified)}
    >
      {candidates.isPending && <ListSkeleton rowHeight={ROW_HEIGHT} />}
      {candidates.data?.length === 0 && <p>{t('trust.restoreEmpty')}</p>}
      {list.some((candidate) => candidate.verified === 'no') && <HelpText>{t('trust.restoreAllHint')}</HelpText>}
      <ul className="flex flex-col divide-y empty:hidden">
        {list.map((candidate) => {
          // Also the React key: if a member's fingerprint changes between two fetches, the row is
          // built anew and is not ticked.
          const key = keyOf(candidate)
          return (
            <Candidate
              key={key}
              name={nameOf(team, candidate.userId)}
              candidate={candidate}
              isBusy={isBusy}
              isCompared={ticked.includes(key)}
              onCompared={(isTicked) => setTicked(isTicked ? [...ticked, key] : ticked.filter((one) => one !== key))}
              onRestore={() => submit([candidate])}
            />
          )
        })}
      </ul>
      {candidates.error && <ErrorText>{messageOf(candidates.error)}</ErrorText>}
    </FormDialog>
  )
}

interface CandidateProps {
  name: string
  candidate: RestoreAccessCandidate
  isBusy: boolean
  /**
   * Matters only for a candidate whose state is 'no'. Only such a row has the checkbox.
   */
  isCompared: boolean
  onCompared: (isCompared: boolean) => void
  onRestore: () => void
}

function Candidate({ name, candidate, isBusy, isCompared, onCompared, onRestore }: CandidateProps) {
  const { t } = useTranslation('account')
  const { safetyNumber, vaults, verified } = candidate
  // Any permission other than 'edit' is worded as viewing, and a vault without a name gets a
  // general one. The parts are joined with commas into one sentence below.
  const granted = vaults.map((vault) => {
    const permission = t(vault.permission === 'edit' ? 'teams.canEdit' : 'teams.canView')
    return `${vault.name ?? t('trust.unnamedVault')} (${permission})`
  })
  // The row's button is locked while a request runs. Apart from that, 'yes' is free, 'no' opens
  // with the tick, and 'changed' stays locked whatever was ticked. The button's label includes the
  // name, because its visible text is the same in each row.
  return (
    <li className="flex items-start gap-3 py-2.5">
      <div className="flex min-w-0 flex-1 flex-col gap-1 wrap-anywhere">
        <span className="flex flex-wrap items-center gap-2 font-medium">
          {name}
          <VerifiedBadge state={verified} isBlocking />
        </span>
        <SafetyNumber value={safetyNumber} />
        <span className="text-sm text-muted">
          {granted.length > 0 ? t('trust.restoreVaults', { vaults: granted.join(', ') }) : t('trust.restoreNoVaults')}
        </span>
        {verified === 'no' && (
          <Checkbox
            label={t('trust.restoreCompared', { name })}
            help="teams.restoreCompared"
            disabled={isBusy}
            checked={isCompared}
            onCheckedChange={onCompared}
          />
        )}
        {verified === 'changed' && <ErrorText small>{t('trust.restoreBlocked')}</ErrorText>}
      </div>
      <Button
        size="sm"
        aria-label={`${t('trust.restoreOne')} ${name}`}
        disabled={isBusy || verified === 'changed' || (verified === 'no' && !isCompared)}
        onClick={onRestore}
      >
        {t('trust.restoreOne')}
      </Button>
    </li>
  )
}
