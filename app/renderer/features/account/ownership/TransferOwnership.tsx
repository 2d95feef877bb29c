/*
 * Lets the owner offer the team to a member or take a running offer back. The pending owner is
 * looked up among the candidates: a match shows the row with the cancel button, no match shows the
 * select for a new offer. Both rows follow the same order of request, showOffer, toast and
 * refresh, and a failed request stops before the other three.
 */
import { useState } from 'react'
import { useTranslation } from 'react-i18next'
import type { TeamView } from '#contract/api/teams'
import { invoke } from '../../../bridge.ts'
import { Button } from '../../../kit/controls/Button.tsx'
import { Select } from '../../../kit/controls/Select.tsx'
import { RowText } from '../../../kit/forms/RowText.tsx'
import { useSubmit } from '../../../kit/forms/submit.ts'
import { helpScope } from '../../../kit/help/help-scope.ts'
import { ConfirmDialog } from '../../../kit/layers/ConfirmDialog.tsx'
import { attempt, toast } from '../../../kit/layers/toast.ts'
import { choiceRowClass, rowClass } from '../../../kit/styles.ts'
import { refreshTeams } from '../teams/trust-queries.ts'
import { explained } from '../teams/refusals.ts'
import { type Candidate, showOffer, useCandidates } from './new-owner.ts'

/** The owner's row: offers the team to a member, or shows who has not answered yet. */
export function TransferOwnership({ team }: { team: TeamView }) {
  const candidates = useCandidates(team)
  // No pending id, or one that is not among the candidates, gives undefined and leads to the row
  // for a new offer.
  const pending = candidates.find(({ value }) => value === team.pendingOwnerId)
  // Without candidates there is nobody to offer the team to, so the row disappears. The hook above
  // still runs, as hooks must not be skipped.
  if (candidates.length === 0) return null
  return pending ? <PendingOffer team={team} name={pending.label} /> : <NewOffer team={team} candidates={candidates} />
}

/**
 * Cancelling needs no confirmation and goes straight to the server.
 */
function PendingOffer({ team, name }: { team: TeamView; name: string }) {
  const { t } = useTranslation('account')
  const { submit, isBusy } = useSubmit(true, () =>
    attempt(async () => {
      // Here showOffer receives the server's answer, while NewOffer puts together the id and the
      // pending owner itself.
      showOffer(await explained(invoke('teams.transfer.cancel', { teamId: team.id })))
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

/**
 * Works in two steps: the button opens the confirmation, and confirming sends the offer. The
 * choice is kept in this component, so cancelling the confirmation does not lose it.
 */
function NewOffer({ team, candidates }: { team: TeamView; candidates: Candidate[] }) {
  const { t } = useTranslation('account')
  const [chosenId, setChosenId] = useState('')
  const [isAsking, setAsking] = useState(false)
  const chosen = candidates.find(({ value }) => value === chosenId)
  const name = chosen?.label
  // Submitting is enabled once a candidate is matched. That the candidate is verified is enforced
  // by the button, which is the one way to open the confirmation.
  const { submit, isBusy } = useSubmit(chosen !== undefined, () =>
    attempt(async () => {
      // No leaveAfterTransfer is sent, unlike when an owner hands over the team in order to leave.
      await explained(invoke('teams.transfer', { teamId: team.id, toUserId: chosenId }))
      // Must come after the awaited request, so that a refused offer is not shown as pending.
      showOffer({ id: team.id, pendingOwnerId: chosenId })
      toast({ title: t('teams.transferOffered', { name }), variant: 'success' })
      refreshTeams()
    }),
  )
  // Unverified candidates stay selectable, and the description then says why the button is
  // disabled. With no choice the optional chain gives undefined, which disables the button as
  // well.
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
          // The confirmation closes before the request runs, so progress shows on the button in
          // the row and not in the dialog.
          setAsking(false)
          submit()
        }}
      />
    </div>
  )
}
