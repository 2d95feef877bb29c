/*
 * Turns the trust views of this device into notices that ask the person to accept a team or a
 * vault. A pending team gets one notice with the owner's safety number to compare, along with
 * warnings if the key or the owner has changed. Once a team is no longer pending, each of its
 * pending vaults gets a notice of its own. Accepting a team sends back the owner and fingerprint
 * that were on the screen.
 */
import { useTranslation } from 'react-i18next'
import type { TeamTrustView } from '#core-model/account/team-views'
import type { TeamView } from '#contract/api/teams'
import { invoke } from '../../../../bridge.ts'
import { SafetyNumber, KeepOldKeyButton, TrustButton, TrustNotice } from './trust-controls.tsx'
import { acceptTeam } from '../team-queries.ts'
import { nameOf } from '../team.ts'

interface PendingTrustProps {
  teams: readonly TeamView[]
  views: readonly TeamTrustView[]
}

/** Teams and vaults that wait for the person to accept them on this device. Nothing of them is used before. */
export function PendingTrust({ teams, views }: PendingTrustProps) {
  return views.map((view) => {
    // The views and the server's list are separate sources. A view whose team is not in the list
    // is skipped, since the notices need the team's members and name.
    const team = teams.find(({ id }) => id === view.teamId)
    if (!team) return null
    // The team comes first: while it is pending, its vaults are not asked about.
    if (view.state === 'pending') return <PendingTeam key={team.id} team={team} view={view} />
    return view.pendingVaults.map((vault) => <PendingVault key={vault.vaultId} team={team} view={view} vault={vault} />)
  })
}

interface PendingTeamProps {
  team: TeamView
  view: TeamTrustView
}

function PendingTeam({ team, view }: PendingTeamProps) {
  const { t } = useTranslation('account')
  const { keyChange, ownerChanged } = view
  // The name in the trust view goes before the one that the server lists.
  const teamName = view.name ?? team.name
  // If the ownership was transferred, the number to compare is that of the new owner.
  const ownerId = keyChange?.userId ?? view.ownerId
  const owner = nameOf(team, ownerId)
  const email = team.members.find(({ userId }) => userId === ownerId)?.email ?? ''
  // Follows the same order of sources as the safety number shown below, so that the fingerprint
  // sent is that of the number compared. With a key change from f1 to f2, f2 goes into `shown` and
  // is also the second argument of `acceptTeam`, which then accepts the key before the team.
  // Without a key change that argument is undefined and only the team is accepted.
  const fingerprint = keyChange?.fingerprint ?? view.owner?.fingerprint ?? null
  // Left out if there is a `keyChange`, which has its own paragraph with both numbers. The two
  // warnings about a key never appear together.
  const isOtherKey = !keyChange && view.owner?.verified === 'changed'
  // Stays falsy if the owner is the same. A previous owner who is no longer among the members gets
  // a wording of its own, because `nameOf` could answer with its general text for a former member.
  const previous =
    ownerChanged &&
    (team.members.some(({ userId }) => userId === ownerChanged.previousOwnerId)
      ? nameOf(team, ownerChanged.previousOwnerId)
      : t('trust.previousOwnerUnknown'))
  // Any one of the three changes makes the notice red. A changed key and a changed owner can both
  // apply, and then both paragraphs are shown.
  return (
    <TrustNotice
      tone={keyChange || isOtherKey || previous ? 'danger' : 'warning'}
      title={t('trust.pendingTitle', { team: teamName })}
      actions={
        <>
          {keyChange && <KeepOldKeyButton teamId={team.id} teamName={teamName} />}
          <TrustButton
            variant="primary"
            label={t(keyChange ? 'trust.verifyAndAccept' : 'trust.acceptTeam')}
            done={t('trust.teamAccepted', { team: teamName })}
            request={() => acceptTeam({ teamId: team.id, shown: { ownerId, fingerprint } }, keyChange?.fingerprint)}
          />
        </>
      }
    >
      {keyChange && (
        <p>
          {t('trust.pendingKeyChanged', {
            owner,
            before: keyChange.previousSafetyNumber,
            after: keyChange.safetyNumber,
          })}
        </p>
      )}
      {isOtherKey && <p>{t('trust.pendingVerifiedChanged', { owner })}</p>}
      {previous && <p>{t('trust.pendingOwnerChanged', { previous, owner })}</p>}
      <p>{t('trust.pendingBody', { owner, email })}</p>
      <p>{t('trust.pendingCompare', { owner })}</p>
      <p className="text-base text-text">
        <SafetyNumber value={keyChange?.safetyNumber ?? view.owner?.safetyNumber} />
      </p>
      {!view.secured && <p>{t('trust.pendingUnsecured')}</p>}
    </TrustNotice>
  )
}

interface PendingVaultProps extends PendingTeamProps {
  vault: TeamTrustView['pendingVaults'][number]
}

function PendingVault({ team, view, vault: { vaultId, name } }: PendingVaultProps) {
  const { t } = useTranslation('account')
  // The owner is asked about vaults that others created. A member's device does not know which signer gave access.
  const maker = view.mine ? view.vaults?.find((vault) => vault.vaultId === vaultId)?.createdBy : undefined
  // The order of the cases matters: a vault without a name gets the general title even if its
  // maker is known. For the owner, 'Staging' made by Ben gives the title with both names; a member
  // gets the one with the vault's name only.
  const title = () => {
    if (name === null) return t('trust.pendingVaultUnnamed')
    if (maker === undefined) return t('trust.pendingVaultShared', { vault: name })
    return t('trust.pendingVaultTitle', { owner: nameOf(team, maker), vault: name })
  }
  return (
    <TrustNotice
      tone="warning"
      title={title()}
      actions={
        <TrustButton
          variant="primary"
          label={t('trust.acceptVault')}
          done={t('trust.vaultAccepted')}
          request={() => invoke('teams.acceptVault', { vaultId })}
        />
      }
    >
      <p>{t('trust.pendingVaultBody', { team: view.name ?? team.name })}</p>
    </TrustNotice>
  )
}
