/*
 * Draws one member of a team: initial, name, role, trust details and, where allowed, a menu to
 * remove the member. Two sources are combined: `team` supplies the name and the ownership, and the
 * signed `view` supplies the finer roles. The role appears once, either as a picker that can
 * change it or as a badge. The parent decides about the menu and handles the removal through
 * `onRemove`.
 */
import { useTranslation } from 'react-i18next'
import type { TeamView } from '#contract/api/teams'
import type { TeamTrustView } from '#core-model/account/team-views'
import { cn } from '../../../../kit/cn.ts'
import { Badge } from '../../../../kit/display/Badge.tsx'
import { GlyphTile } from '../../../../kit/display/GlyphTile.tsx'
import { RowMenu } from '../../../../kit/screens/RowMenu.tsx'
import { MemberRole } from '../../admin/MemberRole.tsx'
import type { MemberTrust } from '../../trust/member-trust.tsx'
import type { MemberOfTeam } from '../team-props.ts'
import { OwnerBadge } from '../TeamSummary.tsx'
import { nameOf } from '../member-name.ts'

interface MemberRowProps {
  team: TeamView
  /**
   * While this is undefined, there is no role picker and each member but the owner gets the plain
   * member badge.
   */
  view: TeamTrustView | undefined
  member: MemberOfTeam
  trust: MemberTrust
  /** Whether this account owns the team. */
  isOwner: boolean
  /**
   * Removal is the menu's one entry, so this also says whether the member can be removed from this
   * row.
   */
  hasMenu: boolean
  /** Leaves space for the menu that other rows have. */
  isIndented: boolean
  onRemove: (member: MemberOfTeam) => void
}

const ROW_CLASS = 'flex items-start gap-3 px-3 py-2'

export function MemberRow({ team, view, member, trust, isOwner, hasMenu, isIndented, onRemove }: MemberRowProps) {
  const { t } = useTranslation(['account', 'logs'])
  const { userId, role, totpEnabled } = member
  const name = nameOf(team, userId)
  // Destructuring a string takes a whole code point, so an emoji at the start is not cut in half.
  // The "?" applies to an empty name, which `nameOf` returns only if the id is empty as well.
  const [initial = '?'] = name
  // Four conditions must hold: the viewer owns the team, this member does not, the view has
  // version 3, and it lists the member. Someone who is in the team but not yet in the signed list
  // therefore gets a badge.
  const hasRolePicker = isOwner && role !== 'owner' && view?.version === 3 && signedMember(view, userId) !== undefined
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
  // `pr-11` is the same right padding as in the row with a menu, so names and controls line up in
  // a mixed list.
  if (!hasMenu) return <div className={cn(ROW_CLASS, isIndented && 'pr-11')}>{content}</div>
  return (
    <RowMenu
      label={t('logs:actions.moreFor', { name })}
      className={`${ROW_CLASS} relative pr-11`}
      moreClassName="absolute top-2 right-2 size-control-sm"
      items={[
        { id: 'remove', label: t('teams.remove'), danger: true, opensDialog: true, onSelect: () => onRemove(member) },
      ]}
    >
      {content}
    </RowMenu>
  )
}

/**
 * The first match wins: owner, then signed admin, then the named role, then plain member.
 */
function RoleBadge({ member, view }: Pick<MemberRowProps, 'member' | 'view'>) {
  const { t } = useTranslation(['account', 'teamPolicy'])
  if (member.role === 'owner') return <OwnerBadge />
  // Apart from ownership, the badge relies on the signed list and not on `member.role`.
  const signed = view?.version === 3 ? signedMember(view, member.userId) : undefined
  if (signed?.role === 'admin') return <Badge>{t('teamPolicy:roles.admin')}</Badge>
  // Falsy if the member has no `roleId` or if no role in the view carries that id; both end at the
  // plain member badge.
  const role = signed?.roleId && view?.roles?.find(({ roleId }) => roleId === signed.roleId)
  return <Badge tone="neutral">{role ? role.name : t('teams.member')}</Badge>
}

/**
 * Undefined for a user whom the view does not list, which both callers have to handle.
 */
const signedMember = (view: TeamTrustView, userId: string) => view.members.find((member) => member.userId === userId)
