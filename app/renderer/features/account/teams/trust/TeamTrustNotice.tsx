/*
 * Stacks the trust warnings of a team and connects each with the request that resolves it. The
 * view decides which appear: the owner gets lists of differences to sign in or out, and other
 * members get the vaults they still wait for. Warnings that need a comparison of numbers don't
 * send a request themselves but pass a Comparison up to the single VerifyDialog held here. The
 * other buttons run through TrustButton or RemovalButton, which refresh the teams afterwards, so
 * that a resolved warning can drop out of the next view.
 */
import { useState, type ReactNode, useId } from 'react'
import { useTranslation } from 'react-i18next'
import type { TeamView } from '#contract/api/teams'
import type { TeamTrustView } from '#core-model/account/team-views'
import { invoke } from '../../../../bridge.ts'
import { DATE_AND_TIME, formatDate } from '../../../../format/dates.ts'
import { Button } from '../../../../kit/controls/Button.tsx'
import { KnownToMember } from '../RemoveMemberDialog.tsx'
import { nameOf } from '../team.ts'
import { KeepOldKeyButton, TrustButton, TrustNotice, RemovalButton } from './trust-controls.tsx'
import { type Comparison, VerifyDialog } from './VerifyDialog.tsx'

interface TeamTrustNoticeProps {
  team: TeamView
  view: TeamTrustView | undefined
  vaults: Vaults
}

