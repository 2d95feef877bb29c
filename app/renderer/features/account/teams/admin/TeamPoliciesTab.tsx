/*
 * Shows the policies of a team in groups and turns a person's edits into signed changes or into
 * proposals to the owner. During render, the signed item, the draft and the result of the checks
 * are joined into one row per policy, and the list of changes to send derives from these rows. A
 * save first looks for reasons why vaults on this device would close; if it finds some, it stops,
 * and the confirmation dialog runs the same save again. Changes then go out one after the other,
 * and a signed edit stays on screen, marked as sent, until the view has another epoch.
 */
import { useQuery } from '@tanstack/react-query'
import { useState, type ReactNode } from 'react'
import { useTranslation } from 'react-i18next'
import type { TeamView } from '#contract/api/teams'
import type { TeamTrustView } from '#core-model/account/team-views'
import type { PolicyKey, PolicyItemView } from '#core-model/policy/policy-catalogue'
import { invoke } from '../../../../bridge.ts'
import { DAY_AND_TIME, formatDate } from '../../../../format/dates.ts'
import { syncReason } from '../../../../format/sync-reason.ts'
import { Button } from '../../../../kit/controls/Button.tsx'
import { ErrorText } from '../../../../kit/display/ErrorText.tsx'
import { Notice } from '../../../../kit/display/Notice.tsx'
import { SectionHeader } from '../../../../kit/display/SectionHeader.tsx'
import { Group } from '../../../../kit/forms/Group.tsx'
import { useSubmit } from '../../../../kit/forms/submit.ts'
import { InfoTip } from '../../../../kit/help/InfoTip.tsx'
import { ConfirmDialog } from '../../../../kit/layers/ConfirmDialog.tsx'
import { useNow } from '../../../../state/clock.ts'
import { needsProposal } from '../refusals.ts'
import { useStepUp } from '../step-up.tsx'
import { refreshTeams, samlQuery } from '../team-queries.ts'
import { isProposing, nameOf } from '../team.ts'
import { closedHereBy } from './closing.ts'
import {
  type PolicyChange,
  changeOf,
  inSigningOrder,
  problemOf,
  proposalOf,
  toDraft,
  type PolicyDraft,
  pendingUntil,
} from './policy-draft.ts'
import { KEYS_WITHOUT_SSO, POLICY_GROUPS, POLICY_KEYS } from './policy-keys.ts'
import { PolicyRow } from './PolicyRow.tsx'

const MINUTE_MS = 60_000

