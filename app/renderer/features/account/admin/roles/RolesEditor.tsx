/*
 * Lists the team's custom roles and lets the owner create, edit and delete them through dialogs.
 * Every change takes the same path: `change` reads the newest team state, applies an edit to its
 * roles, sends the complete list and refreshes the teams. The rendered list may be older than that
 * state, so it is never what gets sent. One `dialog` state decides which dialog is open, so there
 * is at most one at a time.
 */
import { useState } from 'react'
import { useTranslation } from 'react-i18next'
import { ALL_PERMS, isSigningRole } from '#core-model/account/team-permissions'
import type { TeamRoleView, TeamTrustView } from '#core-model/account/team-views'
import type { TeamView } from '#contract/api/teams'
import { invoke } from '../../../../bridge.ts'
import { Button } from '../../../../kit/controls/Button.tsx'
import { Badge } from '../../../../kit/display/Badge.tsx'
import { ErrorText } from '../../../../kit/display/ErrorText.tsx'
import { Group } from '../../../../kit/forms/Group.tsx'
import { RowText } from '../../../../kit/forms/RowText.tsx'
import { useSubmit } from '../../../../kit/forms/submit.ts'
import { ConfirmDialog } from '../../../../kit/layers/ConfirmDialog.tsx'
import { rowClass } from '../../../../kit/styles.ts'
import { refreshTeams } from '../../teams/trust-queries.ts'
import { nameOf } from '../../teams/member-name.ts'
import { explained } from '../../teams/refusals.ts'
import { RoleDialog } from './RoleDialog.tsx'
import { readTeamState } from './team-state.ts'

/**
 * Only the 'new' variant lacks `role`, and the markup relies on this when it tests `'role' in
 * dialog` to tell editing from creating. The role is the one that was on screen when the button
 * was clicked.
 */
type OpenDialog = { kind: 'new' } | { kind: 'edit' | 'delete'; role: TeamRoleView }

/** The team's custom roles. Only the owner can change them. */
export function RolesEditor({ team, view }: { team: TeamView; view: TeamTrustView }) {
  const { t } = useTranslation('teamPolicy')
  const [dialog, setDialog] = useState<OpenDialog>()
  // A view without roles is treated as an empty list, which shows the empty text.
  const roles = view.roles ?? []
  // Matches by role id, so members stay attached when a role is renamed. The result feeds the
  // badge, the delete text and the names of unverified holders, where any `verified` other than
  // 'yes' counts as unverified.
  const holdersOf = ({ roleId }: TeamRoleView) => view.members.filter((member) => member.roleId === roleId)
  const close = () => setDialog(undefined)

  // Takes a function and not a finished list, because the call replaces all roles at once. If the
  // screen shows A and B while the team already has A, B and C, sending an edited copy of the
  // screen would drop C. The edit must therefore work on its argument. The refresh runs after
  // failure too, so that the screen catches up with the real state.
  const change = (edit: (roles: TeamRoleView[]) => TeamRoleView[]) =>
    explained(
      readTeamState(team.id).then((newest) =>
        invoke('teams.roles.set', { teamId: team.id, roles: edit(newest.roles ?? []) }),
      ),
    ).finally(refreshTeams)
  // Serves both creating and editing, told apart by whether the id is found.
  const save = (role: TeamRoleView) =>
    change((newest) => {
      // In [A, B], saving B finds index 1 and replaces it in a copy. An unknown id gives -1 and is
      // appended, which also happens to an edited role that has meanwhile been deleted elsewhere.
      const at = newest.findIndex(({ roleId }) => roleId === role.roleId)
      return at < 0 ? [...newest, role] : newest.with(at, role)
    })
  // Closes the dialog on failure as well as on success, which is why the error is shown below the
  // list and not in the dialog. Deleting a role that is already gone leaves the newest list as it
  // is and still sends it.
  const removal = useSubmit(true, ({ roleId }: TeamRoleView) =>
    change((newest) => newest.filter((role) => role.roleId !== roleId)).finally(close),
  )

  return (
    <>
      <Group
        title={t('roles.title')}
        description={t('roles.hint')}
        action={
          view.mine && (
            <Button size="sm" onClick={() => setDialog({ kind: 'new' })}>
              {t('roles.new')}
            </Button>
          )
        }
      >
        {roles.length === 0 && <p className={`${rowClass} text-muted`}>{t('roles.empty')}</p>}
        {roles.map((role) => (
          <div key={role.roleId} className={rowClass}>
            <RowText
              label={<span className="block truncate">{role.name}</span>}
              description={
                ALL_PERMS.filter((permission) => role.perms.includes(permission))
                  .map((permission) => t(`perms.${permission}`))
                  .join(', ') || t('roles.noPerms')
              }
            />
            {isSigningRole(role) && <Badge tone="warning">{t('roles.signs')}</Badge>}
            <Badge tone="neutral">{t('roles.holders', { count: holdersOf(role).length })}</Badge>
            {view.mine && (
              <div className="flex gap-1.5">
                <Button size="sm" onClick={() => setDialog({ kind: 'edit', role })}>
                  {t('roles.edit')}
                </Button>
                <Button size="sm" variant="caution" onClick={() => setDialog({ kind: 'delete', role })}>
                  {t('roles.delete')}
                </Button>
              </div>
            )}
          </div>
        ))}
      </Group>
      {removal.error && <ErrorText>{removal.error}</ErrorText>}
      {(dialog?.kind === 'new' || dialog?.kind === 'edit') && (
        <RoleDialog
          role={'role' in dialog ? dialog.role : undefined}
          unverifiedHolders={
            'role' in dialog
              ? holdersOf(dialog.role)
                  .filter(({ verified }) => verified !== 'yes')
                  .map(({ userId }) => nameOf(team, userId))
              : []
          }
          onSave={(name, perms) =>
            save({ roleId: 'role' in dialog ? dialog.role.roleId : crypto.randomUUID(), name, perms })
          }
          onClose={close}
        />
      )}
      {dialog?.kind === 'delete' && (
        <ConfirmDialog
          open
          destructive
          title={t('roles.deleteTitle', { role: dialog.role.name })}
          description={t('roles.deleteBody', { count: holdersOf(dialog.role).length })}
          confirmLabel={t('roles.delete')}
          busy={removal.isBusy}
          onConfirm={() => removal.submit(dialog.role)}
          onCancel={close}
        />
      )}
    </>
  )
}
