/*
 * Lists a team's members, with whatever this account may do to them: invite, remove, restore
 * access or change a role. TeamMembers works out the permissions once, hands them to the rows and
 * holds the state of the dialogs, so a row only reports which member to remove. Roles come from
 * the trust view when it has version 3, and the owner then gets a role picker in place of the
 * badge for confirmed members. A change of role goes to the server, after which the teams are
 * refreshed.
 */
import { useState } from 'react'
import { useTranslation } from 'react-i18next'
import type { TeamView } from '#contract/api/teams'
import { isSigningRole } from '#core-model/account/team-permissions'
import type { TeamTrustView } from '#core-model/account/team-views'
import { invoke } from '../../../bridge.ts'
import { cn } from '../../../kit/cn.ts'
import { Button } from '../../../kit/controls/Button.tsx'
import { Select } from '../../../kit/controls/Select.tsx'
import { Badge } from '../../../kit/display/Badge.tsx'
import { ErrorText } from '../../../kit/display/ErrorText.tsx'
import { GlyphTile } from '../../../kit/display/GlyphTile.tsx'
import { Group } from '../../../kit/forms/Group.tsx'
import { useSubmit } from '../../../kit/forms/submit.ts'
import { helpScopeOf } from '../../../kit/help/help-scope.ts'
import { InfoTip } from '../../../kit/help/InfoTip.tsx'
import { RowMenu } from '../../../kit/screens/RowMenu.tsx'
import { refreshTeams } from './team-queries.ts'
import { InviteDialog, OpenInvites } from './invites.tsx'
import { RemoveMemberDialog } from './RemoveMemberDialog.tsx'
import { hasRole, mayChange, type MemberOfTeam, type TeamProps, nameOf } from './team.ts'
import { OwnerBadge } from './TeamSummary.tsx'
import { useMemberTrust, type MemberTrust } from './trust/member-trust.tsx'
import { RestoreAccessDialog } from './trust/RestoreAccessDialog.tsx'

export function TeamMembers({ team, meId, view }: Omit<TeamProps, 'vaults'>) {
  const { t } = useTranslation('account')
  const [dialog, setDialog] = useState<'invite' | 'restore'>()
  // Holds the member object itself, not an id to look up. The removal dialog thus stays open with
  // its closing list even when the refreshed team no longer contains that member.
  const [leaver, setLeaver] = useState<MemberOfTeam>()
  // One object serves all rows, which is why its dialog is rendered once, below the group.
  const trust = useMemberTrust(team, view, meId)
  const isOwner = team.ownerId === meId
  const mayInvite = mayChange(view, isOwner, 'members.invite')
  const mayRemove = mayChange(view, isOwner, 'members.remove')
  // Nobody can remove the owner. Somebody else with the right to remove members gets no menu for
  // those for whom hasRole is true; that is left to the owner.
  const isRemovable = ({ userId, role }: MemberOfTeam) =>
    mayRemove && role !== 'owner' && (isOwner || !hasRole(view, userId))
  // As soon as one row has a menu, the others are indented by the same width, so their contents
  // end at the same edge.
  const hasMenus = team.members.some(isRemovable)
  // Without a signed list, the person first has to see who would get a new key.
  const mayRotate = view?.secured === true && mayChange(view, isOwner, 'vaults.rotate')
  const close = () => setDialog(undefined)

  const title = (
    <span className="inline-flex items-center gap-1.5">
      {t('teams.members')}
      {isOwner && view?.version === 3 && <InfoTip help="teamAdmin.role" />}
    </span>
  )
  // The restore button sits inside the invite condition and has three of its own: ownership, a
  // secured view and something to restore. Boolean keeps a count of 0 from being rendered as text.
  const actions = mayInvite && (
    <div className="flex flex-wrap justify-end gap-2">
      {isOwner && view?.secured && Boolean(view.restorable) && (
        <Button size="sm" onClick={() => setDialog('restore')}>
          {t('trust.restoreOpen')}
        </Button>
      )}
      <Button variant="primary" size="sm" onClick={() => setDialog('invite')}>
        {t('teams.inviteMember')}
      </Button>
    </div>
  )
  return (
    <>
      <Group title={title} action={actions}>
        {team.members.map((member) => (
          <MemberRow
            key={member.userId}
            team={team}
            view={view}
            member={member}
            trust={trust}
            isOwner={isOwner}
            hasMenu={isRemovable(member)}
            isIndented={hasMenus}
            onRemove={setLeaver}
          />
        ))}
        {mayInvite && <OpenInvites team={team} />}
      </Group>
      {trust.dialog}
      {dialog === 'invite' && <InviteDialog team={team} onClose={close} />}
      {dialog === 'restore' && <RestoreAccessDialog team={team} onClose={close} />}
      {leaver && (
        <RemoveMemberDialog
          team={team}
          member={leaver}
          view={view}
          isOwner={isOwner}
          rotatesKeys={mayRotate}
          onClose={() => setLeaver(undefined)}
        />
      )}
    </>
  )
}

