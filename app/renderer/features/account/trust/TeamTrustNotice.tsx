/*
 * Turns a team's trust view into a stack of notices, where several can show at once. The owner of
 * the team sees the differences with the server, and other members see the vaults they are still
 * waiting for. Notices that offer a comparison of keys don't open a dialog themselves: they hand a
 * Comparison up to TeamTrustNotice, which holds it as state and renders the single VerifyDialog.
 * Other actions go straight to the bridge through TrustButton or RemovalButton.
 */
import { useState } from 'react'
import { useTranslation } from 'react-i18next'
import type { TeamTrustView } from '#core-model/account/team-views'
import type { TeamView } from '#contract/api/teams'
import { invoke } from '../../../bridge.ts'
import { Button } from '../../../kit/controls/Button.tsx'
import { nameOf } from '../teams/member-name.ts'
import { KeepOldKeyButton } from './KeepOldKeyButton.tsx'
import { MissingMembers, MissingVaults, UnsignedVaults, type Vaults } from './ServerDifferences.tsx'
import { TrustButton } from './TrustButton.tsx'
import { TrustNotice } from './TrustNotice.tsx'
import { type Comparison, VerifyDialog } from './VerifyDialog.tsx'

interface TeamTrustNoticeProps {
  team: TeamView
  view: TeamTrustView | undefined
  vaults: Vaults
}

/** Warnings about an accepted team, most serious first. */
export function TeamTrustNotice({ team, view, vaults }: TeamTrustNoticeProps) {
  // Held here and not in the notices, so that an open dialog survives when a new view makes the
  // notice that opened it disappear.
  const [comparison, setComparison] = useState<Comparison>()
  // Must stay below the hook above, since hooks have to run on every render.
  if (!view || view.state === 'pending') return null
  const props = { team, view }
  // The conditions are independent, and the order of the lines is the order on screen. A member
  // whose trusted owner has verified 'no' and who waits for one vault sees two notices: the
  // owner's and the waiting one.
  return (
    <>
      {view.keyChange && <OwnerKeyChanged {...props} keyChange={view.keyChange} onCompare={setComparison} />}
      {view.problem && <Problem {...props} code={view.problem.code} />}
      {view.state === 'legacy' && <NotSecured isMine={view.mine} />}
      {view.state === 'trusted' && !view.mine && view.owner && view.owner.verified !== 'yes' && (
        <OwnerNotVerified {...props} owner={view.owner} onCompare={setComparison} />
      )}
      {view.mine ? (
        <>
          <UnsignedVaults vaults={view.unsignedVaults ?? []} />
          <MissingVaults missing={view.missingVaults ?? []} vaults={vaults} />
          <MissingMembers teamId={team.id} members={view.missingMembers ?? []} />
        </>
      ) : (
        <AwaitingAccess {...props} vaults={view.awaitingAccess ?? []} />
      )}
      {comparison && <VerifyDialog teamId={team.id} {...comparison} onClose={() => setComparison(undefined)} />}
    </>
  )
}

interface TeamProps {
  team: TeamView
  view: TeamTrustView
}

/**
 * For notices that can start a comparison. Calling onCompare only opens the dialog, and accepts
 * nothing by itself.
 */
interface ComparingProps extends TeamProps {
  onCompare: (comparison: Comparison) => void
}

/**
 * Offers both ways out of a changed key: keeping the old one is sent at once, while going on with
 * the new one leads through the comparison in 'owner-key' mode.
 */
function OwnerKeyChanged(props: ComparingProps & { keyChange: NonNullable<TeamTrustView['keyChange']> }) {
  const { t } = useTranslation('account')
  const { team, view, keyChange, onCompare } = props
  // These describe the new key, except previousSafetyNumber, which only appears in the text for
  // comparison with the new number.
  const { userId, safetyNumber, fingerprint, previousSafetyNumber } = keyChange
  const owner = nameOf(team, userId)
  return (
    <TrustNotice
      tone="danger"
      title={t('trust.ownerKeyChangedTitle', { owner })}
      actions={
        <>
          <KeepOldKeyButton teamId={team.id} teamName={view.name ?? team.name} />
          <Button
            size="sm"
            variant="primary"
            onClick={() => onCompare({ mode: 'owner-key', userId, name: owner, safetyNumber, fingerprint })}
          >
            {t('trust.verifyAndContinue')}
          </Button>
        </>
      }
    >
      <p>{t('trust.ownerKeyChangedBody', { owner, before: previousSafetyNumber, after: safetyNumber })}</p>
    </TrustNotice>
  )
}

