import { useState } from 'react'
import { useTranslation } from 'react-i18next'
import type { TeamView } from '#contract/api/teams'
import { ALL_PERMS, isSigningRole, type Permission, SIGNING_PERMS } from '#core-model/account/team-permissions'
import type { TeamTrustView, TeamRoleView } from '#core-model/account/team-views'
import { hasUnsafeChars } from '#core-model/text/unsafe-text'
import { invoke } from '../../../../bridge.ts'
import { Button } from '../../../../kit/controls/Button.tsx'
import { Checkbox } from '../../../../kit/controls/Checkbox.tsx'
import { Badge } from '../../../../kit/display/Badge.tsx'
import { ErrorText } from '../../../../kit/display/ErrorText.tsx'
import { useDraft } from '../../../../kit/forms/draft.ts'
import { useFormValidation } from '../../../../kit/forms/form-validation.ts'
import { FormDialog } from '../../../../kit/forms/FormDialog.tsx'
import { Group } from '../../../../kit/forms/Group.tsx'
import { RowText } from '../../../../kit/forms/RowText.tsx'
import { useSubmit } from '../../../../kit/forms/submit.ts'
import { TextField } from '../../../../kit/forms/TextField.tsx'
import { helpScope } from '../../../../kit/help/help-scope.ts'
import { InfoTip } from '../../../../kit/help/InfoTip.tsx'
import { ConfirmDialog } from '../../../../kit/layers/ConfirmDialog.tsx'
import { rowClass } from '../../../../kit/styles.ts'
import { explained } from '../refusals.ts'
import { refreshTeams, readTeamState } from '../team-queries.ts'
import { nameOf } from '../team.ts'
import { TeamGovernance } from './TeamGovernance.tsx'

/** Who besides the owner may do what in the team. */
export function TeamRolesTab({ team, view }: { team: TeamView; view: TeamTrustView | undefined }) {
  if (!view) return null
  const { epoch, governance, mine } = view
  return (
    <div className="flex flex-col gap-5">
      <RolesEditor team={team} view={view} />
      {governance && <TeamGovernance teamId={team.id} epoch={epoch} governance={governance} isOwner={mine} />}
    </div>
  )
}

type OpenDialog = { kind: 'new' } | { kind: 'edit' | 'delete'; role: TeamRoleView }

/** The team's custom roles. Only the owner can change them. */
function RolesEditor({ team, view }: { team: TeamView; view: TeamTrustView }) {
  const { t } = useTranslation('teamPolicy')
  const [dialog, setDialog] = useState<OpenDialog>()
  const roles = view.roles ?? []
  const holdersOf = ({ roleId }: TeamRoleView) => view.members.filter((member) => member.roleId === roleId)
  const close = () => setDialog(undefined)

  const change = (edit: (roles: TeamRoleView[]) => TeamRoleView[]) =>
    explained(
      readTeamState(team.id).then((newest) =>
        invoke('teams.roles.set', { teamId: team.id, roles: edit(newest.roles ?? []) }),
      ),
    ).finally(refreshTeams)
  const save = (role: TeamRoleView) =>
    change((newest) => {
      const at = newest.findIndex(({ roleId }) => roleId === role.roleId)
      return at < 0 ? [...newest, role] : newest.with(at, role)
    })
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

interface RoleDialogProps {
  /** Undefined to create a new role. */
  role?: TeamRoleView
  /** Names of members with this role whose safety number is not verified on this device. */
  unverifiedHolders: readonly string[]
  onSave: (name: string, perms: Permission[]) => Promise<unknown>
  onClose: () => void
}

function RoleDialog({ role, unverifiedHolders, onSave, onClose }: RoleDialogProps) {
  const { t } = useTranslation('teamPolicy')
  const form = useFormValidation()
  const held = ALL_PERMS.filter((permission) => role?.perms.includes(permission))
  const { values, change, bind } = useDraft({ name: role?.name ?? '', perms: held })
  const perms = ALL_PERMS.filter((permission) => values.perms.includes(permission))
  const name = roleName(values.name)
  const errors = { name: name === undefined && t('roles.nameInvalid', { max: ROLE_NAME_MAX }) }
  const isBlocked =
    unverifiedHolders.length > 0 &&
    SIGNING_PERMS.some((permission) => perms.includes(permission) && !held.includes(permission))
  const { submit, isBusy, error } = useSubmit(name !== undefined && !isBlocked, async () => {
    if (name === undefined) return
    await onSave(name, perms)
    onClose()
  })

  const toggle = (permission: Permission, isHeld: boolean) =>
    change({ perms: isHeld ? [...perms, permission] : perms.filter((other) => other !== permission) })
  return (
    <FormDialog
      open
      title={role ? t('roles.editTitle', { role: role.name }) : t('roles.newTitle')}
      description={t('roles.dialogBody')}
      submitLabel={t(role ? 'roles.saveRole' : 'roles.create')}
      submitDisabled={isBlocked}
      busy={isBusy}
      error={error}
      dirty={values.name !== (role?.name ?? '') || perms.join() !== held.join()}
      onSubmit={() => form.submit(errors, ['name']) && submit()}
      onOpenChange={onClose}
    >
      <TextField
        {...bind('name')}
        {...form.field('name', errors.name)}
        autoFocus
        required
        label={t('roles.name')}
        help="teamAdmin.roleName"
      />
      <fieldset {...helpScope} className="relative flex flex-col gap-2">
        <legend className="mb-2 flex items-center gap-1 text-sm font-medium">
          {t('roles.perms')}
          <InfoTip help="teamAdmin.perms" />
        </legend>
        {ALL_PERMS.map((permission) => (
          <Checkbox
            key={permission}
            label={t(`perms.${permission}`)}
            checked={perms.includes(permission)}
            onCheckedChange={(isHeld) => toggle(permission, isHeld)}
          />
        ))}
      </fieldset>
      {isBlocked && <ErrorText>{t('roles.holdersUnverified', { names: unverifiedHolders.join(', ') })}</ErrorText>}
    </FormDialog>
  )
}

/** In code points. */
const ROLE_NAME_MAX = 280

/** The normalized name for the signed state, or undefined if it is invalid. */
function roleName(text: string): string | undefined {
  const name = text.trim().normalize()
  return name === '' || Array.from(name).length > ROLE_NAME_MAX || hasUnsafeChars(name) ? undefined : name
}
