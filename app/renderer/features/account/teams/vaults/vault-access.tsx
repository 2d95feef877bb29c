/*
 * Shows who has access to a team's vault and lets that access be given, changed or taken away. The
 * members query is the source for the rows and for the choice of people who can still be added.
 * Changes go through signOrPropose, which receives the change in two forms: an operation for a
 * proposal and a callback for the direct call. After either, the members list is invalidated, and
 * the rows update from the fetched data.
 */
import { useQuery } from '@tanstack/react-query'
import { useState, useId } from 'react'
import { useTranslation } from 'react-i18next'
import type { TeamView } from '#contract/api/teams'
import type { VaultMemberView } from '#contract/api/vaults'
import type { ProposalOpInput, VaultAccess, TeamTrustView } from '#core-model/account/team-views'
import { nameWithAddress } from '#core-model/account/member-name'
import { messageOf } from '#core-model/errors'
import { accessLiveAt, MINUTE_MS, ACCESS_END_CHOICES, accessEndAt } from '#core-model/expiry'
import type { Vault } from '#core-model/records/entities'
import { invoke } from '../../../../bridge.ts'
import { DAY_AND_TIME, formatDate } from '../../../../format/dates.ts'
import { Button } from '../../../../kit/controls/Button.tsx'
import { Combobox } from '../../../../kit/controls/Combobox.tsx'
import { Disclosure } from '../../../../kit/controls/Disclosure.tsx'
import { Select } from '../../../../kit/controls/Select.tsx'
import { Badge } from '../../../../kit/display/Badge.tsx'
import { ErrorText } from '../../../../kit/display/ErrorText.tsx'
import { Notice } from '../../../../kit/display/Notice.tsx'
import { useForm } from '../../../../kit/forms/form-state.ts'
import { Field } from '../../../../kit/forms/Field.tsx'
import { FormDialog } from '../../../../kit/forms/FormDialog.tsx'
import { useSubmit } from '../../../../kit/forms/submit.ts'
import { attempt } from '../../../../kit/layers/toast.ts'
import { ListSkeleton } from '../../../../kit/screens/ListSkeleton.tsx'
import { rowClass } from '../../../../kit/styles.ts'
import { useNow } from '../../../../state/clock.ts'
import { queryClient } from '../../../../state/queries.ts'
import { refreshTeams } from '../team-queries.ts'
import { isSigner, nameOf, signOrPropose } from '../team.ts'
import { KeyConfirmedBy } from '../trust/trust-controls.tsx'

/**
 * Starts with 'teams', so invalidating the key ['teams'] also refetches these lists, since React
 * Query matches keys by prefix.
 */
const membersKey = (vaultId: string) => ['teams', 'vaultMembers', vaultId]

/** Members with access to a team's vault, apart from the team's owner. */
export const useVaultMembers = (vaultId: string) =>
  useQuery({ queryKey: membersKey(vaultId), queryFn: () => invoke('teams.vaultMembers', { vaultId }) })

/** Call this after access has changed. Settles once the new list shows. */
function refreshVaultMembers(vaultId: string): Promise<void> {
  // Not awaited: the returned promise covers only the members list, which is what a waiting caller
  // has on screen.
  refreshTeams()
  return queryClient.invalidateQueries({ queryKey: membersKey(vaultId) })
}

/** A longer list starts collapsed, so that it does not push the other vaults out of sight. */
const MAX_UNFOLDED = 8

interface AccessListProps {
  team: TeamView
  view: TeamTrustView | undefined
  vaultId: string
  members: ReturnType<typeof useVaultMembers>
  mayChange: (userId: string) => boolean
}

export function AccessList({ team, view, vaultId, members, mayChange }: AccessListProps) {
  const { t } = useTranslation(['account', 'profile'])
  // Asks for a tick every minute only if some member has an end date, so that a row turns to ended
  // while the list is open. The hook has to stay above the early returns below, as React needs the
  // same hooks on every render.
  const now = useNow(members.data?.some(({ expiresAt }) => expiresAt) ? MINUTE_MS : undefined)
  if (members.isPending) return <ListSkeleton rowHeight={36} className="h-9" />
  // True only if the first load failed. When a later refetch fails, the rows already loaded stay
  // in view.
  if (members.isLoadingError)
    return (
      <div className={rowClass}>
        <ErrorText small className="flex-1">
          {messageOf(members.error)}
        </ErrorText>
        <Button size="sm" onClick={() => void members.refetch()}>
          {t('profile:retry')}
        </Button>
      </div>
    )
  if (members.data.length === 0) return null
  const rows = (
    <ul className="flex flex-col">
      {members.data.map((member) => (
        <AccessRow
          key={member.userId}
          team={team}
          view={view}
          vaultId={vaultId}
          member={member}
          now={now}
          mayChange={mayChange(member.userId)}
        />
      ))}
    </ul>
  )
  // Exactly 8 members are still shown openly; the ninth puts the list behind a disclosure titled
  // with the count.
  if (members.data.length <= MAX_UNFOLDED) return <div className="px-3 py-1">{rows}</div>
  return (
    <div className="px-3 py-1">
      <Disclosure title={t('teams.memberCount', { count: members.data.length })}>{rows}</Disclosure>
    </div>
  )
}