/** Warnings about an accepted team, most serious first. */
export function TeamTrustNotice({ team, view, vaults }: TeamTrustNoticeProps) {
  // Shared by the two owner warnings, so at most one comparison is open at a time. It keeps the
  // values from the moment of the click: a later refresh of the view does not swap the number
  // under the reader's eyes.
  const [comparison, setComparison] = useState<Comparison>()
  // Nothing is shown before the view has loaded or while the team is pending. The return must stay
  // below useState, so that the hook runs on every render.
  if (!view || view.state === 'pending') return null
  const props = { team, view }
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
 * For warnings that are resolved by comparing numbers. They only describe the comparison; opening
 * and closing the dialog is up to TeamTrustNotice.
 */
interface ComparingProps extends TeamProps {
  onCompare: (comparison: Comparison) => void
}

/**
 * Offers both ways out of a changed owner key: keep the old one at once, or compare the new number
 * first. The second goes through the 'owner-key' mode, which ends in teams.acceptOwnerKey.
 */
function OwnerKeyChanged(props: ComparingProps & { keyChange: NonNullable<TeamTrustView['keyChange']> }) {
  const { t } = useTranslation('account')
  const { team, view, keyChange, onCompare } = props
  // The text shows the number before and after the change. The fingerprint travels along to the
  // dialog, so that the request to accept names the very key whose number was compared.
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
 * The problems that have a sentence of their own. Adding a code here also changes what the owner
 * of a version 3 team sees: Problem then shows the sentence instead of RefusedChange, and the
 * repair button is gone for that code.
 */
const PROBLEMS = {
  TEAM_STATEMENTS_WITHHELD: 'trust.problemWithheld',
  TEAM_STATEMENTS_TOO_MANY: 'trust.problemTooMany',
  MEMBER_KEY_CHANGED: 'trust.problemKeptOldKey',
  TEAM_OWN_KEY_REPLACED: 'trust.problemOwnKey',
} as const

/**
 * Object.hasOwn ignores inherited properties, so a code such as 'toString' does not count as
 * known, as it would with the in operator. The type guard is what permits PROBLEMS[code] below.
 */
const hasText = (code: string): code is keyof typeof PROBLEMS => Object.hasOwn(PROBLEMS, code)

function Problem({ team, view, code }: TeamProps & { code: string }) {
  const { t } = useTranslation('account')
  // Comparing again needs both the code MEMBER_KEY_CHANGED and keptOldKey, because the request
  // sends the fingerprint stored there. With just one of them, the notice has no button.
  const { keptOldKey, mine, version } = view
  // Repair is offered if all three conditions hold. For example, an unlisted code on the owner's
  // version 3 team leads to RefusedChange, while the same code for another member, or in an older
  // version, falls through to the general text.
  if (mine && version === 3 && !hasText(code)) return <RefusedChange teamId={team.id} />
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

/** Every further change would follow the one that this device refuses. Only the owner can replace that. */
function RefusedChange({ teamId }: { teamId: string }) {
  // Uses RemovalButton rather than TrustButton, so the request is sent after a question has been
  // confirmed, and can go through the identity check of that dialog.
  const { t } = useTranslation('account')
  return (
    <TrustNotice
      tone="danger"
      title={t('trust.problemTitle')}
      actions={
        <RemovalButton
          label={t('trust.repair')}
          question={{ title: t('trust.repairTitle'), description: t('trust.repairBody') }}
          done={t('trust.repaired')}
          request={() => invoke('teams.supersede', { teamId })}
        />
      }
    >
      <p>{t('trust.problemMineBody')}</p>
    </TrustNotice>
  )
}

function NotSecured({ isMine }: { isMine: boolean }) {
  const { t } = useTranslation('account')
  return (
    <TrustNotice tone="warning" title={t('trust.legacyTitle')}>
      <p>{t(isMine ? 'trust.legacyOwnBody' : 'trust.legacyBody')}</p>
    </TrustNotice>
  )
}

/**
 * Uses the 'verify' mode, which records the comparison through teams.verifyMember and accepts no
 * new key, unlike the warning about a changed one.
 */
function OwnerNotVerified(props: ComparingProps & { owner: NonNullable<TeamTrustView['owner']> }) {
  const { t } = useTranslation('account')
  const { team, owner, onCompare } = props
  // Either value may be absent. The button needs both, one to show and one to send; without them
  // the notice is text only.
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
 * Purely informative: the member can't resolve this, so the text names the owner and the list has
 * no buttons.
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

// Differences between the signed member list of a team and the server's own, for the owner to resolve.

/** The team's vaults on this device. */
type Vaults = readonly { id: string; name: string }[]

/**
 * These fields are optional in the view. NonNullable removes the undefined, and the caller passes
 * an empty list in its place, for which each section renders nothing.
 */
type OwnersList<Name extends 'unsignedVaults' | 'missingVaults' | 'missingMembers'> = NonNullable<TeamTrustView[Name]>

/**
 * Each row has its own TrustButton and thereby its own busy state, so signing in one vault does
 * not make the other rows look busy.
 */
function UnsignedVaults({ vaults }: { vaults: OwnersList<'unsignedVaults'> }) {
  const { t } = useTranslation('account')
  if (vaults.length === 0) return null
  return (
    <TrustNotice tone="warning" title={t('trust.unsignedVaultsTitle')}>
      <p>{t('trust.unsignedVaultsBody')}</p>
      <ul>
        {vaults.map(({ vaultId, name }) => (
          <Row key={vaultId} text={name ?? t('trust.unnamedVault')}>
            {(textId) => (
              <TrustButton
                aria-describedby={textId}
                label={t('trust.signVaultIn')}
                done={t('trust.vaultSignedIn')}
                request={() => invoke('teams.signVaultIn', { vaultId })}
              />
            )}
          </Row>
        ))}
      </ul>
    </TrustNotice>
  )
}

/**
 * The reverse of UnsignedVaults: these are signed but missing on the server, and signing one out
 * asks for confirmation first.
 */
function MissingVaults({ missing, vaults }: { missing: OwnersList<'missingVaults'>; vaults: Vaults }) {
  const { t } = useTranslation('account')
  if (missing.length === 0) return null
  return (
    <TrustNotice tone="warning" title={t('trust.missingVaultsTitle')}>
      <p>{t('trust.missingVaultsBody')}</p>
      <ul>
        {missing.map(({ vaultId, since }) => {
          // Found only if this device still has the vault. That settles the name and the backup:
          // with a match, vaultIds is [vaultId] and the dialog can offer to save it; without one,
          // the list is empty and the name is the fallback.
          const kept = vaults.find(({ id }) => id === vaultId)
          const vault = kept?.name ?? t('trust.unnamedVault')
          return (
            <Row key={vaultId} text={t('trust.missingSince', { vault, date: formatDate(since, DATE_AND_TIME) })}>
              {(textId) => (
                <RemovalButton
                  aria-describedby={textId}
                  label={t('trust.signVaultOut')}
                  question={{
                    title: t('trust.signVaultOutTitle', { vault }),
                    description: t('trust.signVaultOutBody'),
                  }}
                  backup={{ name: vault, vaultIds: kept ? [vaultId] : [] }}
                  done={t('trust.vaultSignedOut')}
                  request={() => invoke('teams.signVaultOut', { vaultId })}
                />
              )}
            </Row>
          )
        })}
      </ul>
    </TrustNotice>
  )
}

/**
 * Like the missing vaults, but there is nothing to back up. The dialog shows KnownToMember below
 * its question instead.
 */
function MissingMembers({ teamId, members }: { teamId: string; members: OwnersList<'missingMembers'> }) {
  const { t } = useTranslation('account')
  if (members.length === 0) return null
  return (
    <TrustNotice tone="warning" title={t('trust.missingMembersTitle')}>
      <p>{t('trust.missingMembersBody')}</p>
      <ul>
        {members.map(({ userId, name, safetyNumber, since }) => {
          // The number identifies a member who has no name, both in the row's text and in the
          // title of the question.
          const number = safetyNumber ?? ''
          const date = formatDate(since, DATE_AND_TIME)
          return (
            <Row
              key={userId}
              text={
                name
                  ? t('trust.missingMemberNamed', { name, number, date })
                  : t('trust.missingMemberRow', { number, date })
              }
            >
              {(textId) => (
                <RemovalButton
                  aria-describedby={textId}
                  label={t('trust.signMemberOut')}
                  question={{
                    title: t('trust.signMemberOutTitle', { name: name || number }),
                    description: t('trust.signMemberOutBody'),
                  }}
                  done={t('trust.memberSignedOut')}
                  request={() => invoke('teams.signMemberOut', { teamId, userId })}
                >
                  <KnownToMember teamId={teamId} userId={userId} isComplete />
                </RemovalButton>
              )}
            </Row>
          )
        })}
      </ul>
    </TrustNotice>
  )
}

/** The buttons of several rows have the same label, so each is described by its row's text. */
function Row({ text, children }: { text: string; children: (textId: string) => ReactNode }) {
  // The id is created here and passed to children as a function argument, because the button must
  // refer to the same element that holds the text. useId keeps it unique across rows.
  const id = useId()
  return (
    <li className="flex flex-wrap items-center gap-x-3 gap-y-1.5 py-1">
      <span id={id} className="min-w-40 flex-1 wrap-anywhere text-text">
        {text}
      </span>
      {children(id)}
    </li>
  )
}
