/*
 * Shows the vaults of one team, each with its access list and the actions this account may take on
 * it: give access, rotate the key, delete. Rights are worked out from ownership and the team's
 * trust view, which may be undefined. Each vault block keeps its own dialog state and one members
 * query, which feeds both the list and the dialog that gives access. A deletion either runs
 * directly or becomes a proposal; both ways invalidate the team and vault queries, and a proposal
 * also leaves a notice on the block.
 */
import { useState } from 'react'
import { useTranslation } from 'react-i18next'
import type { TeamView } from '#contract/api/teams'
import type { TeamTrustView } from '#core-model/account/team-views'
import type { Vault } from '#core-model/records/entities'
import { invoke } from '../../../../bridge.ts'
import { Button } from '../../../../kit/controls/Button.tsx'
import { Badge } from '../../../../kit/display/Badge.tsx'
import { ErrorText } from '../../../../kit/display/ErrorText.tsx'
import { Notice } from '../../../../kit/display/Notice.tsx'
import { SectionHeader } from '../../../../kit/display/SectionHeader.tsx'
import { SettingsGroup } from '../../../../kit/forms/SettingsGroup.tsx'
import { useSubmit } from '../../../../kit/forms/submit.ts'
import { helpScope } from '../../../../kit/help/help-scope.ts'
import { InfoTip } from '../../../../kit/help/InfoTip.tsx'
import { ConfirmDialog } from '../../../../kit/layers/ConfirmDialog.tsx'
import type { MenuEntry } from '../../../../kit/layers/menu-entries.ts'
import { RowMenu } from '../../../../kit/screens/RowMenu.tsx'
import { rowClass } from '../../../../kit/styles.ts'
import { queryClient, queryKeys } from '../../../../state/queries.ts'
import { useSyncState } from '../../../../state/sync.ts'
import { ClosedVaults } from '../../../../vaults/ClosedVaults.tsx'
import { useStepUp } from '../step-up.tsx'
import { isProposing, mayChange, type TeamProps, isSigner, nameOf } from '../team.ts'
import { RotateDialog } from '../trust/RotateDialog.tsx'
import { NewTeamVaultDialog } from './NewTeamVaultDialog.tsx'
import { AccessList, GiveAccessDialog, useVaultMembers } from './vault-access.tsx'

/** These vaults are told at the top of the page, where they can be accepted. */
const NOT_ACCEPTED = 'TEAM_NOT_ACCEPTED'

/**
 * The hint for an empty list is chosen in order: vaults on offer come first, even for the owner,
 * then the owner's own text, then the text for members, which names the owner. It is left out when
 * closed vaults are listed above it.
 */
export function TeamVaults({ team, vaults, isOwner, view }: Omit<TeamProps, 'meId'> & { isOwner: boolean }) {
  const { t } = useTranslation('account')
  const [isCreating, setCreating] = useState(false)
  // Leaves out the same code as the ClosedVaults list below, so the empty hint gives way only when
  // that list has something to show for this team. Without a sync state this is undefined and
  // counts as no closed vaults.
  const hasClosed = useSyncState()?.closedVaults?.some((one) => one.teamId === team.id && one.code !== NOT_ACCEPTED)
  // A pending team counts as an offer even if it lists no pending vaults; otherwise at least one
  // pending vault is needed. A missing view gives false.
  const isOffered = view?.state === 'pending' || Boolean(view?.pendingVaults.length)
  return (
    <section className="flex flex-col gap-2">
      <SectionHeader
        title={t('teams.vaults')}
        action={
          mayChange(view, isOwner, 'vaults.create') && (
            <Button size="sm" onClick={() => setCreating(true)}>
              {t('teams.createVault')}
            </Button>
          )
        }
      />
      <ClosedVaults teamId={team.id} without={NOT_ACCEPTED} />
      {vaults.length === 0 && !hasClosed && (
        <p className="text-muted">
          {t(isOffered ? 'teams.vaultsOffered' : isOwner ? 'teams.noVaults' : 'teams.noVaultsShared', {
            owner: nameOf(team, team.ownerId),
          })}
        </p>
      )}
      {vaults.map((vault) => (
        <VaultMembers key={vault.id} team={team} vault={vault} isOwner={isOwner} view={view} />
      ))}
      {isCreating && <NewTeamVaultDialog teams={[team]} onClose={() => setCreating(false)} />}
    </section>
  )
}

