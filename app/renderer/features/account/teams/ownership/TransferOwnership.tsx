/*
 * Shows both sides of an ownership offer: the owner's row, where it is made or cancelled, and the
 * banner in which the chosen member answers. The team's pendingOwnerId decides which row the owner
 * gets. Making or cancelling an offer first writes the new state into the cached team list and
 * then calls refreshTeams, so the row changes without waiting for the fetch. An answer from the
 * banner relies on the refresh alone. The candidates are computed in one place, which the dialog
 * for leaving uses too.
 */
import { useState, useId } from 'react'
import { useTranslation } from 'react-i18next'
import type { TeamView } from '#contract/api/teams'
import { isVelmarchError } from '#core-model/errors'
import { invoke } from '../../../../bridge.ts'
import { Button } from '../../../../kit/controls/Button.tsx'
import { Select } from '../../../../kit/controls/Select.tsx'
import { HelpText } from '../../../../kit/display/HelpText.tsx'
import { RowText } from '../../../../kit/forms/RowText.tsx'
import { useSubmit } from '../../../../kit/forms/submit.ts'
import { helpScope } from '../../../../kit/help/help-scope.ts'
import { InfoTip } from '../../../../kit/help/InfoTip.tsx'
import { ConfirmDialog } from '../../../../kit/layers/ConfirmDialog.tsx'
import { attempt, toast } from '../../../../kit/layers/toast.ts'
import { choiceRowClass, rowClass, sectionTitleClass } from '../../../../kit/styles.ts'
import { queryClient, TEAMS_KEY } from '../../../../state/queries.ts'
import { refreshTeams, useTeamTrust } from '../team-queries.ts'
import { nameOf } from '../team.ts'

/** The owner's row: offers the team to a member, or shows who has not answered yet. */
export function TransferOwnership({ team }: { team: TeamView }) {
  const candidates = useCandidates(team)
  // A pendingOwnerId that is null or belongs to no current candidate counts as no offer, and the
  // row for a new one is shown.
  const pending = candidates.find(({ value }) => value === team.pendingOwnerId)
  if (candidates.length === 0) return null
  return pending ? <PendingOffer team={team} name={pending.label} /> : <NewOffer team={team} candidates={candidates} />
}

/**
 * Keyed by the answer, so that one value picks both the request and the text of the toast.
 */
const DONE = { accept: 'teams.transferAccepted', decline: 'teams.declined' } as const

/** Asks the member whom the owner has chosen as the new owner. */
export function PendingOwnerBanner({ team }: { team: TeamView }) {
  const { t } = useTranslation('account')
  const titleId = useId()
  const [isWithdrawn, setWithdrawn] = useState(false)
  const owner = nameOf(team, team.ownerId)
  // The answer becomes the last part of the request's name: "accept" calls teams.transfer.accept.
  const { submit, isBusy } = useSubmit(true, (answer: 'accept' | 'decline') =>
    attempt(async () => {
      // Only FORBIDDEN is handled here. Returning early also skips the toast and the refresh, and
      // the banner gives way to a note. Other failures are thrown on to attempt.
      try {
        await invoke(`teams.transfer.${answer}`, { teamId: team.id })
      } catch (failure) {
        // The offer was withdrawn on the server.
        if (isVelmarchError(failure, 'FORBIDDEN')) return setWithdrawn(true)
        throw failure
      }
      toast({ title: t(DONE[answer], { team: team.name }), variant: 'success' })
      refreshTeams()
    }),
  )
  if (isWithdrawn) return <HelpText>{t('teams.noPendingTransfer', { owner })}</HelpText>
  return (
    <section
      {...helpScope}
      aria-labelledby={titleId}
      className="flex flex-col gap-2 rounded-lg border border-primary/35 bg-surface px-3 py-2.5"
    >
      <h2 className={`${sectionTitleClass} flex items-center gap-1.5`}>
        <span id={titleId}>{t('teams.offerTitle', { team: team.name })}</span>
        <InfoTip help="teams.ownershipOffer" />
      </h2>
      <p>{t('teams.acceptBanner', { owner, team: team.name })}</p>
      {team.pendingOwnerLeaves && <p>{t('teams.offerLeaves', { owner })}</p>}
      <div className="flex flex-wrap gap-2">
        <Button size="sm" disabled={isBusy} onClick={() => submit('decline')}>
          {t('teams.decline')}
        </Button>
        <Button size="sm" variant="primary" disabled={isBusy} onClick={() => submit('accept')}>
          {t('teams.acceptOwnership')}
        </Button>
      </div>
    </section>
  )
}

/**
 * The fields value and label let the list go to Select as its options without conversion;
 * isVerified is for the callers' own checks.
 */