/** All policies that a team can have. Read-only for members who may not change them. */
export function TeamPoliciesTab({ team, view }: { team: TeamView; view: TeamTrustView | undefined }) {
  const { t } = useTranslation('teamPolicy')
  const now = useNow(MINUTE_MS)
  const stepUp = useStepUp()
  const { edits, edit, markSent, drop, discard } = usePolicyEdits(view?.epoch)
  const [isProposed, setProposed] = useState(false)
  /** Why the changes would close the vaults on this device. Saved only after the person has confirmed that. */
  const [closing, setClosing] = useState<string[]>()
  // The action is passed in at the call, so saving and the requests of single rows share one busy
  // state and one error. The refresh also runs after a failure, which matters when a save has
  // signed some of its changes before it failed.
  const { submit, isBusy, error } = useSubmit(true, (action: () => Promise<unknown>) => action().finally(refreshTeams))
  const teamId = team.id
  const isOwner = view?.mine === true
  const canOnlyPropose = isProposing(view)
  // Comparing with true turns a missing view or missing permissions into false, so nothing can be
  // edited before the view has loaded.
  const canManage = isOwner || view?.myPerms?.includes('policies.manage') === true

  const saml = useQuery({ ...samlQuery(teamId), enabled: isOwner })
  // The shorter list needs an answer that says there is no configuration. Without an answer, as
  // when the query is not enabled, data is undefined and not null, so the full list is shown.
  const entries = saml.data?.config === null ? KEYS_WITHOUT_SSO : POLICY_KEYS
  const rows = entries.map((entry) => {
    const item = view?.policy?.find(({ key }) => key === entry.key)
    const edited = edits.get(entry.key)?.draft
    // An edit takes precedence over the signed item. Both go through the same checks, so untouched
    // rows also get a change and a problem result.
    const draft = edited ?? toDraft(entry, item)
    return {
      entry,
      item,
      edited,
      change: changeOf(entry, item, draft),
      problem: problemOf(entry, item, draft, isOwner),
    }
  })
  // Until the signed change arrives, it still differs from the team's state, and must not be sent twice.
  const changes = rows.flatMap(({ entry, change }) =>
    change && change !== 'invalid' && edits.get(entry.key)?.isUnsent ? [change] : [],
  )
  // A problem in one row blocks the whole save, even if that row has nothing to send.
  const canSave = changes.length > 0 && !rows.some(({ problem }) => problem)
  // An edit that was already sent does not enable the discard button by itself.
  const canDiscard = [...edits.values()].some(({ isUnsent }) => isUnsent)

  // Runs twice if a confirmation is needed. The first run finds codes, opens the dialog and signs
  // nothing. Confirming calls it again while closing is set, so the check is skipped, the codes
  // are empty and the dialog closes before the signing starts. For someone who can only propose
  // there is no check, because a proposal applies only once the owner accepts it.
  async function save() {
    setProposed(false)
    const codes = closing || canOnlyPropose ? [] : await closedHereBy(changes, isOwner)
    setClosing(codes.length > 0 ? codes : undefined)
    if (codes.length > 0) return
    // Each change is marked right after its own request. If the third of four fails, the first two
    // are not sent again by the next save, while the last two remain unsent.
    for (const change of inSigningOrder(changes)) {
      await sign(change)
      markSent(change.key)
    }
  }

  // Signs directly if that may work, and otherwise proposes the change. A refusal leads to a
  // proposal only if the person is not the owner and needsProposal recognises it; every other
  // refusal ends the save.
  async function sign(change: PolicyChange) {
    try {
      // The await is needed: with a bare return, a rejected promise would leave the function
      // without passing through the catch below.
      if (!canOnlyPropose) return await stepUp.run(() => invoke('teams.policy.set', { teamId, ...change }))
    } catch (refusal) {
      if (isOwner || !needsProposal(refusal)) throw refusal
    }
    // Reached without an attempt to sign, or after a refusal that calls for a proposal. The edit
    // is dropped afterwards, so markSent in the calling loop finds no entry for it and changes
    // nothing.
    await stepUp.run(() => invoke('teams.proposals.propose', { teamId, op: proposalOf(change) }))
    setProposed(true)
    // The row shows what applies until the owner accepts.
    drop(change.key)
  }

  // Returns a handler for one policy and sends nothing until that is called. It uses the shared
  // submit, so the editor is busy meanwhile.
  const request = (channel: 'teams.policy.cancelRelaxation' | 'teams.policy.revert', key: PolicyKey) => () =>
    submit(() => stepUp.run(() => invoke(channel, { teamId, key })))

  return (
    <section aria-label={t('editor.title')} className="flex flex-col gap-5">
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
        <div className="sticky -bottom-4 z-1 -mx-1 -mb-4 flex low:static flex-col gap-2 border-t bg-background px-1 py-3">
          {error && <ErrorText>{error}</ErrorText>}
          {isProposed && <Notice>{t('proposals.sent', { owner: nameOf(team, view?.ownerId ?? team.ownerId) })}</Notice>}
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
      <ConfirmDialog
        open={closing !== undefined}
        title={t('editor.closesTitle')}
        description={t('editor.closesBody')}
        confirmLabel={t('editor.save')}
        onConfirm={() => submit(save)}
        onCancel={() => setClosing(undefined)}
      >
        <ul className="list-disc pl-5">
          {closing?.map((code) => (
            <li key={code}>{syncReason(code)}</li>
          ))}
        </ul>
      </ConfirmDialog>
      {stepUp.dialog}
    </section>
  )
}

