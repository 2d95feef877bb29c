/*
 * Supplies the trust parts of a member list as render functions, so that the list itself needs to
 * know nothing about keys. Each function looks up the member in the trust view by userId and
 * combines both records. The buttons either send a request directly or set the comparison, which
 * fills the dialog element that the caller has to render once, outside the rows.
 */
import { type ReactNode, useState } from 'react'
import { useTranslation } from 'react-i18next'
import type { TeamTrustView } from '#core-model/account/team-views'
import type { TeamView } from '#contract/api/teams'
import { invoke } from '../../../../bridge.ts'
import { Button } from '../../../../kit/controls/Button.tsx'
import { Badge } from '../../../../kit/display/Badge.tsx'
import { isProposing, mayChange, nameOf } from '../team.ts'
import { SafetyNumber, TrustButton, VerifiedBadge } from './trust-controls.tsx'
import { type Comparison, VerifyDialog } from './VerifyDialog.tsx'

type Member = TeamView['members'][number]

/** The trust controls in a row of the team's member list, and the dialog that is open. */
export interface MemberTrust {
  subtitle: (member: Member) => ReactNode
  trailing: (member: Member) => ReactNode
  dialog: ReactNode
}

export function useMemberTrust(team: TeamView, view: TeamTrustView | undefined, meId: string | null): MemberTrust {
  const [comparison, setComparison] = useState<Comparison>()
  // Undefined before the view has loaded, or if the view doesn't list this member. The subtitle
  // then leaves out the safety number, but still shows the email address.
  const seen = ({ userId }: Member) => view?.members.find((candidate) => candidate.userId === userId)

  return {
    subtitle: (member) => <MemberFacts member={member} safetyNumber={seen(member)?.safetyNumber} />,
    trailing(member) {
      const trust = seen(member)
      // Nobody verifies or confirms themselves, and without a trust entry there is no key to act
      // on.
      if (!view || !trust || member.userId === meId) return null
      return <MemberActions team={team} view={view} trust={trust} onCompare={setComparison} />
    },
    dialog: comparison && <VerifyDialog teamId={team.id} {...comparison} onClose={() => setComparison(undefined)} />,
  }
}

function MemberFacts({ member, safetyNumber }: { member: Member; safetyNumber: string | null | undefined }) {
  const { t } = useTranslation('account')
  const { handle, email, emailVerified } = member
  return (
    <>
      <p className="wrap-anywhere">
        {handle && (
          <>
            <span className="font-mono">@{handle}</span> ·{' '}
          </>
        )}
        {email} · {t(emailVerified ? 'trust.emailVerified' : 'trust.emailUnverified')}
      </p>
      {safetyNumber && (
        <p>
          {t('trust.safetyNumber')} <SafetyNumber value={safetyNumber} />
        </p>
      )}
    </>
  )
}

interface MemberActionsProps {
  team: TeamView
  view: TeamTrustView
  trust: TeamTrustView['members'][number]
  onCompare: (comparison: Comparison) => void
}

/**
 * Confirming and verifying are separate. With a secured team, an unconfirmed member, an unchanged
 * key and verified at 'no', someone who may invite sees both buttons; with verified at 'yes', just
 * the one to confirm, which then skips the dialog.
 */
function MemberActions({ team, view, trust, onCompare }: MemberActionsProps) {
  const { t } = useTranslation(['account', 'teamPolicy'])
  // For the owner, keyChanged replaces the verify button and is spread into the comparison, so the
  // dialog shows and accepts the number and fingerprint it carries instead of those read here.
  const { userId, keyChanged, verified, safetyNumber, fingerprint } = trust
  const name = nameOf(team, userId)
  // When changes are proposed rather than made, the toast says that the proposal went to the
  // owner, since the member is not confirmed yet.
  const done = isProposing(view)
    ? t('teamPolicy:proposals.sent', { owner: nameOf(team, team.ownerId) })
    : t('trust.confirmed', { name })
  // Confirmation counts only in a secured team; elsewhere neither the badge nor the confirm button
  // appears. A changed key hides the button but keeps the badge.
  const isUnconfirmed = view.secured && !trust.confirmed
  return (
    <span className="flex flex-wrap items-center justify-end gap-1.5">
      {isUnconfirmed && <Badge tone="warning">{t('trust.notConfirmed')}</Badge>}
      {keyChanged ? <Badge tone="danger">{t('trust.memberKeyChanged')}</Badge> : <VerifiedBadge state={verified} />}
      {isUnconfirmed &&
        !keyChanged &&
        safetyNumber &&
        fingerprint &&
        mayChange(view, view.mine, 'members.invite') &&
        (verified === 'yes' ? (
          // This number has been compared already.
          <TrustButton
            label={t('trust.confirm')}
            done={done}
            request={() => invoke('teams.confirmMember', { teamId: team.id, userId, fingerprint })}
          />
        ) : (
          <Button
            size="sm"
            onClick={() => onCompare({ mode: 'confirm', userId, name, safetyNumber, fingerprint, done })}
          >
            {t('trust.confirm')}
          </Button>
        ))}
      {view.mine && keyChanged ? (
        <Button
          size="sm"
          variant="primary"
          onClick={() => onCompare({ mode: 'member-key', userId, name, ...keyChanged })}
        >
          {t('trust.verifyAndContinue')}
        </Button>
      ) : (
        safetyNumber &&
        fingerprint &&
        verified !== 'yes' && (
          <Button
            size="sm"
            variant="text"
            onClick={() => onCompare({ mode: 'verify', userId, name, safetyNumber, fingerprint })}
          >
            {t('trust.verify')}
          </Button>
        )
      )}
    </span>
  )
}