/** Lets the owner change a member's role. The help for it is in the heading of the members. */
export function MemberRole({
  team,
  view,
  userId,
}: {
  team: TeamView
  view: TeamTrustView | undefined
  userId: string
}) {
  const { t } = useTranslation('teamPolicy')
  // The picker mixes built-in roles and ids of custom ones. 'admin' is sent as role 'admin', while
  // a custom id such as 'r7' is sent as role 'member' with roleId 'r7'. The refresh runs after a
  // failure too, so the picker is brought back in line with the server.
  const { submit, isBusy, error } = useSubmit(true, (role: string) =>
    invoke('teams.setRole', {
      teamId: team.id,
      userId,
      ...(role === 'admin' || role === 'member' ? { role } : { role: 'member', roleId: role }),
    }).finally(refreshTeams),
  )
  const member = view?.members.find((candidate) => candidate.userId === userId)
  // Stands after the hooks, which have to run in the same order on each render. The owner's role
  // is not changed here.
  if (!view || !member || member.role === 'owner') return null

  const isVerified = member.verified === 'yes'
  // A role that signs stays in the list for an unverified member, but disabled and with the reason
  // in its label. 'member' never signs, so it can always be chosen, for example to take a role
  // away.
  const option = (value: string, label: string, signs: boolean) => {
    const disabled = signs && !isVerified
    return { value, label: disabled ? t('roles.needsVerified', { role: label }) : label, disabled }
  }
  // The value checks for admin first, then for a custom role, and ends at 'member', so a member
  // without any role still matches an option.
  return (
    <div {...helpScopeOf('teamAdmin.role')} className="flex flex-col gap-1">
      <Select
        className="h-control-sm w-36"
        aria-label={t('roles.pickerLabel', { name: nameOf(team, userId) })}
        disabled={isBusy || view.updateRequired}
        value={member.role === 'admin' ? 'admin' : (member.roleId ?? 'member')}
        options={[
          option('member', t('roles.member'), false),
          option('admin', t('roles.admin'), true),
          ...(view.roles ?? []).map((role) => option(role.roleId, role.name, isSigningRole(role))),
        ]}
        onValueChange={submit}
      />
      {error && (
        <ErrorText small className="max-w-36">
          {error}
        </ErrorText>
      )}
    </div>
  )
}

interface MemberRowProps {
  team: TeamView
  view: TeamTrustView | undefined
  member: MemberOfTeam
  trust: MemberTrust
  /** Whether this account owns the team. */
  isOwner: boolean
  /**
   * Worked out by TeamMembers for this member, so the row does not check the right to remove
   * again.
   */
  hasMenu: boolean
  /** Leaves space for the menu that other rows have. */
  isIndented: boolean
  onRemove: (member: MemberOfTeam) => void
}

/**
 * Used with and without a menu, so that both kinds of row line up.
 */
const ROW_CLASS = 'flex items-start gap-3 px-3 py-2'

function MemberRow({ team, view, member, trust, isOwner, hasMenu, isIndented, onRemove }: MemberRowProps) {
  const { t } = useTranslation(['account', 'logs'])
  const { userId, role, totpEnabled } = member
  const name = nameOf(team, userId)
  // Destructuring a string goes by code points, so a first character outside the basic plane is
  // not cut in half. An empty name gives '?'.
  const [initial = '?'] = name
  // The member must be confirmed in the signed view, not just listed by the team. Until then the
  // row shows a badge, and the role cannot be changed here.
  const hasRolePicker =
    isOwner && role !== 'owner' && view?.version === 3 && signedMember(view, userId)?.confirmed === true
  const content = (
    <>
      <GlyphTile glyph={initial.toUpperCase()} tone="neutral" />
      <div className="flex min-w-0 flex-1 flex-col gap-0.5">
        <div className="flex min-h-control-sm flex-wrap items-center gap-x-2 gap-y-1">
          <span className="font-semibold wrap-anywhere">{name}</span>
          {!hasRolePicker && <RoleBadge member={member} view={view} />}
          <div className="ml-auto flex flex-wrap items-center gap-2 empty:hidden">
            {trust.trailing(member)}
            {hasRolePicker && <MemberRole team={team} view={view} userId={userId} />}
          </div>
        </div>
        <div className="text-sm text-muted">
          {trust.subtitle(member)}
          {team.require2fa && !totpEnabled && <p className="text-danger">{t('teams.needs2fa')}</p>}
        </div>
      </div>
    </>
  )
  // pr-11 equals the padding of the rows with a menu, whose button is positioned absolutely in
  // that space.
  if (!hasMenu) return <div className={cn(ROW_CLASS, isIndented && 'pr-11')}>{content}</div>
  return (
    <RowMenu
      label={t('logs:actions.moreFor', { name })}
      className={`${ROW_CLASS} relative pr-11`}
      moreClassName="absolute top-2 right-2 size-control-sm"
      items={[{ id: 'remove', label: t('teams.remove'), danger: true, onSelect: () => onRemove(member) }]}
    >
      {content}
    </RowMenu>
  )
}

function RoleBadge({ member, view }: Pick<MemberRowProps, 'member' | 'view'>) {
  const { t } = useTranslation(['account', 'teamPolicy'])
  if (member.role === 'owner') return <OwnerBadge />
  // Undefined for views of other versions, where everybody but the owner is therefore labelled a
  // plain member.
  const signed = view?.version === 3 ? signedMember(view, member.userId) : undefined
  if (signed?.role === 'admin') return <Badge>{t('teamPolicy:roles.admin')}</Badge>
  // A roleId that view.roles does not contain finds nothing, and the badge falls back to the plain
  // member label.
  const role = signed?.roleId && view?.roles?.find(({ roleId }) => roleId === signed.roleId)
  return <Badge tone="neutral">{role ? role.name : t('teams.member')}</Badge>
}

/**
 * Gives undefined for somebody whom the team lists but the view does not, so callers have to allow
 * for that.
 */
const signedMember = (view: TeamTrustView, userId: string) => view.members.find((member) => member.userId === userId)
