/*
 * Renders three warnings, each a list with one button per entry: vaults to sign in, vaults to sign
 * out and members to sign out. Signing in runs at once through TrustButton, while signing out goes
 * through RemovalButton, which asks first. Each list renders nothing when it is empty, so a caller
 * can pass an empty array for a missing one. The rows share a layout that ties each button to its
 * own text.
 */
import { type ReactNode, useId } from 'react'
import { useTranslation } from 'react-i18next'
import type { TeamTrustView } from '#core-model/account/team-views'
import { invoke } from '../../../bridge.ts'
import { DATE_AND_TIME, formatDate } from '../../../format/dates.ts'
import { RemovalButton } from './RemovalButton.tsx'
import { TrustButton } from './TrustButton.tsx'
import { TrustNotice } from './TrustNotice.tsx'

// Differences between the signed member list of a team and the server's own, for the owner to resolve.

/** The team's vaults on this device. */
export type Vaults = readonly { id: string; name: string }[]

/**
 * Takes the list types from the view itself, so they follow it when it changes. NonNullable drops
 * the undefined of an absent list, which the caller has to replace.
 */
type OwnersList<Name extends 'unsignedVaults' | 'missingVaults' | 'missingMembers'> = NonNullable<TeamTrustView[Name]>

/**
 * Signing a vault in deletes nothing, so there is neither a question nor a backup here.
 */
export function UnsignedVaults({ vaults }: { vaults: OwnersList<'unsignedVaults'> }) {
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
 * The missing list has only ids and dates, so names and the possibility of a backup come from the
 * vaults on this device.
 */
export function MissingVaults({ missing, vaults }: { missing: OwnersList<'missingVaults'>; vaults: Vaults }) {
  const { t } = useTranslation('account')
  if (missing.length === 0) return null
  return (
    <TrustNotice tone="warning" title={t('trust.missingVaultsTitle')}>
      <p>{t('trust.missingVaultsBody')}</p>
      <ul>
        {missing.map(({ vaultId, since }) => {
          // Undefined when this device does not hold the vault. The row then shows the unnamed
          // text and the backup gets no ids, as there is nothing here to save. A vault that is
          // found gives its name and a backup of just itself.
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
 * Passes no backup, since removing a member leaves no vault to save. The request needs the team's
 * id beside the user's, whereas the vault requests above send the vault's id alone.
 */
export function MissingMembers({ teamId, members }: { teamId: string; members: OwnersList<'missingMembers'> }) {
  const { t } = useTranslation('account')
  if (members.length === 0) return null
  return (
    <TrustNotice tone="warning" title={t('trust.missingMembersTitle')}>
      <p>{t('trust.missingMembersBody')}</p>
      <ul>
        {members.map(({ userId, name, safetyNumber, since }) => {
          // The number can be absent, and the texts need a string. It also stands in for the name
          // in the question: a member without a name but with a number is asked about by that
          // number.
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
                />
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
  // This has to be a component of its own, because a hook may not be called inside the map of a
  // list. The children are a function so that the button can receive the id that is created here.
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