interface Candidate {
  value: string
  label: string
  isVerified: boolean
}

/** Members who could become the owner. Ownership goes to a member's key, so this device must know that key. */
export function useCandidates(team: TeamView): Candidate[] {
  const { data: views } = useTeamTrust()
  // While the trust data is loading, or if it has no entry for this team, the list is empty and
  // every candidate counts as not verified.
  const trusted = views?.find(({ teamId }) => teamId === team.id)?.members ?? []
  // Members without a verified key stay in the list, so that callers can name the person who still
  // has to be verified. Blocking the offer is therefore up to each caller.
  return team.members
    .filter(({ userId }) => userId !== team.ownerId)
    .map(({ userId }) => ({
      value: userId,
      label: nameOf(team, userId),
      isVerified: trusted.some((member) => member.userId === userId && member.verified === 'yes'),
    }))
}

function PendingOffer({ team, name }: { team: TeamView; name: string }) {
  const { t } = useTranslation('account')
  const { submit, isBusy } = useSubmit(true, () =>
    attempt(async () => {
      // The cache is updated from the answer, which therefore has to carry the team's id and its
      // new pendingOwnerId.
      showOffer(await invoke('teams.transfer.cancel', { teamId: team.id }))
      toast({ title: t('teams.transferCancelled'), variant: 'success' })
      refreshTeams()
    }),
  )
  return (
    <div {...helpScope} className={rowClass}>
      <RowText
        label={t('teams.pendingTransferTitle')}
        help="teams.pendingTransfer"
        description={
          <>
            {t('teams.transferPending', { name })}
            {team.pendingOwnerLeaves && ` ${t('teams.leaveStayOwner', { name })}`}
          </>
        }
      />
      <Button size="sm" busy={isBusy} onClick={submit}>
        {t('teams.cancelTransfer')}
      </Button>
    </div>
  )
}

function NewOffer({ team, candidates }: { team: TeamView; candidates: Candidate[] }) {
  const { t } = useTranslation('account')
  const [chosenId, setChosenId] = useState('')
  const [isAsking, setAsking] = useState(false)
  // Looked up again on each render, so it becomes undefined if the chosen member leaves the team.
  // It is also undefined at the start, when the id is empty; the button below is then disabled,
  // just as for an unverified member.
  const chosen = candidates.find(({ value }) => value === chosenId)
  const name = chosen?.label
  const { submit, isBusy } = useSubmit(chosen !== undefined, () =>
    attempt(async () => {
      await invoke('teams.transfer', { teamId: team.id, toUserId: chosenId })
      // The request's answer is not used here, so the new state is built from the id that was
      // sent.
      showOffer({ id: team.id, pendingOwnerId: chosenId })
      toast({ title: t('teams.transferOffered', { name }), variant: 'success' })
      refreshTeams()
    }),
  )
  return (
    <div {...helpScope} className={choiceRowClass}>
      <RowText
        label={t('teams.transferTitle')}
        help="teams.transferTo"
        description={chosen && !chosen.isVerified && t('teams.transferNeedsVerified', { name })}
      />
      <div className="flex items-center gap-2">
        <Select
          className="w-52"
          aria-label={t('teams.transferTo')}
          placeholder={t('teams.transferTo')}
          options={candidates}
          value={chosenId}
          onValueChange={setChosenId}
        />
        <Button disabled={!chosen?.isVerified} busy={isBusy} onClick={() => setAsking(true)}>
          {t('teams.transfer')}
        </Button>
      </div>
      <ConfirmDialog
        open={isAsking}
        title={t('teams.transferConfirmTitle', { name })}
        description={t('teams.transferConfirmBody')}
        confirmLabel={t('teams.transfer')}
        onCancel={() => setAsking(false)}
        onConfirm={() => {
          // The confirmation closes before the request starts, and progress shows on the row's own
          // button. The choice is not cleared, so after a failure the person can try again without
          // choosing anew.
          setAsking(false)
          submit()
        }}
      />
    </div>
  )
}

/** Shows that an offer was made or withdrawn before the teams are fetched again. */
function showOffer({ id, pendingOwnerId }: Pick<TeamView, 'id' | 'pendingOwnerId'>): void {
  // With no cached list the updater returns undefined, and the query client then leaves the cache
  // alone. Only the matching team is copied and changed. The leaving flag is reset because offers
  // made in this row do not ask to leave, and a cancelled offer has nothing left to announce.
  queryClient.setQueryData<TeamView[]>(TEAMS_KEY, (teams) =>
    teams?.map((team) => (team.id === id ? { ...team, pendingOwnerId, pendingOwnerLeaves: false } : team)),
  )
}
