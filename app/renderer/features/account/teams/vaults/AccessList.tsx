/*
 * Lists who has access to a vault, until when, and lets permitted people change or remove it.
 * AccessList receives the member query from its parent, settles the loading, error and empty
 * cases, and passes one shared time to the rows. A row works out whether the access is still live
 * and hands that to both its badge and its select, so the two cannot disagree. A change is sent
 * first, then the members are fetched again, and the new list brings the new permission back down.
 */
import { useState } from 'react'
import { useTranslation } from 'react-i18next'
import type { VaultMemberView } from '#contract/api/vaults'
import type { VaultAccess } from '#core-model/account/team-views'
import { accessLiveAt, MINUTE_MS } from '#core-model/expiry'
import { messageOf } from '#core-model/errors'
import { invoke } from '../../../../bridge.ts'
import { DAY_AND_TIME, formatDate } from '../../../../format/dates.ts'
import { Button } from '../../../../kit/controls/Button.tsx'
import { Disclosure } from '../../../../kit/controls/Disclosure.tsx'
import { Select } from '../../../../kit/controls/Select.tsx'
import { Badge } from '../../../../kit/display/Badge.tsx'
import { ErrorText } from '../../../../kit/display/ErrorText.tsx'
import { useSubmit } from '../../../../kit/forms/submit.ts'
import { attempt } from '../../../../kit/layers/toast.ts'
import { ListSkeleton } from '../../../../kit/screens/ListSkeleton.tsx'
import { rowClass } from '../../../../kit/styles.ts'
import { useNow } from '../../../../state/clock.ts'
import { explained } from '../refusals.ts'
import { refreshVaultMembers, type useVaultMembers } from './vault-members.ts'

/** A longer list starts collapsed, so that it does not push the other vaults out of sight. */
const MAX_UNFOLDED = 8

interface AccessListProps {
  vaultId: string
  /**
   * The whole query result, not just its data, because the list also shows its loading and error
   * states and offers to fetch again.
   */
  members: ReturnType<typeof useVaultMembers>
  /**
   * Asked for every member separately, so one list can mix rows with a select and rows with plain
   * text.
   */
  mayChange: (userId: string) => boolean
}

export function AccessList({ vaultId, members, mayChange }: AccessListProps) {
  const { t } = useTranslation(['account', 'profile'])
  // A time that advances by the minute is needed only if some access has an end that can pass.
  // This stays above the early returns because hooks have to run in the same order on every
  // render, so the data may still be undefined here.
  const now = useNow(members.data?.some(({ expiresAt }) => expiresAt) ? MINUTE_MS : undefined)
  if (members.isPending) return <ListSkeleton rowHeight={36} className="h-9" />
  // True only if the first fetch failed. If a later one fails, the data from before is still there
  // and stays on the screen.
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
          vaultId={vaultId}
          member={member}
          now={now}
          mayChange={mayChange(member.userId)}
        />
      ))}
    </ul>
  )
  // 8 members are shown openly; from 9 on, the rows move behind a title with their number.
  if (members.data.length <= MAX_UNFOLDED) return <div className="px-3 py-1">{rows}</div>
  return (
    <div className="px-3 py-1">
      <Disclosure title={t('teams.memberCount', { count: members.data.length })}>{rows}</Disclosure>
    </div>
  )
}

interface AccessRowProps {
  vaultId: string
  member: VaultMemberView
  now: number
  mayChange: boolean
}

function AccessRow({ vaultId, member, now, mayChange }: AccessRowProps) {
  const { t } = useTranslation('account')
  const { userId, email, permission, expiresAt } = member
  // `||` also falls back to the email address if the name is an empty string.
  const name = member.name || email
  const isLive = accessLiveAt(expiresAt, now)
  return (
    <li className="flex min-h-row flex-wrap items-center gap-x-3 gap-y-1 py-0.5">
      <span className="min-w-32 flex-1 wrap-anywhere">{name}</span>
      <AccessEnd expiresAt={expiresAt} isLive={isLive} />
      {mayChange ? (
        <AccessChoice vaultId={vaultId} userId={userId} permission={permission} isLive={isLive} label={name} />
      ) : (
        <span className="text-muted">{t(`vaults.permission.${permission}`)}</span>
      )}
    </li>
  )
}

interface AccessChoiceProps extends Pick<VaultMemberView, 'userId' | 'permission'> {
  vaultId: string
  isLive: boolean
  label: string
}

function AccessChoice({ vaultId, userId, permission, isLive, label }: AccessChoiceProps) {
  const { t } = useTranslation('account')
  // Shows the choice at once, until the list has been fetched again.
  const [chosen, setChosen] = useState<VaultAccess | 'none'>()
  const { submit } = useSubmit(true, async (choice: VaultAccess | 'none') => {
    // Set before the request, so the select does not jump back to the old permission while it
    // waits.
    setChosen(choice)
    await attempt(async () => {
      // "none" exists only in the select and is sent as a null permission. Any other choice keeps
      // the end date: switching from edit to view sends `{ permission: 'view', expiresAt: 'keep'
      // }`.
      const access = choice === 'none' ? { permission: null } : { permission: choice, expiresAt: 'keep' as const }
      await explained(invoke('teams.setVaultMember', { vaultId, userId, ...access }))
      // Awaited so that the new permission has arrived before the choice is dropped below;
      // otherwise the old one would show for a moment.
      await refreshVaultMembers(vaultId)
    })
    // From here the select follows `permission` from the fetched list again.
    setChosen(undefined)
  })
  // An expired edit access offers a disabled "edit" and the removal. The disabled entry still
  // gives the select a label for its current value.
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
  // No end date means no badge, whether the field is null or absent.
  if (expiresAt === null || expiresAt === undefined) return null
  const when = formatDate(expiresAt, DAY_AND_TIME)
  return isLive ? (
    <Badge tone="neutral">{t('teams.accessUntil', { when })}</Badge>
  ) : (
    <Badge tone="danger">{t('teams.accessEnded', { when })}</Badge>
  )
}
