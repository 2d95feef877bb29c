/*
 * A form that gives a team member access to a vault, with a permission and an end. The choices are
 * narrowed before the form is drawn: by who has live access already, and by what the person giving
 * it may pass on. The draft starts from the first entries of those narrowed lists, and submitting
 * turns the chosen end into a time, sends the access and has the vault's members fetched again.
 */
import { useId } from 'react'
import { useTranslation } from 'react-i18next'
import type { TeamView } from '#contract/api/teams'
import type { VaultMemberView } from '#contract/api/vaults'
import type { TeamTrustView, VaultAccess } from '#core-model/account/team-views'
import { ACCESS_END_CHOICES, type AccessEndChoice, accessEndAt, accessLiveAt } from '#core-model/expiry'
import type { Vault } from '#core-model/records/entities'
import { invoke } from '../../../../bridge.ts'
import { Combobox } from '../../../../kit/controls/Combobox.tsx'
import { Select } from '../../../../kit/controls/Select.tsx'
import { Notice } from '../../../../kit/display/Notice.tsx'
import { useDraft } from '../../../../kit/forms/draft.ts'
import { Field } from '../../../../kit/forms/Field.tsx'
import { FormDialog } from '../../../../kit/forms/FormDialog.tsx'
import { useSubmit } from '../../../../kit/forms/submit.ts'
import { useNow } from '../../../../state/clock.ts'
import { KeyConfirmedBy } from '../../trust/KeyConfirmedBy.tsx'
import { isSigner } from '../rights.ts'
import { explained } from '../refusals.ts'
import { refreshVaultMembers } from './vault-members.ts'

interface GiveAccessDialogProps {
  team: TeamView
  vault: Vault
  /** Anyone else can only give access that they have themselves, and only for a limited time. */
  isOwner: boolean
  /** The members who have access to the vault. */
  members: readonly VaultMemberView[]
  /**
   * While this is undefined, the warning about unsigned end dates does not appear.
   */
  view: TeamTrustView | undefined
  onClose: () => void
}

export function GiveAccessDialog({ team, vault, isOwner, members, view, onClose }: GiveAccessDialogProps) {
  const { t } = useTranslation('account')
  const id = useId()
  const openedAt = useNow(undefined)
  // An expired access does not count, so its holder can be chosen again here and given a new end.
  const hasAccess = (userId: string) =>
    members.some((member) => member.userId === userId && accessLiveAt(member.expiresAt, openedAt))
  // The owner is never offered. If the person giving access is not the owner, members who count as
  // signers are left out as well.
  const candidates = team.members.filter(
    ({ userId, role }) => role !== 'owner' && !hasAccess(userId) && (isOwner || !isSigner(view, userId)),
  )
  // Someone other than the owner who can only view the vault cannot give edit access.
  const permissions = isOwner || vault.permission !== 'view' ? (['view', 'edit'] as const) : (['view'] as const)
  // "never" is taken out for everyone but the owner, which makes an end date compulsory for them.
  const ends = isOwner ? ACCESS_END_CHOICES : ACCESS_END_CHOICES.filter((choice) => choice !== 'never')
  // The fallback is for an empty list. The value serves twice: as the starting choice and as the
  // mark for whether the end has been changed.
  const firstEnd = ends[0] ?? 'never'
  // Without candidates the member starts as undefined, which blocks submitting while the dialog
  // says that nobody is left.
  const { values, bind } = useDraft<{ userId: string | undefined; permission: VaultAccess; end: AccessEndChoice }>({
    userId: candidates[0]?.userId,
    permission: 'view',
    end: firstEnd,
  })
  const { userId, permission, end } = values
  const { submit, isBusy, error } = useSubmit(userId !== undefined, async () => {
    // The end counts from the moment of submitting, not from the opening of the dialog, so a form
    // left open for an hour does not shorten the access.
    const access = { vaultId: vault.id, permission, expiresAt: accessEndAt(end, Date.now()) }
    if (userId) await explained(invoke('teams.setVaultMember', { ...access, userId }))
    // Not awaited, so the dialog closes without waiting for the new list. A refused request throws
    // before this line and leaves the form open with its error.
    void refreshVaultMembers(vault.id)
    onClose()
  })
  // The form counts as dirty once the permission or the end differs from its starting value;
  // choosing another member alone does not. The warning needs `endsSigned` to be exactly false, so
  // a missing value does not trigger it, and neither does an access without an end.
  return (
    <FormDialog
      open
      title={t('teams.giveAccessTitle', { vault: vault.name })}
      description={t('teams.giveAccessBody')}
      submitLabel={t('teams.giveAccess')}
      submitDisabled={userId === undefined}
      busy={isBusy}
      error={error}
      dirty={permission !== 'view' || end !== firstEnd}
      onSubmit={submit}
      onOpenChange={onClose}
    >
      {candidates.length === 0 ? (
        <p>{t('teams.giveAccessNobody')}</p>
      ) : (
        <>
          <Field label={t('teams.giveAccessMember')} help="teams.accessMember" htmlFor={`${id}-member`}>
            <Combobox
              id={`${id}-member`}
              options={candidates.map(({ userId: value, name, email }) => ({ value, label: name || email }))}
              {...bind('userId')}
            />
            {userId && <KeyConfirmedBy team={team} view={view} userId={userId} />}
          </Field>
          <Field label={t('teams.giveAccessPermission')} help="teams.memberPermission" htmlFor={`${id}-permission`}>
            <Select
              id={`${id}-permission`}
              options={permissions.map((value) => ({ value, label: t(`vaults.permission.${value}`) }))}
              {...bind('permission')}
            />
          </Field>
          <Field label={t('teams.accessEnds')} help="teams.accessEnds" htmlFor={`${id}-end`}>
            <Select
              id={`${id}-end`}
              options={ends.map((value) => ({ value, label: t(`teams.accessEnd.${value}`) }))}
              {...bind('end')}
            />
          </Field>
          {view?.endsSigned === false && end !== 'never' && (
            <Notice tone="warning">{t('teams.firstEndWarning')}</Notice>
          )}
        </>
      )}
    </FormDialog>
  )
}
