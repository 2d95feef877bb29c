/*
 * Shows a team's custom roles and its governance settings, and gives the owner controls to change
 * both. The role list keeps at most one dialog open and passes a chosen role into it, while the
 * governance part holds unsaved edits apart from the signed values it gets as props. Both write in
 * the same way: they read the team's state again, apply the change to what came back, send the
 * complete list or object over the bridge, and refresh the team queries whether that worked or
 * not. The result of a write is not displayed directly, since new values come back through the
 * props.
 */
import { useState, useId } from 'react'
import { useTranslation } from 'react-i18next'
import type { TeamView } from '#contract/api/teams'
import { ALL_PERMS, isSigningRole, type Permission, SIGNING_PERMS } from '#core-model/account/team-permissions'
import type { TeamTrustView, TeamRoleView, TeamGovernanceView } from '#core-model/account/team-views'
import { hasUnsafeChars } from '#core-model/text/unsafe-text'
import { invoke } from '../../../../bridge.ts'
import { Button } from '../../../../kit/controls/Button.tsx'
import { Checkbox } from '../../../../kit/controls/Checkbox.tsx'
import { FieldContext } from '../../../../kit/controls/field-context.ts'
import { Select } from '../../../../kit/controls/Select.tsx'
import { Badge } from '../../../../kit/display/Badge.tsx'
import { ErrorText } from '../../../../kit/display/ErrorText.tsx'
import { useForm } from '../../../../kit/forms/form-state.ts'
import { FormDialog } from '../../../../kit/forms/FormDialog.tsx'
import { Group } from '../../../../kit/forms/Group.tsx'
import { RowText } from '../../../../kit/forms/RowText.tsx'
import { useSubmit } from '../../../../kit/forms/submit.ts'
import { SwitchRow } from '../../../../kit/forms/SwitchRow.tsx'
import { TextField } from '../../../../kit/forms/TextField.tsx'
import { helpScope } from '../../../../kit/help/help-scope.ts'
import { InfoTip } from '../../../../kit/help/InfoTip.tsx'
import { ConfirmDialog } from '../../../../kit/layers/ConfirmDialog.tsx'
import { rowClass, choiceRowClass } from '../../../../kit/styles.ts'
import { refreshTeams, readTeamState } from '../team-queries.ts'
import { nameOf } from '../team.ts'

/** Who besides the owner may do what in the team. */
export function TeamRolesTab({ team, view }: { team: TeamView; view: TeamTrustView | undefined }) {
  // The view can still be undefined here, and both parts below need its fields, so nothing is
  // drawn without it.
  if (!view) return null
  const { epoch, governance, mine } = view
  return (
    <div className="flex flex-col gap-5">
      <RolesEditor team={team} view={view} />
      {governance && <TeamGovernance teamId={team.id} epoch={epoch} governance={governance} isOwner={mine} />}
    </div>
  )
}

/**
 * One state value holds whichever dialog is open, so two cannot be open together. The role is the
 * object from the row at the time of the click. The checks for 'role' in dialog further down rely
 * on the 'new' variant having no such property.
 */
type OpenDialog = { kind: 'new' } | { kind: 'edit' | 'delete'; role: TeamRoleView }

/** The team's custom roles. Only the owner can change them. */
function RolesEditor({ team, view }: { team: TeamView; view: TeamTrustView }) {
  const { t } = useTranslation('teamPolicy')
  const [dialog, setDialog] = useState<OpenDialog>()
  // A view without a list of roles is treated like one with an empty list.
  const roles = view.roles ?? []
  // Holders are matched by role id, so renaming a role does not change who has it.
  const holdersOf = ({ roleId }: TeamRoleView) => view.members.filter((member) => member.roleId === roleId)
  const close = () => setDialog(undefined)

  // The bridge call takes the complete list, so the edit is applied to freshly read roles and not
  // to view.roles. With an older list, a role that was added elsewhere in the meantime would be
  // dropped by the write. The refresh runs after a failure too, and the rejection still reaches
  // the caller.
  const change = (edit: (roles: TeamRoleView[]) => TeamRoleView[]) =>
    readTeamState(team.id)
      .then((newest) => invoke('teams.roles.set', { teamId: team.id, roles: edit(newest.roles ?? []) }))
      .finally(refreshTeams)
  const save = (role: TeamRoleView) =>
    change((newest) => {
      // With roles A and B, saving B finds index 1 and replaces it in place, so the order stays
      // the same. A new id gives -1 and the role is appended. The same happens to an edited role
      // that has been deleted in the meantime: saving adds it again.
      const at = newest.findIndex(({ roleId }) => roleId === role.roleId)
      return at < 0 ? [...newest, role] : newest.with(at, role)
    })
  // The dialog closes after a failure as well, which is why the error is shown below the group and
  // not inside the dialog. If the role is already gone, the filter removes nothing and the list is
  // sent as it was read.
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
  /**
   * Gets the trimmed and normalized name, and the permissions in the order of ALL_PERMS. The
   * dialog waits for this promise before it closes.
   */
  onSave: (name: string, perms: Permission[]) => Promise<unknown>
  onClose: () => void
}

