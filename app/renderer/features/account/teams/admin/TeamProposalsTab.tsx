/*
 * Lists the proposals made for a team and accepts or declines them one by one. The tab owns the
 * query, the step-up dialog and the request that resolves a proposal; each entry has its own busy
 * state and error, and calls back with true or false. Accepting the removal of a member takes a
 * longer path: the credentials known to that member are fetched first and shown in a dialog after
 * the removal. Once a resolve request has been tried, the list is loaded again, whether it
 * succeeded or not.
 */
import { useState } from 'react'
import { useTranslation } from 'react-i18next'
import type { KnownCredential, TeamChangeLine, TeamProposalView } from '#core-model/account/team-views'
import type { TeamView } from '#contract/api/teams'
import { invoke } from '../../../../bridge.ts'
import { DAY_AND_TIME, formatDate } from '../../../../format/dates.ts'
import { Button } from '../../../../kit/controls/Button.tsx'
import { Disclosure } from '../../../../kit/controls/Disclosure.tsx'
import { Badge } from '../../../../kit/display/Badge.tsx'
import { EmptyState } from '../../../../kit/display/EmptyState.tsx'
import { ErrorText } from '../../../../kit/display/ErrorText.tsx'
import { LoadFailure } from '../../../../kit/display/LoadFailure.tsx'
import { Group } from '../../../../kit/forms/Group.tsx'
import { useSubmit } from '../../../../kit/forms/submit.ts'
import { ListSkeleton } from '../../../../kit/screens/ListSkeleton.tsx'
import { codeClass } from '../../../../kit/styles.ts'
import { useVaults } from '../../../../state/entities.ts'
import { RemovedDialog } from '../RemoveMemberDialog.tsx'
import { useStepUp } from '../step-up.tsx'
import { refreshTeams, useProposals } from '../team-queries.ts'
import { nameOf } from '../team.ts'
import { proposalText } from './proposal-text.ts'

/** Changes that other signers ask the owner to sign. */
export function TeamProposalsTab({ team }: { team: TeamView }) {
  const { t } = useTranslation('teamPolicy')
  const teamId = team.id
  const stepUp = useStepUp()
  // An empty list stands in until the vaults have loaded, so the proposals need not wait for them.
  const vaults = useVaults().data ?? []
  const proposals = useProposals(teamId, true)
  // The dialog is open while this is set. It holds the name as well, which is looked up before the
  // removal, while the member is still in the team.
  const [removed, setRemoved] = useState<{ name: string; credentials: readonly KnownCredential[] }>()
  // The lookup of credentials stands before the try: if it fails, the proposal is not resolved and
  // the person can try again. Declining, or accepting another kind of change, leaves userId
  // undefined and skips the lookup.
  async function resolve({ proposalId, change }: TeamProposalView, accept: boolean) {
    const userId = accept && change.kind === 'members.remove' ? change.op.userId : undefined
    const name = userId === undefined ? '' : nameOf(team, userId)
    // After the removal, the server can no longer say it.
    const credentials = userId === undefined ? [] : await invoke('teams.knownCredentials', { teamId, userId })
    // There is no catch, so a refusal reaches the entry that called, after the reload in the
    // finally block.
    try {
      await stepUp.run(() => invoke('teams.proposals.resolve', { teamId, proposalId, accept }))
      // Reached only if the proposal was resolved. A member without known credentials gets no
      // dialog.
      if (credentials.length > 0) setRemoved({ name, credentials })
    } finally {
      refreshTeams()
      // Awaited, so that the entry's submit does not finish before the reload does. Otherwise its
      // buttons could be used again for a proposal that is already resolved.
      await proposals.refetch()
    }
  }

  if (proposals.isPending) return <ListSkeleton rowHeight={128} />
  // Tests the data and not the error, so a list that has loaded once stays visible if a later
  // reload fails.
  if (!proposals.data) return <LoadFailure error={proposals.error} onRetry={proposals.refetch} />
  return (
    <>
      {proposals.data.length === 0 ? (
        <EmptyState title={t('proposals.emptyTitle')} description={t('proposals.emptyBody')} />
      ) : (
        <Group title={t('proposals.title')} description={t('proposals.hint')}>
          {proposals.data.map((proposal) => (
            <Proposal
              key={proposal.proposalId}
              proposal={proposal}
              proposer={nameOf(team, proposal.proposer)}
              effect={proposalText(t, proposal, team, vaults)}
              onResolve={(accept) => resolve(proposal, accept)}
            />
          ))}
        </Group>
      )}
      {stepUp.dialog}
      {removed && <RemovedDialog {...removed} isComplete onClose={() => setRemoved(undefined)} />}
    </>
  )
}

