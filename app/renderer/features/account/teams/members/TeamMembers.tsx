/*
 * Shows a team's members and holds the state of the dialogs that act on them: invite, restore
 * access and remove. Rights are worked out here from ownership and the signed view, and are handed
 * to the rows and dialogs as plain flags. A row reports the member to remove through `setLeaver`,
 * which opens the confirmation. After the removal, vaults that are due get new keys if the person
 * may rotate them.
 */
import { useState } from 'react'
import { useTranslation } from 'react-i18next'
import { Button } from '../../../../kit/controls/Button.tsx'
import { Group } from '../../../../kit/forms/Group.tsx'
import { InfoTip } from '../../../../kit/help/InfoTip.tsx'
import { ignoreFailure } from '../../../../state/subscriptions.ts'
import { useMemberTrust } from '../../trust/member-trust.tsx'
import { RestoreAccessDialog } from '../../trust/RestoreAccessDialog.tsx'
import { InviteDialog } from '../dialogs/InviteDialog.tsx'
import { hasRole, mayChange } from '../rights.ts'
import type { MemberOfTeam, TeamProps } from '../team-props.ts'
import { rotateDueVaults } from '../vaults/rotate-due.ts'
import { MemberRow } from './MemberRow.tsx'
import { type RemoveMode, RemoveMemberDialog } from './RemoveMemberDialog.tsx'

export function TeamMembers({ team, meId, view }: Omit<TeamProps, 'vaults'>) {
  const { t } = useTranslation('account')
  const [dialog, setDialog] = useState<'invite' | 'restore'>()
  // The member whose removal is being confirmed; undefined means that the confirmation is closed.
  const [leaver, setLeaver] = useState<MemberOfTeam>()
  // Kept for the next removal, since people who remove several members mostly choose the same.
  const [removeMode, setRemoveMode] = useState<RemoveMode>('convert')
  const trust = useMemberTrust(team, view, meId)
  const isOwner = team.ownerId === meId
  const mayInvite = mayChange(view, isOwner, 'members.invite')
  const mayRemove = mayChange(view, isOwner, 'members.remove')
  // The owner cannot be removed. Someone else with the right to remove may do so only for members
  // without a role, so one role holder cannot remove another here.
  const isRemovable = ({ userId, role }: MemberOfTeam) =>
    mayRemove && role !== 'owner' && (isOwner || !hasRole(view, userId))
  // One removable member is enough for all rows to keep space for the menu.
  const hasMenus = team.members.some(isRemovable)
  // Without a signed list, the person first has to see who would get a new key.
  const mayRotate = view?.secured === true && mayChange(view, isOwner, 'vaults.rotate')
  // Closes the invite and restore dialogs; the removal has its own state in `leaver`.
  const close = () => setDialog(undefined)

  const title = (
    <span className="inline-flex items-center gap-1.5">
      {t('teams.members')}
      {isOwner && view?.version === 3 && <InfoTip help="teamAdmin.role" />}
    </span>
  )
  // Without the right to invite there are no buttons at all. Restoring also needs the owner, a
  // secured view and something to restore; `Boolean` keeps a 0 from being rendered as text.
  const actions = mayInvite && (
    <div className="flex flex-wrap justify-end gap-2">
      {isOwner && view?.secured && Boolean(view.restorable) && (
        <Button size="sm" onClick={() => setDialog('restore')}>
          {t('trust.restoreOpen')}
        </Button>
      )}
      <Button size="sm" onClick={() => setDialog('invite')}>
        {t('teams.inviteMember')}
      </Button>
    </div>
  )
  // Whoever is not the owner removes with the mode "convert" and sees no choice, whatever
  // `removeMode` holds. The rotation starts once the removal has succeeded, and the dialog closes
  // without waiting for it.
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
      </Group>
      {trust.dialog}
      {dialog === 'invite' && <InviteDialog team={team} onClose={close} />}
      {dialog === 'restore' && <RestoreAccessDialog team={team} onClose={close} />}
      {leaver && (
        <RemoveMemberDialog
          team={team}
          member={leaver}
          mode={isOwner ? removeMode : 'convert'}
          onModeChange={isOwner ? setRemoveMode : undefined}
          onRemoved={() => mayRotate && ignoreFailure(rotateDueVaults(team.id))}
          onClose={() => setLeaver(undefined)}
        />
      )}
    </>
  )
}