interface VaultMembersProps {
  team: TeamView
  vault: Vault
  /** Whether this account owns the team. */
  isOwner: boolean
  view: TeamTrustView | undefined
}

/** A team's vault and the members who have access to it. */
function VaultMembers({ team, vault, isOwner, view }: VaultMembersProps) {
  const { t } = useTranslation(['account', 'teamPolicy', 'logs'])
  // Queried here and not in AccessList, because GiveAccessDialog needs the same members to leave
  // out those who already have access.
  const members = useVaultMembers(vault.id)
  // One value for all three dialogs, so at most one is open; undefined means none.
  const [dialog, setDialog] = useState<'give' | 'rotate' | 'delete'>()
  // Lives here because the delete dialog unmounts as soon as it closes, and the notice has to
  // outlast it. It is local state, so it is gone once this block unmounts.
  const [isDeletionProposed, setDeletionProposed] = useState(false)
  const close = () => setDialog(undefined)
  const mayShare = mayChange(view, isOwner, 'vaults.share')
  // The right to rotate is not enough: an account that can only view this vault gets no rotate
  // action, whatever mayChange says.
  const mayRotate = vault.permission !== 'view' && mayChange(view, isOwner, 'vaults.rotate')
  // Set only for the owner. Comparing with true turns a missing view or a missing list into false,
  // so the warning notice below gets a plain boolean.
  const hasEndedAccess = isOwner && view?.rotationDue?.includes(vault.id) === true
  // Either source raises the badge, but only hasEndedAccess shows the notice. A member with
  // rotationRequired true therefore sees the badge without the notice.
  const needsRotation = hasEndedAccess || vault.rotationRequired === true

  // Shared by the menu entry and the button in the head, of which at most one is shown: the button
  // when rotation is needed, the menu entry when it is not.
  const rotate = { label: t('teams.rotateKeys'), onSelect: () => setDialog('rotate') }
  // May end up empty, for example for a member who can neither rotate nor delete. The block then
  // renders a plain row instead of a RowMenu with nothing in it.
  const menu: MenuEntry[] = [
    ...(mayRotate && !needsRotation ? [{ id: 'rotate', ...rotate }] : []),
    ...(mayDeleteVault(isOwner, view)
      ? [
          {
            id: 'delete',
            label: t('teamPolicy:vaultDelete.open'),
            danger: true,
            onSelect: () => setDialog('delete'),
          },
        ]
      : []),
  ]
  const head = (
    <>
      <div className="flex min-w-40 flex-1 flex-wrap items-center gap-x-2 gap-y-1">
        <h3 className="font-semibold wrap-anywhere">{vault.name}</h3>
        <InfoTip help="teams.memberPermission" />
        <WaitingForKey view={view} vaultId={vault.id} />
        {needsRotation && <Badge tone="danger">{t('teams.rotationRequired')}</Badge>}
      </div>
      <div className="flex gap-2 empty:hidden">
        {mayRotate && needsRotation && (
          <Button size="sm" onClick={rotate.onSelect}>
            {rotate.label}
          </Button>
        )}
        {mayShare && (
          <Button size="sm" onClick={() => setDialog('give')}>
            {t('teams.giveAccess')}
          </Button>
        )}
      </div>
    </>
  )
  return (
    <>
      <div {...helpScope}>
        <SettingsGroup>
          {menu.length > 0 ? (
            <RowMenu
              label={t('logs:actions.moreFor', { name: vault.name })}
              items={menu}
              className={`${rowClass} relative pr-11`}
              moreClassName="absolute top-2 right-2 size-control-sm"
            >
              {head}
            </RowMenu>
          ) : (
            <div className={rowClass}>{head}</div>
          )}
          {hasEndedAccess && (
            <div className="p-2">
              <Notice tone="warning">{t('teams.accessEndedRotate')}</Notice>
            </div>
          )}
          {isDeletionProposed && (
            <div className="p-2">
              <Notice>{t('teamPolicy:vaultDelete.proposed', { owner: nameOf(team, team.ownerId) })}</Notice>
            </div>
          )}
          <AccessList
            team={team}
            view={view}
            vaultId={vault.id}
            members={members}
            mayChange={(userId) => isOwner || (mayShare && !isSigner(view, userId))}
          />
        </SettingsGroup>
      </div>
      {dialog === 'give' && (
        <GiveAccessDialog
          team={team}
          vault={vault}
          isOwner={isOwner}
          members={members.data ?? []}
          view={view}
          onClose={close}
        />
      )}
      {dialog === 'rotate' && <RotateDialog team={team} vault={vault} onClose={close} />}
      {dialog === 'delete' && (
        <DeleteVaultDialog
          team={team}
          vault={vault}
          view={view}
          isOwner={isOwner}
          onProposed={() => setDeletionProposed(true)}
          onClose={close}
        />
      )}
    </>
  )
}