/**
 * Edits a copy of the role's name and permissions in form state, and hands them to onSave on
 * submit. For a new role the name starts empty and no permission is ticked.
 */
function RoleDialog({ role, unverifiedHolders, onSave, onClose }: RoleDialogProps) {
  const { t } = useTranslation('teamPolicy')
  // What the role grants before editing. It is both the form's starting value and the baseline
  // that tells a newly added signing permission from one the role already had.
  const held = ALL_PERMS.filter((permission) => role?.perms.includes(permission))
  const form = useForm({
    values: { name: role?.name ?? '', perms: held },
    // The check runs on the name as it will be signed, so a name of spaces alone is refused as
    // empty. The entry is false when the name is fine and the message when it is not.
    validate: ({ name }) => ({ name: !isRoleName(signedName(name)) && t('roles.nameInvalid', { max: ROLE_NAME_MAX }) }),
    async submit({ name, perms }) {
      // If saving fails, the rejection leaves submit here and onClose is not reached, so the
      // dialog stays open with what was typed.
      await onSave(signedName(name), perms)
      onClose()
    },
  })
  const { perms } = form.values
  // Blocks only the step of giving a signing permission to a role that lacks it while some holders
  // are unverified. Renaming the role, removing permissions or keeping a signing permission it
  // already has stays possible. A new role has no holders, so it is not blocked.
  const isBlocked =
    unverifiedHolders.length > 0 &&
    SIGNING_PERMS.some((permission) => perms.includes(permission) && !held.includes(permission))

  // Filters ALL_PERMS instead of appending to perms, so the result has a fixed order and no
  // duplicates, in whatever order the boxes are ticked.
  const toggle = (toggled: Permission, isHeld: boolean) =>
    form.change({
      perms: ALL_PERMS.filter((permission) => (permission === toggled ? isHeld : perms.includes(permission))),
    })
  return (
    <FormDialog
      open
      title={role ? t('roles.editTitle', { role: role.name }) : t('roles.newTitle')}
      description={t('roles.dialogBody')}
      submitLabel={t(role ? 'roles.saveRole' : 'roles.create')}
      submitDisabled={isBlocked}
      onOpenChange={onClose}
      {...form.dialog}
    >
      <TextField {...form.field('name')} autoFocus required label={t('roles.name')} help="teamAdmin.roleName" />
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

/** The name as it is signed. */
const signedName = (text: string): string => text.trim().normalize()

/**
 * Array.from splits by code point, so an emoji that takes two UTF-16 units counts as one character
 * here, where name.length would count two. Expects text that has already gone through signedName.
 */
const isRoleName = (name: string): boolean =>
  name !== '' && Array.from(name).length <= ROLE_NAME_MAX && !hasUnsafeChars(name)

/**
 * The literal types matter: each name indexes the draft and is also built into the translation and
 * help keys, so a new switch needs texts under the same name.
 */
const SWITCHES = ['adminsMayDeleteVaults', 'deleteApproval', 'relaxApproval'] as const

/** In minutes. A signed state allows no other values. */
const RELAX_DELAYS = [0, 15, 60, 240, 1440]

/**
 * Holds a key only while its value differs from the signed one. The differing function keeps it
 * that way, and the count of changes depends on it.
 */
type Edits = Partial<TeamGovernanceView>

interface TeamGovernanceProps {
  /**
   * Used for reading the newest state and for addressing the write.
   */
  teamId: string
  /** The epoch of the signed state that the other props come from. */
  epoch: number | null
  /**
   * The signed values. Edits are compared with these, and fields without an edit are displayed
   * from them.
   */
  governance: TeamGovernanceView
  /**
   * Anyone else sees the same settings disabled, without the buttons to save or discard.
   */
  isOwner: boolean
}

/** What the owner allows admins and roles to do without approval. */
function TeamGovernance({ teamId, epoch, governance, isOwner }: TeamGovernanceProps) {
  const { t } = useTranslation('teamPolicy')
  const hintId = useId()
  // Stores just the changed fields, not a full copy, so untouched fields follow the signed state
  // when it moves on.
  const [edits, setEdits] = useState<Edits>({})
  const [seenEpoch, setSeenEpoch] = useState(epoch)
  // Runs during rendering, so React renders again at once with the adjusted edits. Setting
  // seenEpoch makes the condition false on that next pass; without it the component would loop.
  // Edits that the new state already contains are dropped: with deleteApproval edited to true and
  // now signed as true, nothing is left to save.
  if (seenEpoch !== epoch) {
    setSeenEpoch(epoch)
    setEdits(differing(edits, governance))
  }
  const draft = { ...governance, ...edits }
  // Counting keys is enough because a value set back to the signed one is removed from the edits.
  const isChanged = Object.keys(edits).length > 0
  // Flipping a switch on and off again therefore ends with no edit for it, and the save button is
  // disabled again.
  const edit = (change: Edits) => setEdits(differing({ ...edits, ...change }, governance))

  // Later spreads win: the displayed values fill any gap, the newest signed values replace them,
  // and the owner's edits come last. If the delay was 15 here but is 60 in the newest state, and
  // just deleteApproval was edited, 60 is sent along with the edit. Success does not clear the
  // edits here; they fall away when the new epoch arrives with matching values.
  const { submit, isBusy, error } = useSubmit(isChanged, () =>
    readTeamState(teamId)
      .then((newest) =>
        invoke('teams.governance.set', { teamId, governance: { ...governance, ...newest.governance, ...edits } }),
      )
      .finally(refreshTeams),
  )

  // A signed delay that is not in the list is added as an extra option, so the select can still
  // display it. A value of 30 would give 0, 15, 60, 240, 1440, 30.
  const { relaxDelayMinutes: signedDelay } = governance
  const delays = RELAX_DELAYS.includes(signedDelay) ? RELAX_DELAYS : [...RELAX_DELAYS, signedDelay]
  const disabled = !isOwner || isBusy
  return (
    <section aria-label={t('governance.title')} className="flex flex-col gap-3">
      <Group title={t('governance.title')} description={t(isOwner ? 'governance.hint' : 'governance.readOnly')}>
        {SWITCHES.map((name) => (
          <SwitchRow
            key={name}
            label={t(`governance.${name}`)}
            description={t(`governance.${name}Hint`)}
            help={`teamAdmin.${name}`}
            disabled={disabled}
            value={draft[name]}
            onValueChange={(value) => edit({ [name]: value })}
          />
        ))}
        <div {...helpScope} className={choiceRowClass}>
          <RowText
            label={t('governance.relaxDelay')}
            description={t(draft.relaxApproval ? 'governance.relaxDelayWithApproval' : 'governance.relaxDelayHint')}
            help="teamAdmin.relaxDelay"
            descriptionId={hintId}
          />
          <FieldContext value={{ describedBy: hintId, invalid: false, required: false }}>
            <Select
              className="w-36"
              aria-label={t('governance.relaxDelay')}
              disabled={disabled}
              value={String(draft.relaxDelayMinutes)}
              options={delays.map((minutes) => ({ value: String(minutes), label: delayLabel(minutes) }))}
              onValueChange={(minutes) => edit({ relaxDelayMinutes: Number(minutes) })}
            />
          </FieldContext>
        </div>
      </Group>
      {error && <ErrorText>{error}</ErrorText>}
      {isOwner && (
        <div className="flex flex-wrap gap-2">
          <Button variant="primary" busy={isBusy} disabled={!isChanged} onClick={() => submit()}>
            {t('governance.save')}
          </Button>
          <Button disabled={isBusy || !isChanged} onClick={() => setEdits({})}>
            {t('editor.discard')}
          </Button>
        </div>
      )}
    </section>
  )

  // Turns 15 into 15 minutes, 60 into 1 hour and 1440 into 24 hours. As a function declaration it
  // is hoisted, so the JSX above can call it.
  function delayLabel(minutes: number): string {
    if (minutes === 0) return t('governance.noDelay')
    if (minutes < 60) return t('governance.minutes', { count: minutes })
    return t('governance.hours', { count: minutes / 60 })
  }
}

/** Only the edits that differ from the signed state. */
function differing(edits: Edits, governance: TeamGovernanceView): Edits {
  // Object.keys is typed as returning plain strings, so the cast restores the field names.
  const names = Object.keys(edits) as (keyof TeamGovernanceView)[]
  // An empty array drops the field and a nested pair keeps it. Edits of relaxApproval true and a
  // delay of 15, against signed values of false and 15, leave just relaxApproval. The comparison
  // is by identity, which suits the booleans and numbers edited here; a field holding an object
  // would count as changed whenever it was a new object.
  return Object.fromEntries(names.flatMap((name) => (edits[name] === governance[name] ? [] : [[name, edits[name]]])))
}
