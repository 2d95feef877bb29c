/*
 * Shows an ownership offer to the member it was made to and sends the answer. Accepting and
 * declining share one submit, which differs by the name of the call and the final toast. If the
 * server forbids the answer, the banner is replaced by a note that there is no offer any more;
 * other failures are passed on to be explained.
 */
import { useId, useState } from 'react'
import { useTranslation } from 'react-i18next'
import type { TeamView } from '#contract/api/teams'
import { isVelmarchError } from '#core-model/errors'
import { invoke } from '../../../bridge.ts'
import { Button } from '../../../kit/controls/Button.tsx'
import { HelpText } from '../../../kit/display/HelpText.tsx'
import { useSubmit } from '../../../kit/forms/submit.ts'
import { helpScope } from '../../../kit/help/help-scope.ts'
import { InfoTip } from '../../../kit/help/InfoTip.tsx'
import { attempt, toast } from '../../../kit/layers/toast.ts'
import { sectionTitleClass } from '../../../kit/styles.ts'
import { refreshTeams } from '../teams/trust-queries.ts'
import { explained } from '../teams/refusals.ts'

/**
 * The keys are the two possible answers and also the last part of the call names, so the three
 * have to change together.
 */
const DONE = { accept: 'teams.transferAccepted', decline: 'teams.declined' } as const

/** Asks the member whom the owner has chosen as the new owner. */
export function PendingOwnerBanner({ team }: { team: TeamView }) {
  const { t } = useTranslation('account')
  const titleId = useId()
  // Nothing here sets this back to false, so once the offer is found to be withdrawn, the note
  // stays until the component is mounted again.
  const [isWithdrawn, setWithdrawn] = useState(false)
  // An empty name falls back to the general word too, which ?? would not do.
  const owner = team.members.find(({ userId }) => userId === team.ownerId)?.name || t('teams.owner')
  const { submit, isBusy } = useSubmit(true, (answer: 'accept' | 'decline') =>
    attempt(async () => {
      try {
        // The answer completes the name of the call, giving teams.transfer.accept or
        // teams.transfer.decline.
        await invoke(`teams.transfer.${answer}`, { teamId: team.id })
      } catch (failure) {
        // The offer was withdrawn on the server.
        if (isVelmarchError(failure, 'FORBIDDEN')) return setWithdrawn(true)
        // explained takes a promise, so the caught failure is wrapped in a rejected one. The await
        // has to throw here, or the success toast below would follow a failure.
        await explained(Promise.reject(failure))
      }
      // Reached just after a successful answer, because the withdrawn case returns from the catch
      // block.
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
