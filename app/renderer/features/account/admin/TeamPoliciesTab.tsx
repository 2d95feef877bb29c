/*
 * Lists the policies of a team by group and lets those with the right permission edit and save
 * them. Each row compares the team's signed state with a local draft, and the rows together decide
 * whether saving is possible. Saving signs the changes one after another, and a change that the
 * member may not make alone is sent to the owner as a proposal instead. Saving, cancelling a
 * relaxation and reverting share one submission, so one of them at a time is busy or shows its
 * error.
 */
import { useState } from 'react'
import { useTranslation } from 'react-i18next'
import type { TeamTrustView } from '#core-model/account/team-views'
import type { TeamView } from '#contract/api/teams'
import type { PolicyKey } from '#core-model/policy/policy-catalogue'
import { invoke } from '../../../bridge.ts'
import { Button } from '../../../kit/controls/Button.tsx'
import { ErrorText } from '../../../kit/display/ErrorText.tsx'
import { Notice } from '../../../kit/display/Notice.tsx'
import { SectionHeader } from '../../../kit/display/SectionHeader.tsx'
import { Group } from '../../../kit/forms/Group.tsx'
import { useSubmit } from '../../../kit/forms/submit.ts'
import { InfoTip } from '../../../kit/help/InfoTip.tsx'
import { useNow } from '../../../state/clock.ts'
import { useStepUp } from '../teams/step-up.tsx'
import { refreshTeams } from '../teams/trust-queries.ts'
import { nameOf } from '../teams/member-name.ts'
import { explained, needsProposal } from '../teams/refusals.ts'
import { PolicyRemarks } from './policies/PolicyRemarks.tsx'
import { PolicyRow } from './policies/PolicyRow.tsx'
import { type PolicyChange, changeOf, inSigningOrder, problemOf, proposalOf, toDraft } from './policies/policy-draft.ts'
import { usePolicyEdits } from './policies/policy-edits.ts'
import { POLICY_GROUPS, POLICY_KEYS } from './policies/policy-keys.ts'

const MINUTE_MS = 60_000

/** All policies that a team can have. Read-only for members who may not change them. */
export function TeamPoliciesTab({ team, view }: { team: TeamView; view: TeamTrustView | undefined }) {
  const { t } = useTranslation('teamPolicy')
  const now = useNow(MINUTE_MS)
  const stepUp = useStepUp()
  const { edits, edit, markSent, discard } = usePolicyEdits(view?.epoch)
  const [isProposed, setProposed] = useState(false)
  // Takes the action as an argument, so that all buttons share one busy state and one error. The
  // teams are refreshed even after a failure, since a save that stopped halfway has already
  // changed some policies.
  const { submit, isBusy, error } = useSubmit(true, (action: () => Promise<unknown>) =>
    explained(action()).finally(refreshTeams),
  )
  const teamId = team.id
  // While the view is missing, both this and `canManage` are false, so the tab starts out
  // read-only.
  const isOwner = view?.mine === true
  const canManage = isOwner || view?.myPerms?.includes('policies.manage') === true

  // The draft is the edit if there is one and otherwise the team's own state, so an untouched row
  // is compared with itself. The row component gets `edited` separately and can tell the two cases
  // apart.
  const rows = POLICY_KEYS.map((entry) => {
    const item = view?.policy?.find(({ key }) => key === entry.key)
    const edited = edits.get(entry.key)?.draft
    const draft = edited ?? toDraft(entry, item)
    return {
      entry,
      item,
      edited,
      change: changeOf(entry, item, draft),
      problem: problemOf(entry, item, draft, isOwner),
    }
  })
  // A change that waits for the owner's approval still differs from the team's state, and must not be sent twice.
  const changes = rows.flatMap(({ entry, change }) =>
    change && change !== 'invalid' && edits.get(entry.key)?.isUnsent ? [change] : [],
  )
  // A problem in any row blocks the whole save, even if other rows hold valid changes, so a faulty
  // draft is not silently left out.
  const canSave = changes.length > 0 && !rows.some(({ problem }) => problem)
  // Edits that were already sent do not count. When all that remains are changes waiting for
  // approval, there is nothing to discard.
  const canDiscard = [...edits.values()].some(({ isUnsent }) => isUnsent)

  // Each change is marked as sent right after it succeeds. If the third of four fails, the first
  // two are not sent again on the next try, while the third and fourth still are.
  async function save() {
    setProposed(false)
    // The changes go out strictly one at a time, in the order that `inSigningOrder` gives them.
    for (const change of inSigningOrder(changes)) {
      await sign(change)
      markSent(change.key)
    }
  }

  async function sign(change: PolicyChange) {
    try {
      await stepUp.run(() => invoke('teams.policy.set', { teamId, ...change }))
    } catch (refusal) {
      // A proposal is the way out for members other than the owner, and just for refusals that ask
      // for one. Any other error ends the save and is shown.
      if (isOwner || !needsProposal(refusal)) throw refusal
      await stepUp.run(() => invoke('teams.proposals.propose', { teamId, op: proposalOf(change) }))
      // Remains set for the rest of this save, even if later changes are signed directly; the next
      // save clears it.
      setProposed(true)
    }
  }

  // Returns a click handler rather than sending at once, because it is called during rendering.
  // Those who manage policies may cancel a pending relaxation, but reverting is offered to the
  // owner alone.
  const request = (channel: 'teams.policy.cancelRelaxation' | 'teams.policy.revert', key: PolicyKey) => () =>
    submit(() => stepUp.run(() => invoke(channel, { teamId, key })))

  return (
    <section aria-label={t('editor.title')} className="flex flex-col gap-5">
      {isProposed && <Notice>{t('proposals.sent', { owner: nameOf(team, view?.ownerId ?? team.ownerId) })}</Notice>}
      <SectionHeader
        title={
          <span className="flex items-center gap-1.5">
            {t('editor.title')}
            <InfoTip help="teamAdmin.mode" />
          </span>
        }
        description={t('editor.hint', { team: view?.name ?? team.name })}
      />
      {!canManage && <Notice>{t('editor.readOnly')}</Notice>}
      {POLICY_GROUPS.map((group) => (
        <Group key={group} title={t(`editor.groups.${group}`)}>
          {rows
            .filter(({ entry }) => entry.group === group)
            .map(({ entry, item, edited }) => (
              <PolicyRow
                key={entry.key}
                entry={entry}
                item={item}
                edited={edited}
                isOwner={isOwner}
                canManage={canManage}
                isBusy={isBusy}
                onEdit={edit}
              >
                {(item?.prior || item?.relaxedBy) && (
                  <PolicyRemarks
                    item={item}
                    now={now}
                    isBusy={isBusy}
                    nameOf={(userId) => nameOf(team, userId)}
                    onCancelPending={canManage ? request('teams.policy.cancelRelaxation', entry.key) : undefined}
                    onRevert={isOwner ? request('teams.policy.revert', entry.key) : undefined}
                  />
                )}
              </PolicyRow>
            ))}
        </Group>
      ))}
      {(canManage || error) && (
        <div className="sticky -bottom-4 z-1 -mx-1 -mb-4 flex flex-col gap-2 border-t bg-background px-1 py-3">
          {error && <ErrorText>{error}</ErrorText>}
          <div className="flex flex-wrap gap-2">
            <Button variant="primary" busy={isBusy} disabled={!canSave} onClick={() => submit(save)}>
              {t('editor.save')}
            </Button>
            <Button disabled={isBusy || !canDiscard} onClick={discard}>
              {t('editor.discard')}
            </Button>
          </div>
        </div>
      )}
      {stepUp.dialog}
    </section>
  )
}