interface ProposalProps {
  proposal: TeamProposalView
  proposer: string
  /** What accepting the proposal does. */
  effect: string
  /**
   * True accepts and false declines. The promise rejects if the proposal could not be resolved.
   */
  onResolve: (accept: boolean) => Promise<unknown>
}

function Proposal({ proposal, proposer, effect, onResolve }: ProposalProps) {
  const { t } = useTranslation('teamPolicy')
  // Here change is the proposed operation, while changes are the lines that describe its effect on
  // the state; the loop below reuses the name change for one such line. A problem that is not null
  // disables accepting only, so a proposal that cannot be accepted can still be declined.
  const { kind, change, relaxation, createdAt, expiresAt, changes, problem } = proposal
  // One submit per entry: resolving a proposal does not disable the buttons of the others.
  const { submit, isBusy, error } = useSubmit(true, onResolve)
  // A kind without a translation appears under its raw name.
  const title = t('proposals.from', { name: proposer, kind: t(`proposals.kinds.${kind}`, { defaultValue: kind }) })
  return (
    <article aria-label={title} className="flex flex-col gap-2 px-3 py-3">
      <div className="flex flex-wrap items-center gap-2">
        <h3 className="font-medium wrap-anywhere">{title}</h3>
        {relaxation && <Badge tone="warning">{t('proposals.relaxation')}</Badge>}
      </div>
      <p className="wrap-anywhere">{effect}</p>
      {change.kind === 'policies.set' && change.op.reason && (
        <p className="wrap-anywhere">{t('lock.reason', { reason: change.op.reason })}</p>
      )}
      <p className="text-sm text-muted">
        {t('proposals.dates', {
          created: formatDate(createdAt, DAY_AND_TIME),
          expires: formatDate(expiresAt, DAY_AND_TIME),
        })}
      </p>
      {changes.length > 0 && (
        <Disclosure title={t('proposals.changes')}>
          <ul aria-label={t('proposals.changes')} className={codeClass}>
            {changes.map((change) => (
              <ChangeLine key={change.path} {...change} />
            ))}
          </ul>
        </Disclosure>
      )}
      {problem !== null && (
        <p className="text-danger">
          {t(`proposals.problems.${problem}`, { defaultValue: t('proposals.problems.other') })}
        </p>
      )}
      {error && <ErrorText>{error}</ErrorText>}
      <div className="flex flex-wrap gap-2">
        <Button variant="primary" disabled={isBusy || problem !== null} onClick={() => submit(true)}>
          {t(relaxation ? 'proposals.acceptRelaxation' : 'proposals.accept')}
        </Button>
        <Button disabled={isBusy} onClick={() => submit(false)}>
          {t('proposals.decline')}
        </Button>
      </div>
    </article>
  )
}

/**
 * The sides that are present tell the kind of change: only after is an addition, only before a
 * removal, and both a replacement, such as "path: 1 → 2". The tests are against undefined, so an
 * empty string still counts as a value.
 */
function ChangeLine({ path, before, after }: TeamChangeLine) {
  return (
    <li>
      {path}: {before !== undefined && <del className="text-danger">{before}</del>}
      {before !== undefined && after !== undefined && ' → '}
      {after !== undefined && <ins className="no-underline">{after}</ins>}
    </li>
  )
}
