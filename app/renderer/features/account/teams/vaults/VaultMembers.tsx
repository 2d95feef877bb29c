/*
 * Renders one team vault as a settings group: a head with name, badges and buttons, an optional
 * row menu, notices, and the list of members with access. The rights computed at the top decide
 * which actions appear. Each action only sets the dialog state, and the matching dialog is mounted
 * below the group and does the work. The members query is run once here and handed to both the
 * list and the dialog that gives access.
 */
import { useState } from 'react'
import { useTranslation } from 'react-i18next'
import type { TeamView } from '#contract/api/teams'
import type { TeamTrustView } from '#core-model/account/team-views'
import type { Vault } from '#core-model/records/entities'
import { Button } from '../../../../kit/controls/Button.tsx'
import { Badge } from '../../../../kit/display/Badge.tsx'
import { Notice } from '../../../../kit/display/Notice.tsx'
import { SettingsGroup } from '../../../../kit/forms/SettingsGroup.tsx'
import { helpScope } from '../../../../kit/help/help-scope.ts'
import { InfoTip } from '../../../../kit/help/InfoTip.tsx'
import type { MenuEntry } from '../../../../kit/layers/menu-entries.ts'
import { RowMenu } from '../../../../kit/screens/RowMenu.tsx'
import { rowClass } from '../../../../kit/styles.ts'
import { WaitingForKey } from '../../admin/WaitingForKey.tsx'
import { RotateDialog } from '../../trust/RotateDialog.tsx'
import { isSigner, mayChange } from '../rights.ts'
import { nameOf } from '../member-name.ts'
import { AccessList } from './AccessList.tsx'
import { DeleteVaultDialog, mayDeleteVault } from './DeleteVaultDialog.tsx'
import { GiveAccessDialog } from './GiveAccessDialog.tsx'
import { useVaultMembers } from './vault-members.ts'

interface VaultMembersProps {
  team: TeamView
  vault: Vault
  /** Whether this account owns the team. */
  isOwner: boolean
  view: TeamTrustView | undefined
}

/** A team's vault and the members who have access to it. */
export function VaultMembers({ team, vault, isOwner, view }: VaultMembersProps) {
  const { t } = useTranslation(['account', 'teamPolicy', 'logs'])
  const members = useVaultMembers(vault.id)
  // Holds the name of the open dialog, or undefined for none. Dialogs are mounted only while named
  // here, so each opening starts with fresh form state.
  const [dialog, setDialog] = useState<'give' | 'rotate' | 'delete'>()
  // Set by the delete dialog through onProposed and kept here, because that dialog unmounts on
  // close while the notice should stay.
  const [isDeletionProposed, setDeletionProposed] = useState(false)
  const close = () => setDialog(undefined)
  // Used twice: it shows the button for giving access, and it lets an account that is not the
  // owner edit rows in the list. Rows of signers stay closed to such an account; the owner may
  // edit every row.
  const mayShare = mayChange(view, isOwner, 'vaults.share')
  // Needs both the team right and more than view permission on this very vault.
  const mayRotate = vault.permission !== 'view' && mayChange(view, isOwner, 'vaults.rotate')
  // Owner only. A missing view or rotationDue list yields false because of the comparison with
  // true.
  const hasEndedAccess = isOwner && view?.rotationDue?.includes(vault.id) === true
  // Moves the rotate action: when true it is a visible button in the head, when false it is an
  // entry in the menu. An account that may not rotate still sees the badge, but neither action.
  const needsRotation = hasEndedAccess || vault.rotationRequired === true

  const rotate = { label: t('teams.rotateKeys'), onSelect: () => setDialog('rotate') }
  // Entries are spread in conditionally, so an account without either right gets an empty array,
  // and the head is then rendered without a menu around it.
  const menu: MenuEntry[] = [
    ...(mayRotate && !needsRotation ? [{ id: 'rotate', opensDialog: true, ...rotate }] : []),
    ...(mayDeleteVault(isOwner, view)
      ? [
          {
            id: 'delete',
            label: t('teamPolicy:vaultDelete.open'),
            danger: true,
            opensDialog: true,
            onSelect: () => setDialog('delete'),
          },
        ]
      : []),
  ]
  // Built once because it goes into either the RowMenu or a plain div, depending on whether the
  // menu has entries.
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
          isOwner={isOwner}
          onProposed={() => setDeletionProposed(true)}
          onClose={close}
        />
      )}
    </>
  )
}