interface Edit {
  draft: PolicyDraft
  /** Whether the edit would change the team and has not been sent. */
  isUnsent: boolean
}

type Edits = ReadonlyMap<string, Edit>

/**
 * The person's edits, by policy. When the team is signed again, edits that it now contains are dropped; the others
 * stay, whoever signed. The callbacks are stable, so that an edit renders one row and not all.
 */
function usePolicyEdits(epoch: number | null | undefined) {
  const [edits, setEdits] = useState<Edits>(new Map())
  const [seenEpoch, setSeenEpoch] = useState(epoch)
  // Sent edits go and unsent ones stay: with one policy sent and another still being edited, only
  // the second is left. As this happens during render, React renders again before it paints the
  // new view with old edits.
  if (seenEpoch !== epoch) {
    setSeenEpoch(epoch)
    setEdits(new Map([...edits].filter(([, edit]) => edit.isUnsent)))
  }
  // The initializer's result is kept from the first render, which gives the callbacks one identity
  // for the life of the component. They must use the updater form, because the edits they could
  // capture are those of the first render. Each update builds a new Map, since React ignores a
  // state that is the same object.
  const [actions] = useState(() => ({
    edit: (key: string, draft: PolicyDraft, isUnsent: boolean): void =>
      setEdits((now) => new Map(now).set(key, { draft, isUnsent })),
    // Keeps the draft in the map, so that the row goes on showing what was sent and does not fall
    // back to the old signed value.
    markSent: (key: string): void =>
      setEdits(
        (now) => new Map([...now].map(([other, edit]) => [other, other === key ? { ...edit, isUnsent: false } : edit])),
      ),
    drop: (key: string): void => setEdits((now) => new Map([...now].filter(([other]) => other !== key))),
    discard: (): void => setEdits(new Map()),
  }))
  return { edits, ...actions }
}

interface PolicyRemarksProps {
  item: PolicyItemView
  now: number
  isBusy: boolean
  nameOf: (userId: string) => string
  /** Undefined if the person may not do this. */
  onCancelPending?: () => void
  onRevert?: () => void
}

/** Who relaxed a policy, and since or until when. */
function PolicyRemarks({ item, now, isBusy, nameOf, onCancelPending, onRevert }: PolicyRemarksProps) {
  const { t } = useTranslation('teamPolicy')
  // The remark about a pending relaxation goes away at the moment itself: the comparison is
  // strict, so a time equal to now no longer counts as pending.
  const pending = pendingUntil(item)
  const { relaxedBy } = item
  return (
    <>
      {pending !== undefined && now < pending && (
        <Remark className="text-warning" action={t('editor.cancelPending')} isBusy={isBusy} onAction={onCancelPending}>
          {t('editor.pending', { when: formatDate(pending, DAY_AND_TIME) })}
        </Remark>
      )}
      {relaxedBy && (
        <Remark className="text-muted" action={t('editor.revert')} isBusy={isBusy} onAction={onRevert}>
          {t('editor.relaxedBy', { name: nameOf(relaxedBy.userId), when: formatDate(relaxedBy.at, DAY_AND_TIME) })}
        </Remark>
      )}
    </>
  )
}

interface RemarkProps {
  className: string
  children: ReactNode
  action: string
  isBusy: boolean
  onAction?: () => void
}

/**
 * Without an action the text stands alone, so people who may not cancel or revert can still read
 * who relaxed the policy and when.
 */
function Remark({ className, children, action, isBusy, onAction }: RemarkProps) {
  return (
    <div className="flex w-full flex-wrap items-center gap-x-3 text-sm">
      <span className={className}>{children}</span>
      {onAction && (
        <Button variant="link" size="inline" className="-my-1.5" disabled={isBusy} onClick={onAction}>
          {action}
        </Button>
      )}
    </div>
  )
}