interface GiveAccessDialogProps {
  team: TeamView
  vault: Vault
  /** Anyone else can only give access that they have themselves, and only for a limited time. */
  isOwner: boolean
  /** The members who have access to the vault. */
  members: readonly VaultMemberView[]
  view: TeamTrustView | undefined
  onClose: () => void
}

/**
 * Candidates, permissions and end dates are narrowed before the form is set up, because its
 * starting values come from them. Without candidates the form has no userId, the submit button is
 * disabled and a text replaces the fields.
 */
export function GiveAccessDialog({ team, vault, isOwner, members, view, onClose }: GiveAccessDialogProps) {
  const { t } = useTranslation('account')
  const id = useId()
  const openedAt = useNow(undefined)
  // Someone whose access has run out does not count as having it, so they can be picked here again
  // and given a new end date.
  const hasAccess = (userId: string) =>
    members.some((member) => member.userId === userId && accessLiveAt(member.expiresAt, openedAt))
  // The team's owner is never offered. An account that is not the owner cannot pick signers
  // either, in line with the rows it may edit in the list.
  const candidates = team.members.filter(
    ({ userId, role }) => role !== 'owner' && !hasAccess(userId) && (isOwner || !isSigner(view, userId)),
  )
  const permissions = isOwner || vault.permission !== 'view' ? (['view', 'edit'] as const) : (['view'] as const)
  // The team's limit binds everybody but the owner.
  const limit = view?.policy?.find(({ key }) => key === 'grants.maxDays')
  // A prior value takes precedence over the current one: with value 30 and prior value 7 the limit
  // is 7. Without a policy entry it is Infinity.
  const maxDays = Number(limit?.prior?.value ?? limit?.value ?? Infinity)
  // Compares the leading number of each choice, so a limit of 7 drops a choice that starts with
  // 30. A choice without a number, such as 'never', parses to NaN, and NaN <= maxDays is false
  // even for Infinity, so only the owner can give access without an end.
  const ends = isOwner ? ACCESS_END_CHOICES : ACCESS_END_CHOICES.filter((choice) => parseInt(choice, 10) <= maxDays)
  const form = useForm({
    values: {
      userId: candidates[0]?.userId,
      permission: 'view' as VaultAccess,
      end: ends[0] ?? 'never',
    },
    async submit({ userId, permission, end }) {
      if (!userId) return
      // Counted from the moment of submitting and not from openedAt, so time spent in the dialog
      // does not shorten the access.
      const expiresAt = accessEndAt(end, Date.now())
      const access = { vaultId: vault.id, userId, permission }
      // The operation leaves expiresAt out when there is no end, whereas the direct call below
      // passes the null on.
      const change = { kind: 'vaults.share' as const, op: { ...access, ...(expiresAt !== null && { expiresAt }) } }
      await signOrPropose(team, view, change, () => invoke('teams.setVaultMember', { ...access, expiresAt }))
      // Deliberately not awaited, so the dialog closes without waiting for the new list.
      void refreshVaultMembers(vault.id)
      onClose()
    },
  })
  const { userId, end } = form.values
  return (
    <FormDialog
      open
      title={t('teams.giveAccessTitle', { vault: vault.name })}
      description={t('teams.giveAccessBody')}
      submitLabel={t('teams.giveAccess')}
      submitDisabled={userId === undefined}
      onOpenChange={onClose}
      {...form.dialog}
    >
      {candidates.length === 0 ? (
        <p>{t('teams.giveAccessNobody')}</p>
      ) : (
        <>
          <Field label={t('teams.giveAccessMember')} help="teams.accessMember" htmlFor={`${id}-member`}>
            <Combobox
              id={`${id}-member`}
              options={candidates.map((member) => ({ value: member.userId, label: nameWithAddress(member) }))}
              {...form.bind('userId')}
            />
            {userId && <KeyConfirmedBy team={team} view={view} userId={userId} />}
          </Field>
          <Field label={t('teams.giveAccessPermission')} help="teams.memberPermission" htmlFor={`${id}-permission`}>
            <Select
              id={`${id}-permission`}
              options={permissions.map((value) => ({ value, label: t(`vaults.permission.${value}`) }))}
              {...form.bind('permission')}
            />
          </Field>
          <Field label={t('teams.accessEnds')} help="teams.accessEnds" htmlFor={`${id}-end`}>
            <Select
              id={`${id}-end`}
              options={ends.map((value) => ({ value, label: t(`teams.accessEnd.${value}`) }))}
              {...form.bind('end')}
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

interface AccessRowProps extends Pick<AccessListProps, 'team' | 'view' | 'vaultId'> {
  member: VaultMemberView
  now: number
  mayChange: boolean
}

function AccessRow({ team, view, vaultId, member, now, mayChange }: AccessRowProps) {
  const { t } = useTranslation('account')
  const { userId, permission, expiresAt, lacksKey } = member
  const name = nameOf(team, userId)
  // Decided once per row and passed down, so the end badge, the key badge and the choices agree on
  // whether the access still runs.
  const isLive = accessLiveAt(expiresAt, now)
  return (
    <li className="flex min-h-row flex-wrap items-center gap-x-3 gap-y-1 py-0.5">
      <span className="min-w-32 flex-1 wrap-anywhere">{name}</span>
      <AccessEnd expiresAt={expiresAt} isLive={isLive} />
      {isLive && lacksKey && <Badge tone="warning">{t('teams.accessWithoutKey')}</Badge>}
      {mayChange ? (
        <AccessChoice
          team={team}
          view={view}
          vaultId={vaultId}
          userId={userId}
          permission={permission}
          expiresAt={expiresAt}
          isLive={isLive}
          label={name}
        />
      ) : (
        <span className="text-muted">{t(`vaults.permission.${permission}`)}</span>
      )}
    </li>
  )
}

interface AccessChoiceProps
  extends
    Pick<VaultMemberView, 'userId' | 'permission' | 'expiresAt'>,
    Pick<AccessListProps, 'team' | 'view' | 'vaultId'> {
  isLive: boolean
  label: string
}

/**
 * The trust view is renamed on the way in because view is the name of a select option below.
 */
function AccessChoice({ team, view: trust, vaultId, userId, permission, expiresAt, isLive, label }: AccessChoiceProps) {
  const { t } = useTranslation('account')
  // Shows the choice at once, until the list has been fetched again.
  const [chosen, setChosen] = useState<VaultAccess | 'none'>()
  // Three choices map onto two operations: 'none' revokes, while 'view' and 'edit' share again
  // with the new permission.
  const { submit } = useSubmit(true, async (choice: VaultAccess | 'none') => {
    setChosen(choice)
    await attempt(async () => {
      // The direct call says 'keep' to leave the end date as it is, and removes access with a null
      // permission. The proposed operation has no such word, so it repeats the member's current
      // expiresAt if there is one.
      const access = choice === 'none' ? { permission: null } : { permission: choice, expiresAt: 'keep' as const }
      const change: ProposalOpInput =
        choice === 'none'
          ? { kind: 'vaults.revoke', op: { vaultId, userId } }
          : { kind: 'vaults.share', op: { vaultId, userId, permission: choice, ...(expiresAt && { expiresAt }) } }
      await signOrPropose(team, trust, change, () => invoke('teams.setVaultMember', { vaultId, userId, ...access }))
      await refreshVaultMembers(vaultId)
    })
    // Cleared after the refetch has been awaited, so on success permission already holds the new
    // value and the select does not flick back to the old one in between.
    setChosen(undefined)
  })
  const remove = { value: 'none', label: t('teams.removeAccess') } as const
  const edit = { value: 'edit', label: t('teams.canEdit') } as const
  const view = { value: 'view', label: t('teams.canView') } as const
  // Changing an expired access would renew it without an end date, so the person has to give a new one.
  const options = isLive ? [edit, view, remove] : [{ ...(permission === 'edit' ? edit : view), disabled: true }, remove]
  return (
    <Select
      aria-label={label}
      className="h-control-sm w-36"
      value={chosen ?? permission}
      onValueChange={submit}
      options={options}
    />
  )
}

function AccessEnd({ expiresAt, isLive }: Pick<VaultMemberView, 'expiresAt'> & { isLive: boolean }) {
  const { t } = useTranslation('account')
  // Both null and undefined stand for access without an end, which gets no badge.
  if (expiresAt === null || expiresAt === undefined) return null
  const when = formatDate(expiresAt, DAY_AND_TIME)
  return isLive ? (
    <Badge tone="neutral">{t('teams.accessUntil', { when })}</Badge>
  ) : (
    <Badge tone="danger">{t('teams.accessEnded', { when })}</Badge>
  )
}