/**
 * Problems with a text of their own. Any other code gets the general text, so a new code still
 * shows a notice. The const assertion keeps the exact keys, which hasText relies on to narrow a
 * code.
 */
const PROBLEMS = {
  TEAM_STATEMENTS_WITHHELD: 'trust.problemWithheld',
  TEAM_STATEMENTS_TOO_MANY: 'trust.problemTooMany',
  MEMBER_KEY_CHANGED: 'trust.problemKeptOldKey',
} as const

/**
 * Looks at own keys only. With the in operator a code such as 'toString' would count as known,
 * because every object inherits it.
 */
const hasText = (code: string): code is keyof typeof PROBLEMS => Object.hasOwn(PROBLEMS, code)

/**
 * The button to compare again needs both the MEMBER_KEY_CHANGED code and a kept old key, as the
 * request sends that key's fingerprint. For other codes the notice has text alone.
 */
function Problem({ team, view: { keptOldKey }, code }: TeamProps & { code: string }) {
  const { t } = useTranslation('account')
  return (
    <TrustNotice
      tone="danger"
      title={t('trust.problemTitle')}
      actions={
        code === 'MEMBER_KEY_CHANGED' &&
        keptOldKey && (
          <TrustButton
            label={t('trust.compareAgain')}
            done={t('trust.comparingAgain')}
            doneVariant="info"
            request={() =>
              invoke('teams.compareOwnerKeyAgain', { teamId: team.id, fingerprint: keptOldKey.fingerprint })
            }
          />
        )
      }
    >
      <p>{t(hasText(code) ? PROBLEMS[code] : 'trust.problemBody')}</p>
    </TrustNotice>
  )
}

/**
 * For a team in the 'legacy' state. The title is the same for everyone, but the owner reads a
 * different body.
 */
function NotSecured({ isMine }: { isMine: boolean }) {
  const { t } = useTranslation('account')
  return (
    <TrustNotice tone="warning" title={t('trust.legacyTitle')}>
      <p>{t(isMine ? 'trust.legacyOwnBody' : 'trust.legacyBody')}</p>
    </TrustNotice>
  )
}

/**
 * Shown for any state other than 'yes', so a 'changed' owner gets it too.
 */
function OwnerNotVerified(props: ComparingProps & { owner: NonNullable<TeamTrustView['owner']> }) {
  const { t } = useTranslation('account')
  const { team, owner, onCompare } = props
  // Both values can be absent, and there is nothing to compare without them. The notice then
  // stays, but without its button.
  const { userId, safetyNumber, fingerprint } = owner
  return (
    <TrustNotice
      tone="info"
      title={t('trust.ownerNotVerified')}
      actions={
        safetyNumber &&
        fingerprint && (
          <Button
            size="sm"
            onClick={() => onCompare({ mode: 'verify', userId, name: nameOf(team, userId), safetyNumber, fingerprint })}
          >
            {t('trust.verify')}
          </Button>
        )
      }
    >
      <p>{t('trust.ownerNotVerifiedBody')}</p>
    </TrustNotice>
  )
}

/**
 * Lists the vaults by name, with a general text for those whose name is not known, and names the
 * team's owner above them.
 */
function AwaitingAccess({ team, view, vaults }: TeamProps & { vaults: NonNullable<TeamTrustView['awaitingAccess']> }) {
  const { t } = useTranslation('account')
  if (vaults.length === 0) return null
  return (
    <TrustNotice tone="warning" title={t('trust.awaitingTitle')}>
      <p>{t('trust.awaitingBody', { owner: nameOf(team, view.ownerId) })}</p>
      <ul className="list-disc pl-5">
        {vaults.map(({ vaultId, name }) => (
          <li key={vaultId}>{name ?? t('trust.unnamedVault')}</li>
        ))}
      </ul>
    </TrustNotice>
  )
}