/** Marks a vault whose changes stay on this device until it has received the current key. */
function WaitingForKey({ view, vaultId }: { view: TeamTrustView | undefined; vaultId: string }) {
  const { t } = useTranslation('teamPolicy')
  // Undefined without a view or without a keyMissing list, in which case React renders nothing.
  const isWaiting = view?.keyMissing?.some((missing) => missing.vaultId === vaultId)
  return isWaiting && <Badge tone="warning">{t('gates.waitingForKey')}</Badge>
}

/** Members other than the owner may do this if the owner allows it. */
function mayDeleteVault(isOwner: boolean, view: TeamTrustView | undefined): boolean {
  // The owner is let through before the view is read, so a missing view does not take this right
  // away from them.
  if (isOwner) return true
  // Anyone else needs three things at once: a version 3 view, 'vaults.delete' among their own
  // permissions, and the governance switch tested below. With version 2, for instance, the answer
  // is false even if the other two are present.
  const isPermitted = view?.version === 3 && view.myPerms?.includes('vaults.delete')
  return isPermitted === true && view?.governance?.adminsMayDeleteVaults === true
}

interface DeleteVaultDialogProps {
  team: TeamView
  view: TeamTrustView | undefined
  vault: Vault
  isOwner: boolean
  /** Called when the deletion waits for the owner's approval. */
  onProposed: () => void
  onClose: () => void
}

/**
 * Asks for confirmation and then deletes the vault or proposes its deletion. While the call runs,
 * cancelling does nothing, so the dialog stays until the outcome is known.
 */
function DeleteVaultDialog({ team, vault, view, isOwner, onProposed, onClose }: DeleteVaultDialogProps) {
  const { t } = useTranslation('teamPolicy')
  const stepUp = useStepUp()
  const { submit, isBusy, error } = useSubmit(true, async () => {
    const vaultId = vault.id
    const op = { kind: 'vaults.delete' as const, op: { vaultId } }
    // A proposal always counts as proposed, whatever the call returns. The direct deletion runs
    // inside the step-up and reports the flag itself, so it too can end up waiting for approval.
    // The step-up's own dialog is rendered beside the confirmation for this reason.
    const { proposed } = isProposing(view)
      ? await invoke('teams.proposals.propose', { teamId: team.id, op }).then(() => ({ proposed: true }))
      : await stepUp.run(() => invoke('teams.vaults.delete', { vaultId }))
    // In both cases the team's lists have changed, including its proposals.
    for (const queryKey of [['teams'], queryKeys.vaults]) void queryClient.invalidateQueries({ queryKey })
    // Reached only if the call succeeded; a failure skips the callbacks and shows as error text in
    // the open dialog. onProposed comes first, so the notice is set by the time the dialog goes
    // away.
    if (proposed) onProposed()
    onClose()
  })
  return (
    <>
      <ConfirmDialog
        open
        destructive
        title={t('vaultDelete.title', { name: vault.name })}
        description={
          isOwner ? t('vaultDelete.bodyOwner') : t('vaultDelete.bodySigner', { owner: nameOf(team, team.ownerId) })
        }
        confirmLabel={t('vaultDelete.confirm')}
        busy={isBusy}
        onConfirm={submit}
        onCancel={() => !isBusy && onClose()}
      >
        {error && <ErrorText>{error}</ErrorText>}
      </ConfirmDialog>
      {stepUp.dialog}
    </>
  )
}
