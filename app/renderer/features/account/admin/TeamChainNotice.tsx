/*
 * Shows a warning once the statements since the last checkpoint reach one of the team's limits.
 * The owner gets a button that signs a checkpoint and a list of who used up the room; other
 * signers are told whom to wait for.
 */
import { useQuery } from '@tanstack/react-query'
import { useTranslation } from 'react-i18next'
import type { TeamTrustView } from '#core-model/account/team-views'
import type { TeamChainStatus } from '#contract/api/team-chain'
import type { TeamView } from '#contract/api/teams'
import { invoke } from '../../../bridge.ts'
import { Button } from '../../../kit/controls/Button.tsx'
import { Notice } from '../../../kit/display/Notice.tsx'
import { useSubmit } from '../../../kit/forms/submit.ts'
import { attempt, toast } from '../../../kit/layers/toast.ts'
import { nameOf } from '../teams/member-name.ts'
import { explained } from '../teams/refusals.ts'

/** Tells those who sign changes that the team accepts no more until the owner's next checkpoint. */
export function TeamChainNotice({ team, view }: { team: TeamView; view: TeamTrustView }) {
  const { t } = useTranslation('teamPolicy')
  const teamId = team.id
  // The key lies below "teams", so the chain is read again whenever the team queries are
  // invalidated.
  const chain = useQuery({
    queryKey: ['teams', 'chain', teamId],
    // For members who neither own the team nor sign, the query stays off, so there is no data and
    // nothing is rendered.
    queryFn: () => invoke('teams.chain', { teamId }),
    enabled: view.mine || view.signer === true,
  })
  const checkpoint = useSubmit(true, () =>
    attempt(async () => {
      // The call can succeed without a checkpoint being signed. That result is false rather than
      // an exception, and gets an error toast of its own.
      const isSigned = await explained(invoke('teams.checkpoint', { teamId }))
      toast({
        title: t(isSigned ? 'chain.checkpointed' : 'chain.notCheckpointed'),
        variant: isSigned ? 'success' : 'error',
      })
      // Reading the chain again lets the notice disappear once the tail is below its limits.
      await chain.refetch()
    }),
  )
  if (!chain.data || !isFull(chain.data.tail)) return null

  if (!view.mine) {
    const owner = nameOf(team, view.ownerId)
    return (
      <Notice tone="warning" title={t('chain.waitingTitle', { owner })}>
        {t('chain.waitingBody', { owner })}
      </Notice>
    )
  }
  // Those with the most statements come first and those with none are left out: counts of 2, 0 and
  // 5 become 5 and 2.
  const signers = chain.data.signers
    .filter(({ tailStatements }) => tailStatements > 0)
    .toSorted((a, b) => b.tailStatements - a.tailStatements)
  const of = chain.data.tail.statements
  return (
    <Notice
      tone="warning"
      title={t('chain.fullTitle')}
      action={
        <Button
          size="sm"
          variant="primary"
          busy={checkpoint.isBusy}
          disabled={view.updateRequired}
          onClick={() => checkpoint.submit()}
        >
          {t('chain.checkpoint')}
        </Button>
      }
    >
      <p>{t('chain.fullBody')}</p>
      <ul className="list-disc pl-5">
        {signers.map(({ userId, tailStatements }) => (
          <li key={userId}>{t('chain.signed', { name: nameOf(team, userId), n: tailStatements, of })}</li>
        ))}
      </ul>
    </Notice>
  )
}

/**
 * Reaching a single limit is enough, and equality counts: with a maximum of 100, the hundredth
 * statement makes the tail full however few bytes it takes.
 */
const isFull = (tail: TeamChainStatus['tail']): boolean =>
  tail.statements >= tail.maxStatements ||
  tail.patchBytes >= tail.maxPatchBytes ||
  tail.rebuiltBytes >= tail.maxRebuiltBytes
